/*
 * Maps the words of a TWAIN Direct task to setting IDs and setting values.
 * SwordFindAttributeSetting must run first for an attribute: it stores the ID and, for a standard
 * attribute, the matching table row. SwordConvertValue then uses that row to pick a converter
 * function or a word list; without a row, it uses the conversion for the driver's own attributes.
 * The result goes to CSwordValue::number, and the return value tells whether the word can be used.
 * Several converters ask the database what the camera in the context offers.
 */
#include "drv/twaindirect/drv_swordvalues.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/values/db_values.h"
#include "os/base/text/os_strlower.h"

// ---- Numbers

// Returns the number at the beginning of a_text, or an empty value if there is none.
static std::optional<int> ParseLeadingInteger(std::string_view a_text)
{
    // from_chars accepts a minus sign, but no leading spaces and no plus sign. It ignores what
    // follows the digits, so "300_dpi" gives 300. A number that doesn't fit into an int gives an
    // empty value, like text without a number.
    int number = 0;
    const auto [end, error] = std::from_chars(a_text.data(), a_text.data() + a_text.size(), number);
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

// The limits apply to the number in the task, before the division. With <-1000, 1000, 20>, "500"
// becomes 25 and "-1000" becomes -50. For "1001", 50 is stored but the function returns false, so
// the caller must check the result before it uses the number. The division truncates toward zero:
// "19" becomes 0.
template <int t_min, int t_max, int t_divisor = 1>
static bool ConvertNumber(const SwordConversionContext&, CSwordValue& a_value)
{
    const std::optional<int> number = ParseLeadingInteger(a_value.word);
    a_value.number = number.value_or(0) / t_divisor;
    return number && *number >= t_min && *number <= t_max;
}

// Like ConvertNumber, but for settings that only bitonal images have.
template <int t_max>
static bool ConvertBitonalNumber(const SwordConversionContext& a_context, CSwordValue& a_value)
{
    // The camera is checked first. For a color camera, the word isn't parsed and a_value.number
    // keeps its old value.
    return !DbIsColorBin(a_context.camera) && ConvertNumber<0, t_max>(a_context, a_value);
}

// Converts micrometers to the scanner's unit, 1/1200 inch.
static bool ConvertLength(const SwordConversionContext&, CSwordValue& a_value)
{
    const std::optional<int> length = ParseLeadingInteger(a_value.word);
    // An inch is 25400 micrometers or 1200 units, so the factor is 12/254; adding 127, half the
    // divisor, rounds to the nearest unit. For example, 210000 gives 2520127 / 254 = 9921. The
    // product needs 64 bits, because an int would overflow from about 179 million micrometers.
    a_value.number = static_cast<int>((int64_t{length.value_or(0)} * 12 + 127) / 254);
    return length && *length >= 0;
}

// Stricter than the other number converters: the whole word must consist of digits, so "12abc" is
// rejected although it begins with a number. "0" is rejected, too, because 0 is the stored value
// for "maximum" and would remove the limit.
static bool ConvertSheetCount(const SwordConversionContext&, CSwordValue& a_value)
{
    if (a_value.word == "maximum") {
        a_value.number = 0; // no limit
        return true;
    }
    a_value.number = ParseLeadingInteger(a_value.word).value_or(0);
    return a_value.number > 0 && a_value.word.find_first_not_of("0123456789") == std::string::npos;
}

// ---- Values that depend on the model

// Returns the values that a_camera supports for a setting, but only those for which a_isWanted
// returns true.
template <class Function>
static std::vector<SwordNamedValue> GetOfferedValues(EDBID a_id, EDBBIN a_camera,
                                                     Function a_isWanted)
{
    // Held until the function returns, so the setting is read and its values are listed under the
    // same lock.
    const OsGuard guard(g_dbLock);
    const DbSetting setting = DbGetSetting(a_id, a_camera, DB_ID_WINDOW_ENUM_BASE);
    std::vector<SwordNamedValue> offered;
    for (const int value : setting.GetValueList()) {
        // A value without names can't be matched with a word in the task, so it is left out.
        const DbValueNames* const word = setting.FindValueNames(value);
        if (word != nullptr && a_isWanted(value)) {
            offered.push_back({word->lexicon, value});
        }
    }
    return offered;
}

// Selects the offered quality that is nearest to the percentage in the task. The enumeration
// values must be consecutive in steps of 5 percent, starting with 0 percent at
// DB_ID_JPEGQUALITY_ENUM_0. If 80 and 85 are offered, "83" selects 85, because the distance is 2
// instead of 3.
static bool ConvertJpegQuality(const SwordConversionContext& a_context, CSwordValue& a_value)
{
    const auto percent = [](int a_quality) { return (a_quality - DB_ID_JPEGQUALITY_ENUM_0) * 5; };
    const std::vector<SwordNamedValue> offered =
        GetOfferedValues(DB_ID_JPEGQUALITY, a_context.camera,
                         [](int a_quality) { return a_quality != DB_ID_JPEGQUALITY_ENUM_UNKNOWN; });
    if (!ConvertNumber<0, 100>(a_context, a_value)) {
        return false;
    }
    // From here on, a_value.number is the percentage from the task; it is saved because the same
    // member receives the enumeration value below.
    const int wanted = a_value.number;
    // If two offered qualities are equally near, min_element returns the one that comes first in
    // the list.
    const auto nearest =
        std::ranges::min_element(offered, {}, [&](const SwordNamedValue& a_quality) {
            return std::abs(percent(a_quality.value) - wanted);
        });
    a_value.number = nearest == offered.end() ? 0 : nearest->value; // 0 for bitonal images
    return true;
}

// Compares without regard to case, unlike ConvertWord. a_value.word isn't changed, so the reply
// has the spelling of the task.
static bool ConvertSheetSize(const SwordConversionContext& a_context, CSwordValue& a_value)
{
    const std::string wanted = OsToLower(a_value.word);
    const std::vector<SwordNamedValue> offered =
        GetOfferedValues(DB_ID_SUPPORTEDSIZES, a_context.camera, [](int) { return true; });
    const auto found = std::ranges::find_if(
        offered, [&](const SwordNamedValue& a_size) { return OsToLower(a_size.word) == wanted; });
    a_value.number = found == offered.end() ? 0 : found->value;
    return found != offered.end();
}

// "autoVersion1" isn't in this list because its value depends on the camera; ConvertCompression
// handles it.
static constexpr SwordNamedValue s_compressions[] = {
    {"none", DB_ID_COMPRESSION_ENUM_NONE},
    {"group4", DB_ID_COMPRESSION_ENUM_GROUP4},
    {"jpeg", DB_ID_COMPRESSION_ENUM_JPEG},
};

// The word must match exactly, including case. For an unknown word, number is set to 0, which may
// also be a valid value of a setting, so only the return value tells the two cases apart.
static bool ConvertWord(std::span<const SwordNamedValue> a_words, CSwordValue& a_value)
{
    const auto found =
        std::ranges::find(a_words, std::string_view(a_value.word), &SwordNamedValue::word);
    a_value.number = found == a_words.end() ? 0 : found->value;
    return found != a_words.end();
}

static bool ConvertCompression(const SwordConversionContext& a_context, CSwordValue& a_value)
{
    if (a_value.word == "autoVersion1") {
        a_value.number = DbIsColorBin(a_context.camera) ? DB_ID_COMPRESSION_ENUM_JPEG
                                                        : DB_ID_COMPRESSION_ENUM_GROUP4;
        return true;
    }
    return ConvertWord(s_compressions, a_value);
}

// ---- Resolutions

// Returns the resolution that is closest to a_dpi, or the closest one above or below, depending on
// a_rounding. a_resolutions must be sorted by resolution.
static const SwordNamedValue&
FindClosestResolution(const std::vector<SwordNamedValue>& a_resolutions,
                      std::string_view a_rounding, int a_dpi)
{
    const auto dpi = [](const SwordNamedValue& a_resolution) {
        return ParseLeadingInteger(a_resolution.word).value_or(0);
    };
    // Finds the first resolution that isn't lower than a_dpi; this binary search is why the list
    // must be sorted.
    const auto above = std::ranges::lower_bound(a_resolutions, a_dpi, {}, dpi);
    // Nothing is high enough, so the highest resolution is used even for "closestGreaterThan".
    // This needs a list that isn't empty, which ConvertResolutionWord checks before the call.
    if (above == a_resolutions.end()) {
        return a_resolutions.back();
    }
    // The lowest resolution is also the answer for "closestLessThan" if there is nothing below it.
    // An exact match is returned for each of the three words.
    if (above == a_resolutions.begin() || dpi(*above) == a_dpi ||
        a_rounding == "closestGreaterThan") {
        return *above;
    }
    const SwordNamedValue& below = *(above - 1);
    // The middle between the two neighbors counts as up: with 200 and 300 offered, 250 selects 300
    // for "closest", but 200 for "closestLessThan".
    const bool isUp = a_rounding == "closest" && a_dpi >= (dpi(below) + dpi(*above)) / 2;
    return isUp ? *above : below;
}

// The native resolution and the scan resolution are separate enumerations, so their values must be
// translated and can't be copied. A native resolution that isn't listed here is treated as 600
// dpi.
static int GetOpticalResolution()
{
    switch (DbGetSetting(DB_ID_XNATIVERESOLUTION).GetNumber()) {
    case DB_ID_XNATIVERESOLUTION_ENUM_200_DPI:
        return DB_ID_XRESOLUTION_ENUM_200_DPI;
    case DB_ID_XNATIVERESOLUTION_ENUM_300_DPI:
        return DB_ID_XRESOLUTION_ENUM_300_DPI;
    case DB_ID_XNATIVERESOLUTION_ENUM_1200_DPI:
        return DB_ID_XRESOLUTION_ENUM_1200_DPI;
    case DB_ID_XNATIVERESOLUTION_ENUM_2400_DPI:
        return DB_ID_XRESOLUTION_ENUM_2400_DPI;
    default:
        return DB_ID_XRESOLUTION_ENUM_600_DPI;
    }
}

// Converts a word such as "maximum" to a resolution. Returns 0 if the word is unknown. The word
// "closest" refers to the previous value in the task: after 250, it selects the supported
// resolution that is closest to 250.
static int ConvertResolutionWord(const SwordConversionContext& a_context, const std::string& a_word,
                                 const DbSetting& a_setting)
{
    std::vector<SwordNamedValue> offered =
        GetOfferedValues(DB_ID_XRESOLUTION, a_context.camera, [](int) { return true; });
    // A higher value stands for a higher resolution, so this sorts by resolution.
    std::ranges::sort(offered, {}, &SwordNamedValue::value);
    if (a_word.starts_with("closest")) {
        if (a_word != "closest" && a_word != "closestGreaterThan" && a_word != "closestLessThan") {
            return 0;
        }
        // The text of the previous value is used, not its number, which is an enumeration value.
        // ConvertResolution leaves the text unchanged if it fails, so an unsupported "250" is
        // still available here.
        const std::optional<int> before = a_context.previousValue == nullptr
                                              ? std::nullopt
                                              : ParseLeadingInteger(a_context.previousValue->word);
        // Without a usable number to compare with, for example if "closest" is the first value in
        // the list, the default resolution of the setting is used.
        return !before || *before < 0 || offered.empty()
                   ? a_setting.GetNumber(DbValueKind::DEFAULT)
                   : FindClosestResolution(offered, a_word, *before).value;
    }
    // The order matters: the check for an empty list must come before back() and front().
    // "optical" and "preview" don't look at the offered values; ConvertResolution looks up the
    // result afterwards.
    return a_word == "optical"   ? GetOpticalResolution()
           : a_word == "preview" ? int{DB_ID_XRESOLUTION_ENUM_150_DPI}
           : offered.empty()     ? 0
           : a_word == "maximum" ? offered.back().value
           : a_word == "minimum" ? offered.front().value
                                 : 0;
}

// Converts the resolution a_value.word to a value of DB_ID_XRESOLUTION. Also replaces a word such
// as "maximum" with the number, for example "600".
static bool ConvertResolution(const SwordConversionContext& a_context, CSwordValue& a_value)
{
    const DbSetting setting =
        DbGetSetting(DB_ID_XRESOLUTION, a_context.camera, DB_ID_WINDOW_ENUM_BASE);
    // The names in the database have a suffix, so "300" is looked up as "300_dpi". A word such as
    // "maximum" isn't found that way and takes the second path, through ConvertResolutionWord.
    const DbValueNames* word = setting.FindValueNames(a_value.word + "_dpi");
    word = word != nullptr
               ? word
               : setting.FindValueNames(ConvertResolutionWord(a_context, a_value.word, setting));
    if (word == nullptr) {
        return false;
    }
    // Cuts "600_dpi" to "600". The reply then contains a number, and a following "closest" has a
    // number to refer to.
    const std::string_view dpi = word->lexicon;
    a_value.word = dpi.substr(0, dpi.find('_'));
    a_value.number = word->value;
    return true;
}

// ---- Standard attributes

static constexpr SwordNamedValue s_deskew[] = {{"on", DB_ID_AUTOMATICDESKEW_ENUM_TRUE},
                                               {"off", DB_ID_AUTOMATICDESKEW_ENUM_FALSE}};
static constexpr SwordNamedValue s_autoScan[] = {{"on", DB_ID_AUTOSCAN_ENUM_TRUE},
                                                 {"off", DB_ID_AUTOSCAN_ENUM_FALSE}};
// Two words may share a value. Because ConvertWord doesn't change the word, the reply still
// contains the one from the task.
static constexpr SwordNamedValue s_halftones[] = {
    {"dynamic", DB_ID_HALFTONES_ENUM_STAVEMARK},
    {"errorDiffusion", DB_ID_HALFTONES_ENUM_STAVEMARK},
    {"thresholding", DB_ID_HALFTONES_ENUM_FIXED}};
static constexpr SwordNamedValue s_croppings[] = {
    {"automatic", DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION},
    {"automaticMultiple", 6}, // no scanner supports 6, so the task's next value is used
    {"fixed", DB_ID_CROPPINGMODE_ENUM_TRANSPORT},
    {"fixedAutomaticLength", DB_ID_CROPPINGMODE_ENUM_TRANSPORT},
    {"long", DB_ID_CROPPINGMODE_ENUM_CONTINUOUS},
    {"relative", DB_ID_CROPPINGMODE_ENUM_DOCUMENT}};
static constexpr SwordNamedValue s_blankPages[] = {{"on", DB_ID_BLANKPAGEMODE_ENUM_CONTENT},
                                                   {"off", DB_ID_BLANKPAGEMODE_ENUM_NONE}};
static constexpr SwordNamedValue s_doubleFeeds[] = {{"on", DB_ID_ULTRASONICSENSITIVITY_ENUM_MEDIUM},
                                                    {"off", DB_ID_ULTRASONICSENSITIVITY_ENUM_NONE}};
static constexpr SwordNamedValue s_responses[] = {
    {"alarm", DB_ID_MULTIFEEDRESPONSE_ENUM_CONTINUE},
    {"stop", DB_ID_MULTIFEEDRESPONSE_ENUM_STOPFEEDER},
    {"pauseAndWait", DB_ID_MULTIFEEDRESPONSE_ENUM_INTERACTIVEHOLDPAPERATEXIT}};
static constexpr SwordNamedValue s_merges[] = {
    {"off", DB_ID_IMAGEMERGE_ENUM_NONE},
    {"frontAboveRear", DB_ID_IMAGEMERGE_ENUM_FRONTONTOP},
    {"frontBelowRear", DB_ID_IMAGEMERGE_ENUM_FRONTONBOTTOM},
    {"frontLeftOfRear", DB_ID_IMAGEMERGE_ENUM_FRONTONLEFT},
    {"frontRightOfRear", DB_ID_IMAGEMERGE_ENUM_FRONTONRIGHT}};
static constexpr SwordNamedValue s_inverts[] = {{"off", DB_ID_PIXELFLAVOR_ENUM_FALSE},
                                                {"on", DB_ID_PIXELFLAVOR_ENUM_TRUE}};
static constexpr SwordNamedValue s_noiseFilters[] = {
    {"off", DB_ID_NOISEFILTER_ENUM_NONE},
    {"automatic", DB_ID_NOISEFILTER_ENUM_AUTO},
    {"lonePixel", DB_ID_NOISEFILTER_ENUM_LONEPIXEL},
    {"majorityRule", DB_ID_NOISEFILTER_ENUM_MAJORITYRULE}};
// The angles are compared as text, not as numbers, so "090" isn't accepted for "90".
static constexpr SwordNamedValue s_rotations[] = {{"0", DB_ID_ORTHOGONALROTATE_ENUM_0_DEGREES},
                                                  {"90", DB_ID_ORTHOGONALROTATE_ENUM_90_DEGREES},
                                                  {"180", DB_ID_ORTHOGONALROTATE_ENUM_180_DEGREES},
                                                  {"270", DB_ID_ORTHOGONALROTATE_ENUM_270_DEGREES},
                                                  {"automatic", DB_ID_ORTHOGONALROTATE_ENUM_AUTO}};
static constexpr SwordNamedValue s_handlings[] = {{"normal", DB_ID_FEEDERMODE_ENUM_NORMAL},
                                                  {"fragile", DB_ID_FEEDERMODE_ENUM_FRAGILE},
                                                  {"photograph", DB_ID_FEEDERMODE_ENUM_SPECIAL},
                                                  {"thick", DB_ID_FEEDERMODE_ENUM_THICK}};

// A row with only a name is accepted without effect: its ID stays undefined and SwordConvertValue
// returns true for its values. The other rows have either a word list or, after an empty list, a
// converter. Attributes keep pointers to these rows, so the table must have static lifetime. The
// search is linear and doesn't depend on the order of the rows.
static constexpr TwainDirectLookup s_atwaindirectlookup[] = {
    {"alarms"},
    {"alarmVolume", DB_ID_ALARMVOLUME, {}, ConvertNumber<0, 100>},
    {"automaticDeskew", DB_ID_AUTOMATICDESKEW, s_deskew},
    {"automaticSize"},
    {"barcodes"},
    {"bitDepthReduction", DB_ID_HALFTONES, s_halftones},
    {"brightness", DB_ID_BRIGHTNESS, {}, ConvertNumber<-1000, 1000, 20>},
    {"compression", DB_ID_COMPRESSION, {}, ConvertCompression},
    {"continuousScan", DB_ID_AUTOSCAN, s_autoScan},
    {"contrast", DB_ID_CONTRAST, {}, ConvertBitonalNumber<100>},
    {"cropping", DB_ID_CROPPINGMODE, s_croppings},
    {"discardBlankImages", DB_ID_BLANKPAGEMODE, s_blankPages},
    {"doubleFeedDetection", DB_ID_ULTRASONICSENSITIVITY, s_doubleFeeds},
    {"doubleFeedDetectionLength",
     DB_ID_PAGESIZELIMIT,
     {},
     ConvertLength,
     DB_ID_MULTIFEEDLENGTHENABLED},
    {"doubleFeedDetectionResponse", DB_ID_MULTIFEEDRESPONSE, s_responses},
    {"doubleFeedDetectionSensitivity", DB_ID_ULTRASONICSENSITIVITY, s_doubleFeeds},
    {"flipRotation"},
    {"height", DB_ID_FRAMEHEIGHT, {}, ConvertLength},
    {"imageMerge", DB_ID_IMAGEMERGE, s_merges},
    {"imageMergeHeightThreshold"},
    {"invert", DB_ID_PIXELFLAVOR, s_inverts},
    {"jpegQuality", DB_ID_JPEGQUALITY, {}, ConvertJpegQuality},
    {"micr"},
    {"mirror"},
    {"noiseFilter", DB_ID_NOISEFILTER, s_noiseFilters},
    {"overScan"},
    {"numberOfSheets", DB_ID_PAGECOUNT, {}, ConvertSheetCount},
    {"offsetX", DB_ID_FRAMEXOFFSET, {}, ConvertLength},
    {"offsetY", DB_ID_FRAMEYOFFSET, {}, ConvertLength},
    {"patchCodes"},
    {"resolution", DB_ID_XRESOLUTION, {}, ConvertResolution},
    {"rotation", DB_ID_ORTHOGONALROTATE, s_rotations},
    {"sheetHandling", DB_ID_FEEDERMODE, s_handlings},
    {"sheetSize", DB_ID_SUPPORTEDSIZES, {}, ConvertSheetSize},
    {"threshold", DB_ID_THRESHOLD, {}, ConvertBitonalNumber<255>},
    {"uncalibratedImage"},
    {"width", DB_ID_FRAMEWIDTH, {}, ConvertLength},
};

// For the driver's own attributes, lookup stays null, and this is how SwordConvertValue recognizes
// them. If a standard attribute is unknown, neither id nor lookup is changed.
bool SwordFindAttributeSetting(CSwordAttribute& a_attribute)
{
    if (a_attribute.IsDriverSpecific()) {
        const DbLookup2* const capability = DbGetDatabase().LookupLexicon(a_attribute.word.c_str());
        a_attribute.id = capability == nullptr ? DB_ID_UNDEFINED : capability->id;
        return capability != nullptr;
    }
    const auto* const row = std::ranges::find(
        s_atwaindirectlookup, std::string_view(a_attribute.word), &TwainDirectLookup::name);
    if (row == std::end(s_atwaindirectlookup)) {
        return false;
    }
    a_attribute.lookup = row;
    a_attribute.id = row->id;
    return true;
}

// ---- Values

// Converts the value of an attribute that this driver has added to TWAIN Direct. The keywords are
// the same as in the driver's command <set>.
static bool ConvertDriverSpecificValue(const SwordConversionContext& a_context,
                                       CSwordValue& a_value)
{
    const EDBID id = a_context.attribute.id;
    const DbSetting setting = DbGetSetting(id, a_context.camera, DB_ID_WINDOW_ENUM_BASE);
    // Compression is handled before the check for a missing setting and accepts the same words as
    // the standard attribute, including "autoVersion1".
    if (id == DB_ID_COMPRESSION) {
        return ConvertCompression(a_context, a_value);
    }
    if (!setting) {
        return true; // this model doesn't have the setting, so there is nothing to do
    }
    // Enumerations accept only keywords known to the setting. Resolutions may be written with or
    // without the suffix: "300" becomes "300_dpi", while "300_dpi" is looked up as it is.
    if (setting->GetContainerType() == DB_CONTAINERTYPE_ENUM) {
        const bool isBareNumber =
            id == DB_ID_XRESOLUTION && a_value.word.find('_') == std::string::npos;
        const DbValueNames* const word =
            setting.FindValueNames(a_value.word + (isBareNumber ? "_dpi" : ""));
        a_value.number = word == nullptr ? 0 : word->value;
        return word != nullptr;
    }
    const std::optional<int> number = ParseLeadingInteger(a_value.word);
    a_value.number = number.value_or(0);
    // A string setting accepts text that isn't a number; number is then 0 and the text remains in
    // a_value.word. Other settings need a number at the beginning, but no range is checked here.
    return number || setting->GetContainerType() == DB_CONTAINERTYPE_STRING;
}

// A converter takes precedence over the word list. If the row has neither, the value is accepted
// and number isn't changed.
bool SwordConvertValue(const SwordConversionContext& a_context, CSwordValue& a_value)
{
    const TwainDirectLookup* const lookup = a_context.attribute.lookup;
    return lookup == nullptr ? ConvertDriverSpecificValue(a_context, a_value)
           : lookup->converter != nullptr
               ? lookup->converter(a_context, a_value)
               : lookup->words.empty() || ConvertWord(lookup->words, a_value);
}
