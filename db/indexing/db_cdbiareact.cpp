// Reactions of the settings for image addresses to each other.

#include "db/indexing/db_cdbiareact.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include "db/core/db_cdatabase.h"
#include "db/indexing/db_cdbia.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"

// ---- Templates

namespace {

struct Template {
    std::array<const char*, 4> fields;
    const char* address; // of the first document; null if the address doesn't change
};

} // namespace

// The templates, indexed by the value of IMAGEADDRESSTEMPLATES, beginning with "none". The digits 1
// to 3 in a field stand for a counter of this level, and F for printable characters.
static constexpr Template s_templates[] = {
    {{"FFFFFFFFF", "", "", ""}, "A"},
    {{"FFFFFFFFF", "333333", "222222", "111111"}, "A.1.0.0"},
    {{"FFFFFFFFF", "222222222", "111111111", ""}, "A.1.0"},
    {{"FFFFFFFFF", "111111111", "", ""}, "A.1"},
    {{"FFFFFFFFF", "333333333", "222222222", ""}, "A.1.0"},
    {{"FFFFFFFFF", "222222222", "", ""}, "A.1"},
};
static constexpr Template s_otherTemplate = {{"FFFFFFFFF", "", "", ""}, nullptr};

// Returns the current template, or null if users have defined it.
static const Template* CurrentTemplate()
{
    const int value = DbAt(DB_ID_IMAGEADDRESSTEMPLATES).Number();
    const int place = value - DB_ID_IMAGEADDRESSTEMPLATES_ENUM_NONE;
    return place < 0 || value > DB_ID_IMAGEADDRESSTEMPLATES_ENUM_16 ? nullptr
           : place < static_cast<int>(std::size(s_templates))       ? &s_templates[place]
                                                                    : &s_otherTemplate;
}

static bool IsOfLevel(const char* a_field, int a_level) { return *a_field == '0' + a_level; }

// ---- Reactions

static void Store(CDbDatum& a_datum, const char* a_text)
{
    std::ignore = a_datum.SetCurrentString(a_text); // errors have been logged
}

static bool IsCount(const CDbDatum& a_datum)
{
    return a_datum.GetId() == DB_ID_PAGECOUNT || a_datum.GetId() == DB_ID_XFERCOUNT;
}

static bool IsLevelToFollow(const CDbDatum& a_datum)
{
    return a_datum.GetId() >= DB_ID_LEVELTOFOLLOW1 && a_datum.GetId() <= DB_ID_LEVELTOFOLLOW3;
}

// Returns the new template if a_changed has selected one, otherwise null.
static const Template* NewTemplate(const CDbDatum& a_changed)
{
    return a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES ? CurrentTemplate() : nullptr;
}

void DbReactBatchCount(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_BATCHCOUNTENABLED && a_datum.GetCurrentLong() == 0 &&
        a_changed.GetCurrentLongNoCallback() == DB_ID_BATCHCOUNTENABLED_ENUM_TRUE) {
        a_datum.Put(1);
    }
}

void DbReactBatchCountEnabled(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (IsCount(a_changed) && a_changed.GetCurrentLongNoCallback() > 0) {
        a_datum.Put(DB_ID_BATCHCOUNTENABLED_ENUM_FALSE);
    }
}

// Changes a setting for a level to level 1 if its current level is no longer counted. Returns true
// if it has changed.
static bool LeaveLevel(CDbDatum& a_datum, int a_firstLevel, auto a_isCounted)
{
    const int level = a_datum.GetCurrentLong() - a_firstLevel + 1;
    const bool isLost = (level == 2 || level == 3) && !a_isCounted(level);
    if (isLost) {
        a_datum.Put(a_firstLevel);
    }
    return isLost;
}

void DbReactBatchLevel(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        LeaveLevel(a_datum, DB_ID_BATCHLEVEL_ENUM_LEVEL1, CDbIa::HasLevel);
    } else if (const Template* const chosen = NewTemplate(a_changed)) {
        // The fields don't have their new values yet, so check the template itself.
        LeaveLevel(a_datum, DB_ID_BATCHLEVEL_ENUM_LEVEL1, [=](int a_level) {
            return std::ranges::any_of(
                chosen->fields, [=](const char* a_field) { return IsOfLevel(a_field, a_level); });
        });
    }
}

void DbReactBatchStart(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        LeaveLevel(a_datum, DB_ID_BATCHSTARTFUNCTION_ENUM_LEVEL1, CDbIa::HasLevel);
    }
}

void DbReactLevelToFollow(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (NewTemplate(a_changed) != nullptr) {
        a_datum.Put(DB_ID_LEVELTOFOLLOW1_ENUM_LEVEL1);
    } else if (CDbIa::IsField(a_changed.GetId()) &&
               LeaveLevel(a_datum, DB_ID_LEVELTOFOLLOW1_ENUM_LEVEL1, CDbIa::HasLevel)) {
        Db().SetLastImageAddressError("E_LEVELTOFOLLOWRESET");
    }
}

std::string DbAddressFromScanner(std::string_view a_address)
{
    constexpr size_t longest = 47;
    std::string address;
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        std::string_view part = a_address.substr(0, a_address.find('.'));
        const bool isLast = part.size() == a_address.size();
        a_address.remove_prefix(part.size() + (isLast ? 0 : 1));
        if (*DbText(id) != 'F' && !part.empty()) {
            part.remove_prefix(std::min(part.find_first_not_of(" 0"), part.size()));
            part = part.empty() ? "0" : part;
        }
        address += part;
        if (isLast) {
            break;
        }
        address += '.';
    }
    address.resize(std::min(address.size(), longest));
    address.resize(address.find_last_not_of('.') + 1);
    return address;
}

void DbReactAddress(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        Store(a_datum, "");
    } else if (const Template* const chosen = NewTemplate(a_changed)) {
        if (chosen->address != nullptr) {
            Store(a_datum, chosen->address);
        }
    } else if (a_changed.GetId() == DB_ID_IMAGEADDRESSSCANNER &&
               Db().GetDbIa()->IsNewAddress(a_changed.GetCurrentStringNoCallback())) {
        const std::string address = DbAddressFromScanner(a_changed.GetCurrentStringNoCallback());
        Store(a_datum, address.c_str());
        OS_LOG_DEBUG("Set DB_ID_IMAGEADDRESS based on scanner's IA: %s", address.c_str());
        // The first address from the scanner isn't a change by the user, so it also replaces the
        // previous value.
        if (std::string_view(a_datum.GetPreviousString()) == a_datum.GetDefaultString()) {
            static_cast<CDbString&>(a_datum).Copy(address.c_str());
        }
    }
}

void DbReactTemplates(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    const bool isOther =
        CDbIa::IsField(a_changed.GetId())
            ? std::string_view(a_changed.GetPreviousString()) !=
                  a_changed.GetCurrentStringNoCallback()
            : IsLevelToFollow(a_changed) &&
                  a_changed.GetPreviousLong() != a_changed.GetCurrentLongNoCallback();
    if (isOther) {
        a_datum.Put(DB_ID_IMAGEADDRESSTEMPLATES_ENUM_CUSTOM);
    }
}

void DbReactPreviousTemplate(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES) {
        a_datum.Put(a_changed.GetCurrentLongNoCallback());
    }
}

void DbReactField(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (const Template* const chosen = NewTemplate(a_changed)) {
        Store(a_datum, chosen->fields[a_datum.GetId() - DB_ID_IMAGEADDRESS_A]);
    }
}

// With the indexing format MULTIPLEPAGE, the count of sheets is reset to 0 for each document.
void DbReactSheets(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_INDEXINGDOCUMENT &&
        DbAt(DB_ID_INDEXINGFORMAT).Number() == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE &&
        a_datum.GetCurrentLong() != 0) {
        a_datum.Put(0);
    }
}

// Turns the detection of patch sheets on if documents are indexed by image addresses, and off
// otherwise. The previous value is ignored.
void DbReactPatchDetection(CDbDatum& a_datum, const CDbDatum&)
{
    const int value = CDbIa::IsAddressing() ? DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE
                                            : DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE;
    // During commands, Put would report a change even if the value is the same.
    if (a_datum.GetCurrentLong() != value) {
        a_datum.Put(value);
    }
}

static bool IsInUse(int a_field)
{
    const CDbDatum& field = CDbDatum::DbDatumFindQuick(0, a_field, DB_BIN_MACHINE);
    const EDBACCESS access = field.GetAccess();
    return (access == DB_ACCESS_READONLY || access == DB_ACCESS_READWRITE ||
            access == DB_ACCESS_ENABLED) &&
           *DbText(a_field) != '\0';
}

// The printed text may contain the codes A to D for fields that the image address no longer has.
// The text is then cleared.
void DbReactPrintSequence(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    const std::string_view codes = a_datum.GetCurrentStringNoCallback();
    const bool isAsked = a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES ||
                         (a_changed.GetId() == DB_ID_INDEXINGFORMAT && CDbIa::IsAddressing());
    const bool isStale =
        isAsked && std::ranges::any_of(codes, [](char a_code) {
            return a_code >= 'A' && a_code <= 'D' && !IsInUse(DB_ID_IMAGEADDRESS_A + a_code - 'A');
        });
    if (isStale) {
        const std::string nothing(a_datum.GetSizetMaxString(), 'Z');
        Store(a_datum, nothing.c_str());
        OS_LOG_DEBUG("Wiped out DB_ID_PRINTERWRITESEQUENCESTRING: %s", nothing.c_str());
    }
}
