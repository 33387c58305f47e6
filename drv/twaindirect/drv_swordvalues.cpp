#include "drv/twaindirect/drv_swordvalues.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/values/db_values.h"
#include "os/base/text/os_strlower.h"

// ---- Numbers

// Returns the number at the beginning of a text.
static std::optional<int> LeadingInteger(std::string_view a_text)
{
    int number = 0;
    const auto [end, error] = std::from_chars(a_text.data(), a_text.data() + a_text.size(), number);
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

template <int t_min, int t_max, int t_divisor = 1>
static bool Number(const SwordWish&, CSwordValue& a_value)
{
    const std::optional<int> number = LeadingInteger(a_value.word);
    a_value.number = number.value_or(0) / t_divisor;
    return number && *number >= t_min && *number <= t_max;
}

// Like Number, but for settings that only bitonal images have.
template <int t_max>
static bool BitonalNumber(const SwordWish& a_wish, CSwordValue& a_value)
{
    return !DbIsColorBin(a_wish.camera) && Number<0, t_max>(a_wish, a_value);
}

// Converts micrometers to the scanner's unit, 1/1200 inch.
static bool Length(const SwordWish&, CSwordValue& a_value)
{
    const std::optional<int> length = LeadingInteger(a_value.word);
    a_value.number = static_cast<int>((int64_t{length.value_or(0)} * 12 + 127) / 254);
    return length && *length >= 0;
}

static bool SheetCount(const SwordWish&, CSwordValue& a_value)
{
    if (a_value.word == "maximum") {
        a_value.number = 0; // no limit
        return true;
    }
    a_value.number = LeadingInteger(a_value.word).value_or(0);
    return a_value.number > 0 && a_value.word.find_first_not_of("0123456789") == std::string::npos;
}

// ---- Values that depend on the model

// Returns the values of a setting that the camera supports and for which a_isWanted returns true.
template <class Function>
static std::vector<SwordWord> Offered(EDBID a_id, EDBBIN a_camera, Function a_isWanted)
{
    const OsGuard guard(g_dbLock);
    const DbSetting setting = DbAt(a_id, a_camera, DB_ID_WINDOW_ENUM_BASE);
    std::vector<SwordWord> offered;
    for (const int value : setting.List()) {
        const DbLookupEnum* const word = setting.Word(value);
        if (word != nullptr && a_isWanted(value)) {
            offered.push_back({word->lexicon, value});
        }
    }
    return offered;
}

static bool JpegQuality(const SwordWish& a_wish, CSwordValue& a_value)
{
    const auto percent = [](int a_quality) { return (a_quality - DB_ID_JPEGQUALITY_ENUM_0) * 5; };
    const std::vector<SwordWord> offered =
        Offered(DB_ID_JPEGQUALITY, a_wish.camera,
                [](int a_quality) { return a_quality != DB_ID_JPEGQUALITY_ENUM_UNKNOWN; });
    if (!Number<0, 100>(a_wish, a_value)) {
        return false;
    }
    const int wanted = a_value.number;
    const auto nearest = std::ranges::min_element(offered, {}, [&](const SwordWord& a_quality) {
        return std::abs(percent(a_quality.value) - wanted);
    });
    a_value.number = nearest == offered.end() ? 0 : nearest->value; // 0 for bitonal images
    return true;
}

static bool SheetSize(const SwordWish& a_wish, CSwordValue& a_value)
{
    const std::string wanted = OsStrLower(a_value.word);
    const std::vector<SwordWord> offered =
        Offered(DB_ID_SUPPORTEDSIZES, a_wish.camera, [](int) { return true; });
    const auto found = std::ranges::find_if(
        offered, [&](const SwordWord& a_size) { return OsStrLower(a_size.word) == wanted; });
    a_value.number = found == offered.end() ? 0 : found->value;
    return found != offered.end();
}

static constexpr SwordWord s_compressions[] = {
    {"none", DB_ID_COMPRESSION_ENUM_NONE},
    {"group4", DB_ID_COMPRESSION_ENUM_GROUP4},
    {"jpeg", DB_ID_COMPRESSION_ENUM_JPEG},
};

static bool FindWord(std::span<const SwordWord> a_words, CSwordValue& a_value)
{
    const auto found = std::ranges::find(a_words, std::string_view(a_value.word), &SwordWord::word);
    a_value.number = found == a_words.end() ? 0 : found->value;
    return found != a_words.end();
}

static bool Compression(const SwordWish& a_wish, CSwordValue& a_value)
{
    if (a_value.word == "autoVersion1") {
        a_value.number = DbIsColorBin(a_wish.camera) ? DB_ID_COMPRESSION_ENUM_JPEG
                                                     : DB_ID_COMPRESSION_ENUM_GROUP4;
        return true;
    }
    return FindWord(s_compressions, a_value);
}

// ---- Resolutions

// Returns the resolution that is closest to a_dpi, or the closest one above or below, depending on
// a_how. a_offered must be sorted by resolution.
static const SwordWord& Closest(const std::vector<SwordWord>& a_offered, std::string_view a_how,
                                int a_dpi)
{
    const auto dpi = [](const SwordWord& a_resolution) {
        return LeadingInteger(a_resolution.word).value_or(0);
    };
    const auto above = std::ranges::lower_bound(a_offered, a_dpi, {}, dpi);
    if (above == a_offered.end()) {
        return a_offered.back();
    }
    if (above == a_offered.begin() || dpi(*above) == a_dpi || a_how == "closestGreaterThan") {
        return *above;
    }
    const SwordWord& below = *(above - 1);
    const bool isUp = a_how == "closest" && a_dpi >= (dpi(below) + dpi(*above)) / 2;
    return isUp ? *above : below;
}

static int OpticalResolution()
{
    switch (DbAt(DB_ID_XNATIVERESOLUTION).Number()) {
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

// Converts a word such as "maximum" or "closest" to a resolution. The result depends on the
// scanner, or on the previous value in the task. Returns 0 if the word is unknown.
static int NamedResolution(const SwordWish& a_wish, const std::string& a_word,
                           const DbSetting& a_setting)
{
    std::vector<SwordWord> offered =
        Offered(DB_ID_XRESOLUTION, a_wish.camera, [](int) { return true; });
    // The values have the same order as the resolutions for which they stand.
    std::ranges::sort(offered, {}, &SwordWord::value);
    if (a_word.starts_with("closest")) {
        if (a_word != "closest" && a_word != "closestGreaterThan" && a_word != "closestLessThan") {
            return 0;
        }
        const std::optional<int> before =
            a_wish.before == nullptr ? std::nullopt : LeadingInteger(a_wish.before->word);
        return !before || *before < 0 || offered.empty() ? a_setting.Number(DbOf::DEFAULT)
                                                         : Closest(offered, a_word, *before).value;
    }
    return a_word == "optical"   ? OpticalResolution()
           : a_word == "preview" ? int{DB_ID_XRESOLUTION_ENUM_150_DPI}
           : offered.empty()     ? 0
           : a_word == "maximum" ? offered.back().value
           : a_word == "minimum" ? offered.front().value
                                 : 0;
}

// Converts a resolution. Also replaces a word such as "maximum" by the selected number, because the
// reply to the task must contain the number.
static bool Resolution(const SwordWish& a_wish, CSwordValue& a_value)
{
    const DbSetting setting = DbAt(DB_ID_XRESOLUTION, a_wish.camera, DB_ID_WINDOW_ENUM_BASE);
    const DbLookupEnum* word = setting.Word(a_value.word + "_dpi");
    word = word != nullptr ? word : setting.Word(NamedResolution(a_wish, a_value.word, setting));
    if (word == nullptr) {
        return false;
    }
    const std::string_view dpi = word->lexicon;
    a_value.word = dpi.substr(0, dpi.find('_'));
    a_value.number = word->value;
    return true;
}

// ---- Standard attributes

static constexpr SwordWord s_deskew[] = {{"on", DB_ID_AUTOMATICDESKEW_ENUM_TRUE},
                                         {"off", DB_ID_AUTOMATICDESKEW_ENUM_FALSE}};
static constexpr SwordWord s_autoScan[] = {{"on", DB_ID_AUTOSCAN_ENUM_TRUE},
                                           {"off", DB_ID_AUTOSCAN_ENUM_FALSE}};
static constexpr SwordWord s_halftones[] = {{"dynamic", DB_ID_HALFTONES_ENUM_STAVEMARK},
                                            {"errorDiffusion", DB_ID_HALFTONES_ENUM_STAVEMARK},
                                            {"thresholding", DB_ID_HALFTONES_ENUM_FIXED}};
static constexpr SwordWord s_croppings[] = {
    {"automatic", DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION},
    {"automaticMultiple", 6}, // no scanner supports 6, so the task's next value is used
    {"fixed", DB_ID_CROPPINGMODE_ENUM_TRANSPORT},
    {"fixedAutomaticLength", DB_ID_CROPPINGMODE_ENUM_TRANSPORT},
    {"long", DB_ID_CROPPINGMODE_ENUM_CONTINUOUS},
    {"relative", DB_ID_CROPPINGMODE_ENUM_DOCUMENT}};
static constexpr SwordWord s_blankPages[] = {{"on", DB_ID_BLANKPAGEMODE_ENUM_CONTENT},
                                             {"off", DB_ID_BLANKPAGEMODE_ENUM_NONE}};
static constexpr SwordWord s_doubleFeeds[] = {{"on", DB_ID_ULTRASONICSENSITIVITY_ENUM_MEDIUM},
                                              {"off", DB_ID_ULTRASONICSENSITIVITY_ENUM_NONE}};
static constexpr SwordWord s_responses[] = {
    {"alarm", DB_ID_MULTIFEEDRESPONSE_ENUM_CONTINUE},
    {"stop", DB_ID_MULTIFEEDRESPONSE_ENUM_STOPFEEDER},
    {"pauseAndWait", DB_ID_MULTIFEEDRESPONSE_ENUM_INTERACTIVEHOLDPAPERATEXIT}};
static constexpr SwordWord s_merges[] = {{"off", DB_ID_IMAGEMERGE_ENUM_NONE},
                                         {"frontAboveRear", DB_ID_IMAGEMERGE_ENUM_FRONTONTOP},
                                         {"frontBelowRear", DB_ID_IMAGEMERGE_ENUM_FRONTONBOTTOM},
                                         {"frontLeftOfRear", DB_ID_IMAGEMERGE_ENUM_FRONTONLEFT},
                                         {"frontRightOfRear", DB_ID_IMAGEMERGE_ENUM_FRONTONRIGHT}};
static constexpr SwordWord s_inverts[] = {{"off", DB_ID_PIXELFLAVOR_ENUM_FALSE},
                                          {"on", DB_ID_PIXELFLAVOR_ENUM_TRUE}};
static constexpr SwordWord s_noiseFilters[] = {
    {"off", DB_ID_NOISEFILTER_ENUM_NONE},
    {"automatic", DB_ID_NOISEFILTER_ENUM_AUTO},
    {"lonePixel", DB_ID_NOISEFILTER_ENUM_LONEPIXEL},
    {"majorityRule", DB_ID_NOISEFILTER_ENUM_MAJORITYRULE}};
static constexpr SwordWord s_rotations[] = {{"0", DB_ID_ORTHOGONALROTATE_ENUM_0_DEGREES},
                                            {"90", DB_ID_ORTHOGONALROTATE_ENUM_90_DEGREES},
                                            {"180", DB_ID_ORTHOGONALROTATE_ENUM_180_DEGREES},
                                            {"270", DB_ID_ORTHOGONALROTATE_ENUM_270_DEGREES},
                                            {"automatic", DB_ID_ORTHOGONALROTATE_ENUM_AUTO}};
static constexpr SwordWord s_handlings[] = {{"normal", DB_ID_FEEDERMODE_ENUM_NORMAL},
                                            {"fragile", DB_ID_FEEDERMODE_ENUM_FRAGILE},
                                            {"photograph", DB_ID_FEEDERMODE_ENUM_SPECIAL},
                                            {"thick", DB_ID_FEEDERMODE_ENUM_THICK}};

static constexpr TwainDirectLookup s_atwaindirectlookup[] = {
    {"alarms"},
    {"alarmVolume", DB_ID_ALARMVOLUME, {}, Number<0, 100>},
    {"automaticDeskew", DB_ID_AUTOMATICDESKEW, s_deskew},
    {"automaticSize"},
    {"barcodes"},
    {"bitDepthReduction", DB_ID_HALFTONES, s_halftones},
    {"brightness", DB_ID_BRIGHTNESS, {}, Number<-1000, 1000, 20>},
    {"compression", DB_ID_COMPRESSION, {}, Compression},
    {"continuousScan", DB_ID_AUTOSCAN, s_autoScan},
    {"contrast", DB_ID_CONTRAST, {}, BitonalNumber<100>},
    {"cropping", DB_ID_CROPPINGMODE, s_croppings},
    {"discardBlankImages", DB_ID_BLANKPAGEMODE, s_blankPages},
    {"doubleFeedDetection", DB_ID_ULTRASONICSENSITIVITY, s_doubleFeeds},
    {"doubleFeedDetectionLength", DB_ID_PAGESIZELIMIT, {}, Length, DB_ID_MULTIFEEDLENGTHENABLED},
    {"doubleFeedDetectionResponse", DB_ID_MULTIFEEDRESPONSE, s_responses},
    {"doubleFeedDetectionSensitivity", DB_ID_ULTRASONICSENSITIVITY, s_doubleFeeds},
    {"flipRotation"},
    {"height", DB_ID_FRAMEHEIGHT, {}, Length},
    {"imageMerge", DB_ID_IMAGEMERGE, s_merges},
    {"imageMergeHeightThreshold"},
    {"invert", DB_ID_PIXELFLAVOR, s_inverts},
    {"jpegQuality", DB_ID_JPEGQUALITY, {}, JpegQuality},
    {"micr"},
    {"mirror"},
    {"noiseFilter", DB_ID_NOISEFILTER, s_noiseFilters},
    {"overScan"},
    {"numberOfSheets", DB_ID_PAGECOUNT, {}, SheetCount},
    {"offsetX", DB_ID_FRAMEXOFFSET, {}, Length},
    {"offsetY", DB_ID_FRAMEYOFFSET, {}, Length},
    {"patchCodes"},
    {"resolution", DB_ID_XRESOLUTION, {}, Resolution},
    {"rotation", DB_ID_ORTHOGONALROTATE, s_rotations},
    {"sheetHandling", DB_ID_FEEDERMODE, s_handlings},
    {"sheetSize", DB_ID_SUPPORTEDSIZES, {}, SheetSize},
    {"threshold", DB_ID_THRESHOLD, {}, BitonalNumber<255>},
    {"uncalibratedImage"},
    {"width", DB_ID_FRAMEWIDTH, {}, Length},
};

bool SwordFindAttribute(CSwordAttribute& a_attribute)
{
    if (a_attribute.IsOwn()) {
        const DbLookup2* const capability = Db().LookupLexicon(a_attribute.word.c_str());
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

// Converts a value of the driver's own attributes. The keywords are the same as in <set>.
static bool ConvertOwn(const SwordWish& a_wish, CSwordValue& a_value)
{
    const EDBID id = a_wish.attribute.id;
    const DbSetting setting = DbAt(id, a_wish.camera, DB_ID_WINDOW_ENUM_BASE);
    if (id == DB_ID_COMPRESSION) {
        return Compression(a_wish, a_value);
    }
    if (!setting) {
        return true; // this model doesn't have the setting, so there is nothing to do
    }
    if (setting->GetContainerType() == DB_CONTAINERTYPE_ENUM) {
        const bool isBareNumber =
            id == DB_ID_XRESOLUTION && a_value.word.find('_') == std::string::npos;
        const DbLookupEnum* const word = setting.Word(a_value.word + (isBareNumber ? "_dpi" : ""));
        a_value.number = word == nullptr ? 0 : word->value;
        return word != nullptr;
    }
    const std::optional<int> number = LeadingInteger(a_value.word);
    a_value.number = number.value_or(0);
    return number || setting->GetContainerType() == DB_CONTAINERTYPE_STRING;
}

bool SwordConvert(const SwordWish& a_wish, CSwordValue& a_value)
{
    const TwainDirectLookup* const lookup = a_wish.attribute.lookup;
    return lookup == nullptr            ? ConvertOwn(a_wish, a_value)
           : lookup->handler != nullptr ? lookup->handler(a_wish, a_value)
                                        : lookup->words.empty() || FindWord(lookup->words, a_value);
}
