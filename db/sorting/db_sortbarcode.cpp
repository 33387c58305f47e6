// Sorting by barcode. A group of rules specifies the destination of sheets whose barcodes match all
// rules in the group, and of the sheets that follow them.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_sortrules.h"

namespace {
namespace rule {

enum {
    TYPE,
    SIDE,
    INDEX,
    COMPAREMODE,
    COMPAREMODENUMBER,
    COMPARENUMBER,
    COMPAREMODESTRING,
    COMPARESTRING,
    LENGTHMODE,
    LENGTH1,
    LENGTH2,
    SEARCHMODE,
    SEARCHAREA,
    OFFSETX,
    OFFSETY,
    WIDTH,
    HEIGHT,
};
constexpr std::string_view s_types[] = {
    "codabar", "code128", "code3of9", "ean13",  "ean8",  "interleaved2of5",
    "upca",    "upce",    "pdf417",   "qrcode", "any1d", "nonedetected",
};
constexpr std::string_view s_sides[] = {"bothsides", "front", "rear"};
constexpr std::string_view s_compareModes[] = {"none", "number", "string"};
constexpr std::string_view s_compareNumberModes[] = {
    "equal", "notequal", "lessthan", "greaterthan", "lessthanequal", "greaterthanequal",
};
constexpr std::string_view s_compareStringModes[] = {
    "equal", "notequal", "contains", "startswith", "notstartwith", "endswith", "notendwith",
};
constexpr std::string_view s_lengthModes[] = {
    "any", "equal", "notequal", "lessthan", "greaterthan", "between",
};
constexpr std::string_view s_searchModes[] = {"horizontal", "vertical", "horizontalandvertical"};
constexpr std::string_view s_searchAreas[] = {"entiredocument", "partialdocument"};

constexpr DbSortSetting Length(std::string_view a_element)
{
    return {.element = a_element,
            .valueType = DbSortValueType::NUMBER,
            .key = "sortbarcodelength",
            .invalidValue = DbSortInvalidValue::IS_REPORTED,
            .isOmittedIfHidden = true};
}
constexpr DbSortSetting Region(std::string_view a_element, const char* a_initial)
{
    return {.element = a_element,
            .valueType = DbSortValueType::NUMBER,
            .initial = a_initial,
            .depth = 2,
            .isOmittedIfHidden = true};
}
constexpr const char* s_largest = "2147483647";
constexpr DbSortSetting s_settings[] = {
    {.element = "sortbarcodetype", .initial = "any1d", .keywords = s_types},
    {.element = "sortbarcodeside", .initial = "front", .keywords = s_sides},
    {.element = "sortbarcodeindex", .valueType = DbSortValueType::NUMBER},
    {.element = "sortbarcodecomparemode", .initial = "none", .keywords = s_compareModes},
    {.element = "sortbarcodecomparemodenumber",
     .initial = "equal",
     .keywords = s_compareNumberModes,
     .isOmittedIfHidden = true},
    {.element = "sortbarcodecomparenumber",
     .valueType = DbSortValueType::DIGITS,
     .initial = "1",
     .invalidValue = DbSortInvalidValue::IS_REPORTED,
     .maxCharacters = 9,
     .isOmittedIfHidden = true},
    {.element = "sortbarcodecomparemodestring",
     .initial = "equal",
     .keywords = s_compareStringModes,
     .isOmittedIfHidden = true},
    {.element = "sortbarcodecomparestring",
     .valueType = DbSortValueType::TEXT,
     .initial = "?",
     .invalidValue = DbSortInvalidValue::IS_REPORTED,
     .maxCharacters = 32,
     .isOmittedIfHidden = true},
    {.element = "sortbarcodelengthmode", .initial = "any", .keywords = s_lengthModes},
    Length("sortbarcodelength1"),
    Length("sortbarcodelength2"),
    {.element = "barcodesearchmode",
     .initial = "horizontalandvertical",
     .keywords = s_searchModes,
     .depth = 1,
     .isOfFeeder = true},
    {.element = "barcodesearcharea",
     .initial = "entiredocument",
     .keywords = s_searchAreas,
     .depth = 1,
     .isOfFeeder = true},
    Region("imageoffsetx", "0"),
    Region("imageoffsety", "0"),
    Region("imagewidth", s_largest),
    Region("imageheight", s_largest),
};

// Sets the limits of the region that is searched for barcodes, in 1/1200 inch. The width may be as
// large as the height, because long documents may lie sideways.
void SetRegionLimits(DbSortRule& a_rule, const CDbSortChoices& a_supportedValues)
{
    constexpr int smallest = 1200;
    constexpr int step = 12;
    const DbSetting maxSheetLength = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST);
    const int height = maxSheetLength
                           ? maxSheetLength.GetNumber(DbValueKind::STORED)
                           : a_supportedValues.GetModelMax("sheetheight", DB_CONFIGTARGET_COMMON);
    const int width =
        std::max(height, a_supportedValues.GetModelMax("sheetwidth", DB_CONFIGTARGET_COMMON));
    a_rule.values[OFFSETX].limits = {0, width - smallest, step};
    a_rule.values[OFFSETY].limits = {0, height - smallest, step};
    a_rule.values[WIDTH].limits = {smallest, width, step};
    a_rule.values[HEIGHT].limits = {smallest, height, step};
}

void UpdateAccessAndLimits(DbSortRule& a_rule, const DbSortContext& a_context)
{
    a_rule.values[INDEX].limits = {
        0, a_context.supportedValues.GetModelMax("barcodecount", DB_CONFIGTARGET_ADF), 1};
    SetRegionLimits(a_rule, a_context.supportedValues);

    const bool isNone = a_rule.IsTextEqual(TYPE, "nonedetected");
    if (isNone) { // without a barcode, there is nothing to compare
        a_rule.values[COMPAREMODE].text = "none";
        a_rule.values[LENGTHMODE].text = "any";
        a_rule.SetAccess({INDEX, COMPAREMODE, LENGTHMODE}, DB_ACCESS_HIDDEN);
    }
    if (!a_rule.IsTextEqual(COMPAREMODE, "number")) {
        a_rule.SetAccess({COMPAREMODENUMBER, COMPARENUMBER}, DB_ACCESS_HIDDEN);
    }
    if (!a_rule.IsTextEqual(COMPAREMODE, "string")) {
        a_rule.SetAccess({COMPAREMODESTRING, COMPARESTRING}, DB_ACCESS_HIDDEN);
    }
    // The first length can't be larger than the second. If a command sets one of them, adapt the
    // other.
    if (a_rule.IsTextEqual(LENGTHMODE, "between")) {
        const bool isUpper = a_rule.IsSetByCommand(LENGTH2) && !a_rule.IsSetByCommand(LENGTH1);
        int& lower = a_rule.values[LENGTH1].number;
        int& upper = a_rule.values[LENGTH2].number;
        (isUpper ? lower : upper) = isUpper ? std::min(lower, upper) : std::max(lower, upper);
    } else {
        a_rule.SetAccess({LENGTH2}, DB_ACCESS_HIDDEN);
    }
    if (a_rule.IsTextEqual(LENGTHMODE, "any")) {
        a_rule.SetAccess({LENGTH1}, DB_ACCESS_HIDDEN);
    }
    if (a_rule.IsTextEqual(SEARCHAREA, "partialdocument")) {
        a_rule.SetAccess({INDEX}, DB_ACCESS_HIDDEN);
    } else {
        a_rule.SetAccess({OFFSETX, OFFSETY, WIDTH, HEIGHT}, DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortRuleKind s_kind = {.element = "sortbarcoderule",
                                   .settings = s_settings,
                                   .update = UpdateAccessAndLimits,
                                   .maxCountKey = "sortbarcoderulecount",
                                   .showsDisabled = true,
                                   .source = OS_SOURCE,
                                   .name = "Rule",
                                   .plural = "Sort Barcode Rules"};

} // namespace rule

namespace group {

enum { DESTINATION, FOLLOWINGMODE, FOLLOWINGCOUNT, FOLLOWINGDESTINATION };
constexpr DbSortSetting s_settings[] = {
    {.element = "sortbarcodepaperdestination", .initial = "uppertray", .keywords = g_dbSortTrays},
    {.element = "sortbarcodefollowingmode", .initial = "none", .keywords = g_dbSortFollowingModes},
    {.element = "sortbarcodefollowingcount",
     .valueType = DbSortValueType::NUMBER,
     .key = "sortbarcodefollowingcount"},
    {.element = "sortbarcodefollowingpaperdestination",
     .initial = "uppertray",
     .keywords = g_dbSortTrays,
     .key = "sortbarcodepaperdestination"},
};

void UpdateAccessAndLimits(DbSortRule& a_group, const DbSortContext& a_context)
{
    DbSortHideUnusedFollowingSheetSettings(a_group, FOLLOWINGMODE, FOLLOWINGCOUNT,
                                           FOLLOWINGDESTINATION);
    if (!a_context.isFeatureOn) {
        a_group.SetAccess({DESTINATION, FOLLOWINGMODE, FOLLOWINGCOUNT, FOLLOWINGDESTINATION},
                          DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortRuleKind s_kind = {.element = "sortbarcoderulegroup",
                                   .settings = s_settings,
                                   .update = UpdateAccessAndLimits,
                                   .childKind = &rule::s_kind,
                                   .maxCountKey = "sortbarcoderulegroupcount",
                                   .showsDisabled = true,
                                   .isMovable = true,
                                   .source = OS_SOURCE,
                                   .name = "Rule Group",
                                   .plural = "Sort BarcodeRule Groups"};

} // namespace group
} // namespace

enum { ENABLE, USEROTATEDIMAGE };
static constexpr DbSortSetting s_settings[] = {
    {.element = "sortbarcodeenable", .initial = "false"},
    {.element = "sortbarcodeuserotatedimage",
     .valueType = DbSortValueType::ANY,
     .initial = "false"},
};

static void UpdateAccessAndLimits(DbSortRule& a_rules, const DbSortContext& a_context)
{
    if (!a_context.isFeatureOn) {
        a_rules.SetAccess({USEROTATEDIMAGE}, DB_ACCESS_DISABLED);
    }
}

constexpr DbSortRuleKind g_dbSortBarcode = {.element = "sortbarcodeconfig",
                                            .settings = s_settings,
                                            .update = UpdateAccessAndLimits,
                                            .childKind = &group::s_kind,
                                            .source = OS_SOURCE,
                                            .name = "Barcode"};
