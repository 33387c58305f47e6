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
            .as = DbSortAs::NUMBER,
            .key = "sortbarcodelength",
            .misfit = DbSortMisfit::IS_TOLD,
            .isLeftOut = true};
}
constexpr DbSortSetting Region(std::string_view a_element, const char* a_initial)
{
    return {.element = a_element,
            .as = DbSortAs::NUMBER,
            .initial = a_initial,
            .depth = 2,
            .isLeftOut = true};
}
constexpr const char* s_largest = "2147483647";
constexpr DbSortSetting s_settings[] = {
    {.element = "sortbarcodetype", .initial = "any1d", .words = s_types},
    {.element = "sortbarcodeside", .initial = "front", .words = s_sides},
    {.element = "sortbarcodeindex", .as = DbSortAs::NUMBER},
    {.element = "sortbarcodecomparemode", .initial = "none", .words = s_compareModes},
    {.element = "sortbarcodecomparemodenumber",
     .initial = "equal",
     .words = s_compareNumberModes,
     .isLeftOut = true},
    {.element = "sortbarcodecomparenumber",
     .as = DbSortAs::DIGITS,
     .initial = "1",
     .misfit = DbSortMisfit::IS_TOLD,
     .longest = 9,
     .isLeftOut = true},
    {.element = "sortbarcodecomparemodestring",
     .initial = "equal",
     .words = s_compareStringModes,
     .isLeftOut = true},
    {.element = "sortbarcodecomparestring",
     .as = DbSortAs::TEXT,
     .initial = "?",
     .misfit = DbSortMisfit::IS_TOLD,
     .longest = 32,
     .isLeftOut = true},
    {.element = "sortbarcodelengthmode", .initial = "any", .words = s_lengthModes},
    Length("sortbarcodelength1"),
    Length("sortbarcodelength2"),
    {.element = "barcodesearchmode",
     .initial = "horizontalandvertical",
     .words = s_searchModes,
     .depth = 1,
     .isOfModel = true},
    {.element = "barcodesearcharea",
     .initial = "entiredocument",
     .words = s_searchAreas,
     .depth = 1,
     .isOfModel = true},
    Region("imageoffsetx", "0"),
    Region("imageoffsety", "0"),
    Region("imagewidth", s_largest),
    Region("imageheight", s_largest),
};

// Sets the limits of the region that is searched for barcodes, in 1/1200 inch. The width may be as
// large as the height, because long documents may lie sideways.
void LimitRegion(DbSortRule& a_rule, const CDbSortOffer& a_offer)
{
    constexpr int smallest = 1200;
    constexpr int step = 12;
    const DbSetting longest = DbAt(DB_ID_PHYSICALHEIGHTADJUST);
    const int height = longest ? longest.Number(DbOf::KEPT)
                               : a_offer.ModelMax("sheetheight", DB_CONFIGTARGET_COMMON);
    const int width = std::max(height, a_offer.ModelMax("sheetwidth", DB_CONFIGTARGET_COMMON));
    a_rule.values[OFFSETX].limits = {0, width - smallest, step};
    a_rule.values[OFFSETY].limits = {0, height - smallest, step};
    a_rule.values[WIDTH].limits = {smallest, width, step};
    a_rule.values[HEIGHT].limits = {smallest, height, step};
}

void Settle(DbSortRule& a_rule, const DbSortAround& a_around)
{
    a_rule.values[INDEX].limits = {0, a_around.offer.ModelMax("barcodecount", DB_CONFIGTARGET_ADF),
                                   1};
    LimitRegion(a_rule, a_around.offer);

    const bool isNone = a_rule.Is(TYPE, "nonedetected");
    if (isNone) { // without a barcode, there is nothing to compare
        a_rule.values[COMPAREMODE].text = "none";
        a_rule.values[LENGTHMODE].text = "any";
        a_rule.Allow({INDEX, COMPAREMODE, LENGTHMODE}, DB_ACCESS_HIDDEN);
    }
    if (!a_rule.Is(COMPAREMODE, "number")) {
        a_rule.Allow({COMPAREMODENUMBER, COMPARENUMBER}, DB_ACCESS_HIDDEN);
    }
    if (!a_rule.Is(COMPAREMODE, "string")) {
        a_rule.Allow({COMPAREMODESTRING, COMPARESTRING}, DB_ACCESS_HIDDEN);
    }
    // Keep the first length below the second: adapt the one that the command hasn't set.
    if (a_rule.Is(LENGTHMODE, "between")) {
        const bool isUpper = a_rule.IsNamed(LENGTH2) && !a_rule.IsNamed(LENGTH1);
        int& lower = a_rule.values[LENGTH1].number;
        int& upper = a_rule.values[LENGTH2].number;
        (isUpper ? lower : upper) = isUpper ? std::min(lower, upper) : std::max(lower, upper);
    } else {
        a_rule.Allow({LENGTH2}, DB_ACCESS_HIDDEN);
    }
    if (a_rule.Is(LENGTHMODE, "any")) {
        a_rule.Allow({LENGTH1}, DB_ACCESS_HIDDEN);
    }
    if (a_rule.Is(SEARCHAREA, "partialdocument")) {
        a_rule.Allow({INDEX}, DB_ACCESS_HIDDEN);
    } else {
        a_rule.Allow({OFFSETX, OFFSETY, WIDTH, HEIGHT}, DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortKind s_kind = {.element = "sortbarcoderule",
                               .settings = s_settings,
                               .settle = Settle,
                               .most = "sortbarcoderulecount",
                               .isGrouped = true,
                               .source = OS_SOURCE,
                               .name = "Rule",
                               .plural = "Sort Barcode Rules"};

} // namespace rule

namespace group {

enum { DESTINATION, FOLLOWINGMODE, FOLLOWINGCOUNT, FOLLOWINGDESTINATION };
constexpr DbSortSetting s_settings[] = {
    {.element = "sortbarcodepaperdestination", .initial = "uppertray", .words = g_dbSortTrays},
    {.element = "sortbarcodefollowingmode", .initial = "none", .words = g_dbSortFollowing},
    {.element = "sortbarcodefollowingcount",
     .as = DbSortAs::NUMBER,
     .key = "sortbarcodefollowingcount"},
    {.element = "sortbarcodefollowingpaperdestination",
     .initial = "uppertray",
     .words = g_dbSortTrays,
     .key = "sortbarcodepaperdestination"},
};

void Settle(DbSortRule& a_group, const DbSortAround& a_around)
{
    DbSortSettleFollowing(a_group, FOLLOWINGMODE, FOLLOWINGCOUNT, FOLLOWINGDESTINATION);
    if (!a_around.isOn) {
        a_group.Allow({DESTINATION, FOLLOWINGMODE, FOLLOWINGCOUNT, FOLLOWINGDESTINATION},
                      DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortKind s_kind = {.element = "sortbarcoderulegroup",
                               .settings = s_settings,
                               .settle = Settle,
                               .rules = &rule::s_kind,
                               .most = "sortbarcoderulegroupcount",
                               .isGrouped = true,
                               .isMovable = true,
                               .source = OS_SOURCE,
                               .name = "Rule Group",
                               .plural = "Sort BarcodeRule Groups"};

} // namespace group
} // namespace

enum { ENABLE, USEROTATEDIMAGE };
static constexpr DbSortSetting s_settings[] = {
    {.element = "sortbarcodeenable", .initial = "false"},
    {.element = "sortbarcodeuserotatedimage", .as = DbSortAs::ANY, .initial = "false"},
};

static void Settle(DbSortRule& a_rules, const DbSortAround& a_around)
{
    if (!a_around.isOn) {
        a_rules.Allow({USEROTATEDIMAGE}, DB_ACCESS_DISABLED);
    }
}

constexpr DbSortKind g_dbSortBarcode = {.element = "sortbarcodeconfig",
                                        .settings = s_settings,
                                        .settle = Settle,
                                        .rules = &group::s_kind,
                                        .source = OS_SOURCE,
                                        .name = "Barcode"};
