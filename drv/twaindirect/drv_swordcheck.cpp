#include "drv/twaindirect/drv_swordcheck.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/paper/db_sizes.h"
#include "db/values/db_values.h"
#include "drv/twaindirect/drv_swordvalues.h"
#include "os/image/os_pdfraslibrary.h"

ESWORDSTATUS SwordHandleUnsupportedValue(CSwordAction& a_action, const SwordNode& a_node,
                                         std::string_view a_memberName)
{
    switch (a_node.exception) {
    case SwordException::FAIL:
    case SwordException::NEXTACTION:
        a_action.SetError("invalidValue", a_node.key + "." + std::string(a_memberName));
        return a_node.exception == SwordException::FAIL ? SWORDSTATUS_FAIL : SWORDSTATUS_NEXTACTION;
    case SwordException::NEXTSTREAM:
        return SWORDSTATUS_NEXTSTREAM;
    default:
        return SWORDSTATUS_IGNORE;
    }
}

// Returns true if the check continues after a part with this status. This is the case if the part
// is valid, or if the task allows the driver to ignore the part.
static bool IsValidOrIgnored(ESWORDSTATUS a_status)
{
    return a_status == SWORDSTATUS_VALIDATED || a_status == SWORDSTATUS_IGNORE;
}

static bool IsValueSupported(EDBID a_id, int a_value, EDBBIN a_camera = DB_BIN_MACHINE)
{
    return DbGetSetting(a_id, a_camera, DB_ID_WINDOW_ENUM_BASE)
        .ListContains(a_value, DbValueKind::DEFAULT);
}

namespace {

class SwordChecker {
public:
    explicit SwordChecker(CSwordAction& a_action) : m_action(a_action) {}

    ESWORDSTATUS Check(CSwordStream& a_stream) { return CheckChildren(a_stream); }

private:
    // Checks the children of a_parent, such as the sources of a stream. If a child is neither valid
    // nor ignored, a_parent gets the status of this child, and the remaining children aren't
    // checked.
    template <class Parent, class... Context>
    ESWORDSTATUS CheckChildren(Parent& a_parent, const Context&... a_context)
    {
        a_parent.status = SWORDSTATUS_VALIDATED;
        for (auto& child : a_parent.children) {
            const ESWORDSTATUS status = Check(child, a_context...);
            if (!IsValidOrIgnored(status)) {
                return a_parent.status = status;
            }
        }
        return a_parent.status;
    }

    ESWORDSTATUS Check(CSwordSource& a_source)
    {
        const ESWORDSTATUS own = ConvertSourceToSettings(a_source)
                                     ? SWORDSTATUS_VALIDATED
                                     : SwordHandleUnsupportedValue(m_action, a_source, "source");
        if (!IsValidOrIgnored(own)) {
            return a_source.status = own;
        }
        const ESWORDSTATUS status = CheckChildren(a_source, a_source);
        return a_source.status = status == SWORDSTATUS_VALIDATED ? own : status;
    }

    ESWORDSTATUS Check(CSwordPixelFormat& a_format, const CSwordSource& a_source)
    {
        const bool isRear = a_source.inputDocument == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
        if (!ConvertPixelFormat(a_format, isRear)) {
            return a_format.status = SwordHandleUnsupportedValue(m_action, a_format, "pixelFormat");
        }
        const bool isFlatbed = a_source.paperSource == DB_ID_PAPERSOURCE_ENUM_FLATBED;
        return CheckChildren(a_format, GetCameraForFormat(a_format.imageFormat, isRear), isFlatbed);
    }

    ESWORDSTATUS Check(CSwordAttribute& a_attribute, EDBBIN a_camera, bool a_isFlatbed)
    {
        if (!SwordFindAttributeSetting(a_attribute)) {
            return a_attribute.status =
                       SwordHandleUnsupportedValue(m_action, a_attribute, "attribute");
        }
        const CSwordValue* before = nullptr;
        a_attribute.status = SWORDSTATUS_VALIDATED;
        for (CSwordValue& value : a_attribute.children) {
            const bool isTaken = SwordConvertValue({a_attribute, a_camera, before}, value) &&
                                 !(a_isFlatbed && IsFeederOnlyValue(a_attribute.id, value.number));
            value.status = isTaken ? SWORDSTATUS_VALIDATED
                                   : SwordHandleUnsupportedValue(m_action, value, "value");
            if (!IsValidOrIgnored(value.status)) {
                return a_attribute.status = value.status;
            }
            before = &value;
        }
        return a_attribute.status;
    }

    // Returns true if only the feeder supports the value a_value of the setting a_id.
    static bool IsFeederOnlyValue(EDBID a_id, int a_value)
    {
        return (a_id == DB_ID_CROPPINGMODE && a_value == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS) ||
               (a_id == DB_ID_TOGGLEPATCH && a_value > DB_ID_TOGGLEPATCH_ENUM_NONE);
    }

    static EDBBIN GetCameraForFormat(int a_imageFormat, bool a_isRear)
    {
        const bool isBitonal = a_imageFormat == DB_ID_IMAGEFORMAT_ENUM_BW;
        return a_isRear    ? isBitonal ? DB_BIN_BITONAL_REAR : DB_BIN_COLOR_REAR
               : isBitonal ? DB_BIN_BITONAL_FRONT
                           : DB_BIN_COLOR_FRONT;
    }

    // ---- Paper source, and sides of the sheet

    static bool ConvertSourceToSettings(CSwordSource& a_source)
    {
        const int usual = DbGetSetting(DB_ID_PAPERSOURCE).GetNumber(DbValueKind::DEFAULT);
        a_source.paperSource = usual;
        a_source.inputDocument = DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber(DbValueKind::DEFAULT);
        const bool isKnown = a_source.IsDriverSpecific() ? ConvertDriverSpecificSource(a_source)
                                                         : ConvertStandardSource(a_source);
        if (a_source.paperSource == DB_ID_PAPERSOURCE_ENUM_FLATBED) {
            // The flatbed scans only one side.
            a_source.inputDocument = DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT;
        }
        return isKnown && (a_source.paperSource == usual ||
                           IsValueSupported(DB_ID_PAPERSOURCE, a_source.paperSource));
    }

    static void ReadSheetSideFromWord(CSwordSource& a_source, std::string_view a_word)
    {
        a_source.inputDocument =
            a_word.ends_with("Front")  ? int{DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT}
            : a_word.ends_with("Rear") ? int{DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR}
                                       : a_source.inputDocument;
    }

    static bool ConvertDriverSpecificSource(CSwordSource& a_source)
    {
        std::string word = a_source.word;
        ReadSheetSideFromWord(a_source, word);
        for (const std::string_view side : {"Front", "Rear"}) {
            if (word.ends_with(side)) {
                word.resize(word.size() - side.size());
                break;
            }
        }
        const DbValueNames* const source = DbGetSetting(DB_ID_PAPERSOURCE).FindValueNames(word);
        a_source.paperSource = source == nullptr ? a_source.paperSource : source->value;
        return source != nullptr || word.empty() || word == "any";
    }

    static bool ConvertStandardSource(CSwordSource& a_source)
    {
        static constexpr std::string_view s_feeders[] = {"feeder", "feederFront", "feederRear"};
        if (a_source.word == "flatbed") {
            a_source.paperSource = DB_ID_PAPERSOURCE_ENUM_FLATBED;
            return true;
        }
        if (std::ranges::count(s_feeders, a_source.word) != 0) {
            a_source.paperSource = DbGetFeederOfPaperSource(a_source.paperSource);
            ReadSheetSideFromWord(a_source, a_source.word);
            return true;
        }
        const bool isAny = a_source.word.empty() || a_source.word == "any";
        a_source.word = "any";
        return isAny;
    }

    // ---- Image format

    static bool ConvertPixelFormat(CSwordPixelFormat& a_format, bool a_isRear)
    {
        static constexpr SwordNamedValue s_standard[] = {{"bw1", DB_ID_IMAGEFORMAT_ENUM_BW},
                                                         {"gray8", DB_ID_IMAGEFORMAT_ENUM_GRAY_8},
                                                         {"rgb24", DB_ID_IMAGEFORMAT_ENUM_RGB_24}};
        if (a_format.word.empty() || a_format.word == "any") {
            const EDBBIN usual =
                DbGetBin(DbGetSetting(DB_ID_WINDOWBIN).GetNumber(DbValueKind::DEFAULT));
            a_format.imageFormat = DbGetSetting(DB_ID_IMAGEFORMAT, usual, DB_ID_WINDOW_ENUM_BASE)
                                       .GetNumber(DbValueKind::DEFAULT);
            a_format.isAny = true;
            return true;
        }
        if (a_format.IsDriverSpecific()) {
            const DbValueNames* const found = CDbLookup::FindLexiconEnum(
                DbGetDatabase().LookupEdbid(DB_ID_IMAGEFORMAT), a_format.word);
            a_format.imageFormat = found == nullptr ? 0 : found->value;
        } else {
            const auto* const found =
                std::ranges::find(s_standard, a_format.word, &SwordNamedValue::word);
            a_format.imageFormat = found == std::end(s_standard) ? 0 : found->value;
        }
        return a_format.imageFormat != 0 &&
               IsValueSupported(DB_ID_IMAGEFORMAT, a_format.imageFormat,
                                GetCameraForFormat(a_format.imageFormat, a_isRear));
    }

    CSwordAction& m_action;
};

} // namespace

// Checks the streams of an action. An unsupported stream isn't an error if the task specifies that
// the next stream is used instead.
static ESWORDSTATUS CheckStreams(CSwordAction& a_action)
{
    SwordChecker checker(a_action);
    for (CSwordStream& stream : a_action.children) {
        const ESWORDSTATUS status = checker.Check(stream);
        if (!IsValidOrIgnored(status) && status != SWORDSTATUS_NEXTSTREAM) {
            return status;
        }
    }
    return SWORDSTATUS_VALIDATED;
}

// Returns the status of an action that isn't supported. For example, the action
// "encryptionProfiles" isn't supported if the library for PDF/raster files is missing.
//
// The task can specify for the action, and for each of its encryption profiles, what happens in
// this case ("exception"). The first "exception" that isn't "ignore" decides.
static ESWORDSTATUS HandleUnsupportedAction(CSwordAction& a_action)
{
    ESWORDSTATUS status = SwordHandleUnsupportedValue(a_action, a_action, "action");
    for (const CSwordEncryptionProfile& profile : a_action.encryptionProfiles) {
        status = status == SWORDSTATUS_IGNORE
                     ? SwordHandleUnsupportedValue(a_action, profile, "name")
                     : status;
    }
    return status == SWORDSTATUS_NEXTSTREAM ? SWORDSTATUS_NEXTACTION : status;
}

ESWORDSTATUS SwordValidateAction(CSwordAction& a_action)
{
    const bool isKnown = a_action.word == "encryptionReport" ||
                         (a_action.word == "encryptionProfiles" && OsPdfrasLibrary());
    a_action.status = a_action.word == "configure" ? CheckStreams(a_action)
                      : isKnown                    ? SWORDSTATUS_VALIDATED
                                                   : HandleUnsupportedAction(a_action);
    return a_action.status;
}
