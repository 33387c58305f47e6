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

struct AddressTemplate {
    std::array<const char*, 4> fields;
    const char* address; // of the first document; null if the address doesn't change
};

} // namespace

// The templates "none" and "1" to "5" for image addresses. "FFF" stands for three characters of
// text, and "222" for three digits of the counter of level 2.
static constexpr AddressTemplate s_templates[] = {
    {{"FFFFFFFFF", "", "", ""}, "A"},
    {{"FFFFFFFFF", "333333", "222222", "111111"}, "A.1.0.0"},
    {{"FFFFFFFFF", "222222222", "111111111", ""}, "A.1.0"},
    {{"FFFFFFFFF", "111111111", "", ""}, "A.1"},
    {{"FFFFFFFFF", "333333333", "222222222", ""}, "A.1.0"},
    {{"FFFFFFFFF", "222222222", "", ""}, "A.1"},
};
static constexpr AddressTemplate s_otherTemplate = {{"FFFFFFFFF", "", "", ""}, nullptr};

// Returns the template that is selected for image addresses, or null if it is "custom".
static const AddressTemplate* FindCurrentTemplate()
{
    const int value = DbGetSetting(DB_ID_IMAGEADDRESSTEMPLATES).GetNumber();
    const int place = value - DB_ID_IMAGEADDRESSTEMPLATES_ENUM_NONE;
    return place < 0 || value > DB_ID_IMAGEADDRESSTEMPLATES_ENUM_16 ? nullptr
           : place < static_cast<int>(std::size(s_templates))       ? &s_templates[place]
                                                                    : &s_otherTemplate;
}

static bool IsCounterOfLevel(const char* a_field, int a_level) { return *a_field == '0' + a_level; }

// ---- Reactions

static void StoreString(CDbDatum& a_setting, const char* a_text)
{
    std::ignore = a_setting.SetCurrentString(a_text); // errors have been logged
}

static bool IsSheetOrImageCount(const CDbDatum& a_setting)
{
    return a_setting.GetId() == DB_ID_PAGECOUNT || a_setting.GetId() == DB_ID_XFERCOUNT;
}

static bool IsLevelToFollowSetting(const CDbDatum& a_setting)
{
    return a_setting.GetId() >= DB_ID_LEVELTOFOLLOW1 && a_setting.GetId() <= DB_ID_LEVELTOFOLLOW3;
}

// Returns the new template if a_changed has selected one, otherwise null.
static const AddressTemplate* FindNewTemplate(const CDbDatum& a_changed)
{
    return a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES ? FindCurrentTemplate() : nullptr;
}

void DbAdaptBatchCount(CDbDatum& a_batchCount, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_BATCHCOUNTENABLED && a_batchCount.GetCurrentLong() == 0 &&
        a_changed.GetCurrentLongNoCallback() == DB_ID_BATCHCOUNTENABLED_ENUM_TRUE) {
        a_batchCount.StoreValue(1);
    }
}

void DbAdaptBatchCountEnabled(CDbDatum& a_batchCountEnabled, const CDbDatum& a_changed)
{
    if (IsSheetOrImageCount(a_changed) && a_changed.GetCurrentLongNoCallback() > 0) {
        a_batchCountEnabled.StoreValue(DB_ID_BATCHCOUNTENABLED_ENUM_FALSE);
    }
}

// If the image address no longer has a counter for the level that a_setting selects, selects level
// 1 instead. Returns true if a_setting has changed.
static bool ResetLevelIfUncounted(CDbDatum& a_setting, int a_firstLevel, auto a_isCounted)
{
    const int level = a_setting.GetCurrentLong() - a_firstLevel + 1;
    const bool isLost = (level == 2 || level == 3) && !a_isCounted(level);
    if (isLost) {
        a_setting.StoreValue(a_firstLevel);
    }
    return isLost;
}

void DbAdaptBatchLevel(CDbDatum& a_batchLevel, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        ResetLevelIfUncounted(a_batchLevel, DB_ID_BATCHLEVEL_ENUM_LEVEL1, CDbIa::IsLevelCounted);
    } else if (const AddressTemplate* const chosen = FindNewTemplate(a_changed)) {
        // CDbIa::IsLevelCounted would still check the old fields of the image address.
        ResetLevelIfUncounted(a_batchLevel, DB_ID_BATCHLEVEL_ENUM_LEVEL1, [=](int a_level) {
            return std::ranges::any_of(chosen->fields, [=](const char* a_field) {
                return IsCounterOfLevel(a_field, a_level);
            });
        });
    }
}

void DbAdaptBatchStart(CDbDatum& a_batchStart, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        ResetLevelIfUncounted(a_batchStart, DB_ID_BATCHSTARTFUNCTION_ENUM_LEVEL1,
                              CDbIa::IsLevelCounted);
    }
}

void DbAdaptAddressLevelToFollow(CDbDatum& a_levelToFollow, const CDbDatum& a_changed)
{
    if (FindNewTemplate(a_changed) != nullptr) {
        a_levelToFollow.StoreValue(DB_ID_LEVELTOFOLLOW1_ENUM_LEVEL1);
    } else if (CDbIa::IsField(a_changed.GetId()) &&
               ResetLevelIfUncounted(a_levelToFollow, DB_ID_LEVELTOFOLLOW1_ENUM_LEVEL1,
                                     CDbIa::IsLevelCounted)) {
        DbGetDatabase().SetLastImageAddressError("E_LEVELTOFOLLOWRESET");
    }
}

std::string DbTrimImageAddressFromScanner(std::string_view a_address)
{
    constexpr size_t maxLength = 47;
    std::string address;
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        std::string_view part = a_address.substr(0, a_address.find('.'));
        const bool isLast = part.size() == a_address.size();
        a_address.remove_prefix(part.size() + (isLast ? 0 : 1));
        if (*DbGetMachineText(id) != 'F' && !part.empty()) {
            part.remove_prefix(std::min(part.find_first_not_of(" 0"), part.size()));
            part = part.empty() ? "0" : part;
        }
        address += part;
        if (isLast) {
            break;
        }
        address += '.';
    }
    address.resize(std::min(address.size(), maxLength));
    address.resize(address.find_last_not_of('.') + 1);
    return address;
}

void DbAdaptImageAddress(CDbDatum& a_imageAddress, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        StoreString(a_imageAddress, "");
    } else if (const AddressTemplate* const chosen = FindNewTemplate(a_changed)) {
        if (chosen->address != nullptr) {
            StoreString(a_imageAddress, chosen->address);
        }
    } else if (a_changed.GetId() == DB_ID_IMAGEADDRESSSCANNER &&
               DbGetDatabase().GetDbIa()->AcceptsScannerAddress(
                   a_changed.GetCurrentStringNoCallback())) {
        const std::string address =
            DbTrimImageAddressFromScanner(a_changed.GetCurrentStringNoCallback());
        StoreString(a_imageAddress, address.c_str());
        OS_LOG_DEBUG("Set DB_ID_IMAGEADDRESS based on scanner's IA: %s", address.c_str());
        // The first address from the scanner doesn't count as a change. So store it a second time,
        // which makes the previous value equal to the current one.
        if (std::string_view(a_imageAddress.GetPreviousString()) ==
            a_imageAddress.GetDefaultString()) {
            static_cast<CDbString&>(a_imageAddress).Copy(address.c_str());
        }
    }
}

void DbAdaptImageAddressTemplate(CDbDatum& a_selectedTemplate, const CDbDatum& a_changed)
{
    const bool isOther =
        CDbIa::IsField(a_changed.GetId())
            ? std::string_view(a_changed.GetPreviousString()) !=
                  a_changed.GetCurrentStringNoCallback()
            : IsLevelToFollowSetting(a_changed) &&
                  a_changed.GetPreviousLong() != a_changed.GetCurrentLongNoCallback();
    if (isOther) {
        a_selectedTemplate.StoreValue(DB_ID_IMAGEADDRESSTEMPLATES_ENUM_CUSTOM);
    }
}

void DbAdaptPreviousAddressTemplate(CDbDatum& a_previousTemplate, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES) {
        a_previousTemplate.StoreValue(a_changed.GetCurrentLongNoCallback());
    }
}

void DbAdaptImageAddressField(CDbDatum& a_addressField, const CDbDatum& a_changed)
{
    if (const AddressTemplate* const chosen = FindNewTemplate(a_changed)) {
        StoreString(a_addressField, chosen->fields[a_addressField.GetId() - DB_ID_IMAGEADDRESS_A]);
    }
}

// Resets the number of the sheet to 0 when the number of the document changes, if the indexing
// format is MULTIPLEPAGE.
void DbAdaptSheetIndex(CDbDatum& a_sheetIndex, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_INDEXINGDOCUMENT &&
        DbGetSetting(DB_ID_INDEXINGFORMAT).GetNumber() == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE &&
        a_sheetIndex.GetCurrentLong() != 0) {
        a_sheetIndex.StoreValue(0);
    }
}

// Turns the detection of patch sheets on if documents are indexed by image addresses, and off
// otherwise. This also replaces a value that users have set.
void DbAdaptPatchDetection(CDbDatum& a_patchDetection, const CDbDatum&)
{
    const int value = CDbIa::UsesImageAddresses() ? DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE
                                                  : DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE;
    // StoreValue can report a change even if the value is the same.
    if (a_patchDetection.GetCurrentLong() != value) {
        a_patchDetection.StoreValue(value);
    }
}

static bool IsAddressFieldUsed(int a_fieldId)
{
    const CDbDatum& field = CDbDatum::DbDatumFindQuick(0, a_fieldId, DB_BIN_MACHINE);
    const EDBACCESS access = field.GetAccess();
    return (access == DB_ACCESS_READONLY || access == DB_ACCESS_READWRITE ||
            access == DB_ACCESS_ENABLED) &&
           *DbGetMachineText(a_fieldId) != '\0';
}

void DbAdaptImprinterAddressCodes(CDbDatum& a_printedCodes, const CDbDatum& a_changed)
{
    const std::string_view codes = a_printedCodes.GetCurrentStringNoCallback();
    const bool isAsked = a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES ||
                         (a_changed.GetId() == DB_ID_INDEXINGFORMAT && CDbIa::UsesImageAddresses());
    const bool isStale = isAsked && std::ranges::any_of(codes, [](char a_code) {
                             return a_code >= 'A' && a_code <= 'D' &&
                                    !IsAddressFieldUsed(DB_ID_IMAGEADDRESS_A + a_code - 'A');
                         });
    if (isStale) {
        const std::string nothing(a_printedCodes.GetSizetMaxString(), 'Z');
        StoreString(a_printedCodes, nothing.c_str());
        OS_LOG_DEBUG("Wiped out DB_ID_PRINTERWRITESEQUENCESTRING: %s", nothing.c_str());
    }
}
