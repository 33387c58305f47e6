// Converts the profiles of earlier drivers from INI files to XML.

#include "db/profile/db_cdbprofileini.h"

#include <array>
#include <cstdlib>

#include "os/base/os_costime.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/ini/os_initext.h"

// XML files begin with a tag, which may follow a byte-order mark.
bool DbIsProfileIni(std::string_view a_file)
{
    return a_file.substr(0, 4).find('<') == a_file.npos;
}

// ---- Words

using Word = std::pair<std::string_view, std::string_view>;

// TWAIN's names of values, and the library's keywords for them. The table contains only exceptions:
// usually, the keyword is the last part of TWAIN's name in lower case.
static constexpr Word s_words[] = {
    {"TWBM_COMPSIZE", "size"},
    {"TWCR_AGGRESSIVEAUTOCROP", "aggressive"},
    {"TWCR_AUTOMATICBORDERDETECTION", "automatic"},
    {"TWCR_CONTINUOUS", "longpaper"},
    {"TWCR_DOCUMENT", "relative"},
    {"TWCR_TRANSPORT", "fixed"},
    {"TWHT_AUTO", "atp"},
    {"TWHT_AUTOATP", "stavemark"},
    {"TWHT_THRESHOLDING", "fixed"},
    {"TWIF_LOWPASS", "halftoneremoval"},
    {"TWPN_BOLDLARGECINE", "extraboldcine"},
    {"TWPN_BOLDLARGECINE180", "extraboldcine180"},
    {"TWPN_BOLDLARGECOMIC", "extraboldcomic"},
    {"TWPN_BOLDLARGECOMIC180", "extraboldcomic180"},
    {"TWPU_AUTO", "adfflatbed"},
    {"TWPU_PLATEN", "flatbed"},
    {"TWPW_IMAGEADDRESS_A", "imageaddressa"},
    {"TWPW_IMAGEADDRESS_B", "imageaddressb"},
    {"TWPW_IMAGEADDRESS_C", "imageaddressc"},
    {"TWPW_IMAGEADDRESS_D", "imageaddressd"},
    {"TWSS_127X177", "122x177"}, // the keyword contains a wrong width
    {"TWTP_BOTHSIDE", "bothsides"},
    {"TWTP_DISABLED", "none"},
    {"TWUO_DISABLED", "false"},
    {"TWUO_ENABLED", "true"},
    {"TWUS_DISABLED", "none"},
    {"#40", "draft"}, // these numbers are JPEG qualities
    {"#50", "good"},
    {"#80", "better"},
    {"#90", "best"},
    {"#100", "superior"},
};

static std::string Lower(const std::string& a_text) { return OsStrLower(a_text); }
static std::string AsItIs(const std::string& a_text) { return a_text; }
static std::string AsWord(const std::string& a_text)
{
    for (const auto& [old, word] : s_words) {
        if (old == a_text) {
            return std::string(word);
        }
    }
    const size_t end = a_text.find_last_of("_#");
    return end == a_text.npos ? "???" : OsStrLower(a_text.substr(end + 1));
}

static std::string YesOrNo(bool a_isYes) { return a_isYes ? "true" : "false"; }
static std::string Yes(const std::string&) { return "true"; }
static std::string IsNotZero(const std::string& a_text) { return YesOrNo(a_text != "0"); }
static std::string IsPatch(const std::string& a_text) { return YesOrNo(a_text == "patchcode"); }
static std::string IsVanilla(const std::string& a_text)
{
    return YesOrNo(a_text == "TWPF_VANILLA");
}
static std::string IsLandscape(const std::string& a_text)
{
    return YesOrNo(a_text == "TWOR_LANDSCAPE");
}
static std::string AsContrast(const std::string& a_text)
{
    return std::to_string(std::atoi(a_text.c_str()) / 20);
}
static std::string AsRotation(const std::string& a_text)
{
    const int degrees = std::atoi(a_text.c_str());
    const bool isKnown = degrees == 90 || degrees == 180 || degrees == 270;
    return std::to_string(isKnown ? degrees : 0) + "_degrees";
}
static std::string AsResolution(const std::string& a_text)
{
    return a_text.starts_with('#') ? a_text.substr(1) + "_dpi" : "???";
}
static std::string AsFormat(const std::string& a_text)
{
    return OsStrLower(a_text) == "true" ? "gray_8" : "rgb_24";
}
// Converts the codes for the parts of the imprinter's text.
static std::string AsSequence(const std::string& a_text)
{
    std::string codes = a_text;
    for (char& code : codes) {
        code = code == 'B' ? ' ' : code == 'C' ? 'S' : code == 'F' ? 'Y' : code == 'S' ? '1' : code;
    }
    return codes;
}

// ---- Settings

enum class Whose { MACHINE, CAMERAS, COLOR, BITONAL };

// How a setting is written. VALUE is the usual form. TEXT: a string that may contain any character.
// ALWAYS: the setting is written even if the file doesn't contain it. The other forms are for
// single settings.
enum class Form { VALUE, TEXT, ALWAYS, FORMATS, BLANK_SIZES, FRAMES, CAMERA_ORDER };

struct Setting {
    // The section in the INI file. Null if there is none, and the value is always the same.
    const char* section;
    Whose whose;
    std::string (*convert)(const std::string& a_text);
    const char* word; // the setting's keyword in XML
    Form form = Form::VALUE;
};
static constexpr Setting s_settings[] = {
    {"ICAP_ADDBORDER", Whose::CAMERAS, Lower, "addborder"},
    {"CAP_TRANSPORTTIMEOUT", Whose::MACHINE, IsNotZero, "adftimeoutenabled"},
    {nullptr, Whose::MACHINE, Yes, "adfunique", Form::ALWAYS},
    {"CAP_ALARMS", Whose::MACHINE, IsPatch, "patchalarm"},
    {"ICAP_AUTOCOLORAMOUNT", Whose::CAMERAS, AsItIs, "autocoloramount"},
    {"ICAP_AUTOCOLORCONTENT", Whose::CAMERAS, AsWord, "autocolorcontent"},
    {"ICAP_AUTOCOLORTHRESHOLD", Whose::CAMERAS, AsItIs, "autocolorthreshold"},
    {"ICAP_AUTOMATICDESKEW", Whose::CAMERAS, Lower, "imagedeskew"},
    {"ICAP_BACKGROUNDADJUSTAGGRESSIVENESS", Whose::COLOR, AsItIs, "backgroundadjustaggressiveness"},
    {"ICAP_BACKGROUNDADJUSTAPPLYTO", Whose::COLOR, AsWord, "backgroundadjustapplyto"},
    {"ICAP_BACKGROUNDADJUSTMODE", Whose::COLOR, AsWord, "backgroundadjustmode"},
    {"CAP_BLANKPAGECONTENT", Whose::CAMERAS, Lower, "blankimagecontent"},
    {"CAP_BLANKPAGEMODE", Whose::CAMERAS, AsWord, "blankimagemode"},
    {"CAP_BLANKPAGECOMPSIZEBW", Whose::BITONAL, Lower, "blankimagesize", Form::BLANK_SIZES},
    {"ICAP_BRIGHTNESS", Whose::COLOR, AsItIs, "colorbrightness"},
    {"CAP_CAMERAENABLE", Whose::CAMERAS, Lower, "windowenabled"},
    {"ICAP_COLORBALANCEBLUE", Whose::COLOR, AsItIs, "colorbalanceblue"},
    {"ICAP_COLORBALANCEGREEN", Whose::COLOR, AsItIs, "colorbalancegreen"},
    {"ICAP_COLORBALANCEMODE", Whose::COLOR, AsWord, "colorbalancemode"},
    {"ICAP_COLORBALANCERED", Whose::COLOR, AsItIs, "colorbalancered"},
    {"ICAP_GAMMAENABLED", Whose::COLOR, Lower, "coloroutputromm"},
    {"ICAP_COLORSHARPEN", Whose::COLOR, AsItIs, "colorsharpen"},
    {"ICAP_COMPRESSION", Whose::CAMERAS, AsWord, "compressionmode"},
    {"ICAP_CONTRAST", Whose::CAMERAS, AsContrast, "contrast"},
    {"ICAP_CROPPINGMODE", Whose::CAMERAS, AsWord, "imagecroppingmode"},
    {"ICAP_DOCUMENTTYPE", Whose::CAMERAS, AsWord, "documenttype"},
    {"ICAP_ECDO", Whose::CAMERAS, AsItIs, "ecdoenum"},
    {"ICAP_FRAMES", Whose::CAMERAS, AsItIs, "", Form::FRAMES},
    {"ICAP_HALFTONES", Whose::BITONAL, AsWord, "binarizationmode"},
    {"ICAP_HOLEFILLENABLED", Whose::CAMERAS, Lower, "holefillenabled"},
    {"ICAP_IMAGEEDGEBOTTOM", Whose::CAMERAS, AsItIs, "edgefillbottom"},
    {"ICAP_IMAGEEDGEFILL", Whose::CAMERAS, AsWord, "edgefill"},
    {"ICAP_IMAGEEDGEFILLALLSIZE", Whose::CAMERAS, Lower, "edgefillallsides"},
    {"ICAP_IMAGEEDGELEFT", Whose::CAMERAS, AsItIs, "edgefillleft"},
    {"ICAP_IMAGEEDGERIGHT", Whose::CAMERAS, AsItIs, "edgefillright"},
    {"ICAP_IMAGEEDGETOP", Whose::CAMERAS, AsItIs, "edgefilltop"},
    {"ICAP_IMAGEFILTER", Whose::BITONAL, AsWord, "filterimage"},
    {"ICAP_GRAYSCALE", Whose::COLOR, AsFormat, "imageformat", Form::FORMATS},
    {"CAP_IMAGEMERGE", Whose::MACHINE, AsWord, "imagemerge"},
    {"ICAP_SKEWANGLE", Whose::CAMERAS, AsItIs, "imageskewangle"},
    {"ICAP_JPEGQUALITY", Whose::COLOR, AsWord, "compressionjpegquality"},
    {nullptr, Whose::MACHINE, Yes, "lowpowermodeunique", Form::ALWAYS},
    {"CAP_ENERGYSTAR", Whose::MACHINE, AsItIs, "lowpowermodetimeout"},
    {"ICAP_MEDIATYPE", Whose::CAMERAS, AsWord, "mediatype"},
    {"CAP_PAGESIZELIMIT", Whose::MACHINE, IsNotZero, "multifeedlengthenabled"},
    {"CAP_MULTIFEEDRESPONSE", Whose::MACHINE, AsWord, "multifeedresponse"},
    {"CAP_MULTIFEEDSOUND", Whose::MACHINE, AsItIs, "multifeedsound", Form::TEXT},
    {"CAP_MULTIFEEDSOUND", Whose::MACHINE, Yes, "multifeedsoundenabled", Form::TEXT},
    {"ICAP_NOISEFILTER", Whose::BITONAL, AsWord, "filternoise"},
    {"ICAP_ORIENTATION", Whose::CAMERAS, IsLandscape, "imageframelandscape"},
    {"ICAP_ROTATION", Whose::CAMERAS, AsRotation, "imagerotateorthogonal"},
    {"CAP_PAGESIZELIMIT", Whose::MACHINE, AsItIs, "multifeedlength", Form::ALWAYS},
    {"CAP_PAPERSOURCE", Whose::MACHINE, AsWord, "papersource"},
    {"ICAP_PIXELFLAVOR", Whose::CAMERAS, IsVanilla, "invertcolor"},
    {"ICAP_PIXELFLAVORCODES", Whose::CAMERAS, AsWord, "invertcolorgroup4"},
    {"CAP_PRINTERDATEDELIMITER", Whose::MACHINE, AsWord, "printerdatedelimiter"},
    {"CAP_PRINTERDATEFORMAT", Whose::MACHINE, AsWord, "printerdateformat"},
    {"CAP_PRINTERENABLED", Whose::MACHINE, Lower, "printerenabled"},
    {"CAP_PRINTERFONT", Whose::MACHINE, AsWord, "printerfont"},
    {"CAP_PRINTERINDEXFORMAT", Whose::MACHINE, AsWord, "iapadding"},
    {"CAP_PRINTERINDEXDIGITS", Whose::MACHINE, AsItIs, "printerindexdigits"},
    {"CAP_PRINTERPOSITION", Whose::MACHINE, AsItIs, "printerposition"},
    {"CAP_PRINTERWRITESEQUENCE", Whose::MACHINE, AsWord, "printerwritesequence"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE1", Whose::MACHINE, AsItIs, "printerwritesequencemessage1"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE2", Whose::MACHINE, AsItIs, "printerwritesequencemessage2"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE3", Whose::MACHINE, AsItIs, "printerwritesequencemessage3"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE4", Whose::MACHINE, AsItIs, "printerwritesequencemessage4"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE5", Whose::MACHINE, AsItIs, "printerwritesequencemessage5"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE6", Whose::MACHINE, AsItIs, "printerwritesequencemessage6"},
    {"CAP_PRINTERWRITESEQUENCESTRING", Whose::MACHINE, AsSequence, "printerwritesequencestring"},
    {"CAP_SIDESDIFFERENT", Whose::MACHINE, Lower, "sidesdifferent"},
    {"ICAP_STREAKREMOVALAGGRESSIVENESS", Whose::CAMERAS, AsItIs, "streakremovalaggressiveness"},
    {"ICAP_STREAKREMOVALENABLED", Whose::CAMERAS, Lower, "streakremoval"},
    {"ICAP_SUPPORTEDSIZES", Whose::MACHINE, AsWord, "imagepreset"},
    {"ICAP_THRESHOLD", Whose::BITONAL, AsItIs, "binarizationthreshold"},
    {"CAP_TOGGLEPATCH", Whose::MACHINE, AsWord, "patchtogglemode"},
    {"CAP_TRANSPORTAUTOSTART", Whose::MACHINE, Lower, "adfautostart"},
    {"CAP_TRANSPORTTIMEOUT", Whose::MACHINE, AsItIs, "adftimeout"},
    {"CAP_TRANSPORTTIMEOUTRESPONSE", Whose::MACHINE, AsWord, "adftimeoutresponse"},
    {"CAP_ULTRASONICSENSITIVITY", Whose::MACHINE, AsWord, "multifeeduddssensitivity"},
    {"CAP_ULTRASONICSENSORCENTER", Whose::MACHINE, AsWord, "multifeeduddssensorcenter"},
    {"CAP_ULTRASONICSENSORLEFT", Whose::MACHINE, AsWord, "multifeeduddssensorleft"},
    {"CAP_ULTRASONICSENSORRIGHT", Whose::MACHINE, AsWord, "multifeeduddssensorright"},
    {"CAP_CAMERAORDER", Whose::MACHINE, AsItIs, "windowtag", Form::CAMERA_ORDER},
    {"ICAP_XRESOLUTION", Whose::CAMERAS, AsResolution, "imageresolutionx"},
};

// ---- A file

// The values for the bitonal front and rear cameras, followed by the color front and rear cameras.
using Cameras = std::array<std::string, 4>;
static constexpr const char* s_cameras[] = {"fb00", "rb00", "fc00", "rc00"};

class IniConverter {
public:
    explicit IniConverter(std::string_view a_file) : m_file(a_file, a_file.size()) {}

    std::string Run()
    {
        m_text.StartNonTask("profile", 0);
        AddHeader();
        m_text.StartCommand("database", 1);
        for (const Setting& setting : s_settings) {
            Add(setting);
        }
        m_text.FinalizeCommand("database");
        m_text.FinalizeNonTask("profile");
        const std::string_view text(m_text.GetTaskBuffer());
        return m_text.IsError(false) || !m_isAny
                   ? ""
                   : std::string(text.substr(0, text.find_last_of('>') + 1));
    }

private:
    // Returns the value of a line, regardless of its key.
    std::string Line(const char* a_section, int a_number) const
    {
        return std::string(m_file.Get(a_section, "@" + std::to_string(a_number)).value_or(""));
    }
    std::string FromHeader(const char* a_key) const
    {
        return std::string(m_file.Get("Header", a_key).value_or(""));
    }
    bool Has(const char* a_section) const { return m_file.Get(a_section, "@0").has_value(); }

    // Reads the values of a setting for all cameras. If the section has fewer lines than cameras,
    // one line applies to several cameras.
    Cameras Read(const char* a_section, Whose a_whose) const
    {
        const std::string first = Line(a_section, 0);
        const std::string second = Line(a_section, 1);
        if (a_whose == Whose::CAMERAS) {
            const std::string third = Line(a_section, 2);
            return third.empty() ? Cameras{first, first, second, second}
                                 : Cameras{first, second, third, Line(a_section, 3)};
        }
        const std::string& rear = second.empty() ? first : second;
        return a_whose == Whose::COLOR ? Cameras{"", "", first, rear} : Cameras{first, rear};
    }

    void AddHeader()
    {
        const std::string name = FromHeader("l_en_usa");
        m_isAny = m_file.Get("Header", "@0").has_value();
        const bool isNamed = !name.empty(); // files without a name were written for front ends
        const std::string now = OsTimeDigits(OsSystemTime()).text;
        const int group = std::atoi(FromHeader("group").c_str());
        const Cameras enabled = Read("CAP_CAMERAENABLE", Whose::COLOR);
        const bool isColor = Lower(enabled[2]) == "true" || Lower(enabled[3]) == "true";
        m_text.StartCommand("header", 1);
        m_text.AddArgumentSafe("id", (isNamed ? name : "profileall-" + now).c_str());
        m_text.AddArgument("driverversion", "01000000");
        m_text.AddArgumentCheck("family", isNamed ? FromHeader("family").c_str() : "???");
        m_text.AddArgument("group", !isNamed     ? "profileall"
                                    : group == 1 ? "profileiaprinter"
                                    : group == 2 ? "profilenoiaprinter"
                                                 : "profilenormalsave");
        const bool isReadonly = isNamed && std::atoi(FromHeader("readonly").c_str()) != 0;
        m_text.AddArgument("readonly", isReadonly ? "true" : "false");
        m_text.AddArgument("hidden", "false");
        m_text.AddArgumentCheck("profileid", (isNamed ? FromHeader("id") : now).c_str());
        m_text.AddArgumentSafe("graphicfilename", !isNamed  ? "default.png"
                                                  : isColor ? "colordocument.png"
                                                            : "bitonaldocument.png");
        m_text.FinalizeCommand("header");
    }

    void Start(const char* a_word)
    {
        m_text.StartCommand(("d i='" + std::string(a_word) + "'").c_str(), 2);
    }
    void AddMachine(const Setting& a_setting, const std::string& a_value)
    {
        Start(a_setting.word);
        a_setting.form == Form::TEXT ? m_text.AddArgumentSafe("m", a_value.c_str())
                                     : m_text.AddArgumentCheck("m", a_value.c_str());
        m_text.FinalizeCommand("d");
    }
    void AddCameras(const char* a_word, const Cameras& a_values, Whose a_whose = Whose::CAMERAS)
    {
        Start(a_word);
        for (size_t camera = 0; camera < a_values.size(); ++camera) {
            if (a_whose == Whose::CAMERAS || (a_whose == Whose::COLOR) == (camera >= 2)) {
                m_text.AddArgumentCheck(s_cameras[camera], a_values[camera].c_str());
            }
        }
        m_text.FinalizeCommand("d");
    }

    void Add(const Setting& a_setting)
    {
        const bool isThere = a_setting.section != nullptr && Has(a_setting.section);
        m_isAny = m_isAny || isThere;
        if (!isThere && a_setting.form != Form::ALWAYS) {
            return;
        }
        if (a_setting.form == Form::FRAMES) {
            return AddFrames();
        }
        if (a_setting.form == Form::CAMERA_ORDER) {
            return AddCameraOrder();
        }
        if (a_setting.whose == Whose::MACHINE) {
            return AddMachine(a_setting,
                              a_setting.convert(isThere ? Line(a_setting.section, 0) : ""));
        }
        Cameras values = Read(a_setting.section, a_setting.whose);
        if (a_setting.form == Form::BLANK_SIZES) {
            TakeColorSizes(&values);
        }
        for (std::string& value : values) {
            value = a_setting.convert(value);
        }
        if (a_setting.form == Form::FORMATS) {
            values[0] = values[1] = "bw";
        }
        AddCameras(a_setting.word, values,
                   a_setting.form == Form::VALUE ? a_setting.whose : Whose::CAMERAS);
    }

    // The color cameras get the size for gray images, or the size for RGB images if the size for
    // gray images is 0.
    void TakeColorSizes(Cameras* a_sizes) const
    {
        const Cameras gray = Read("CAP_BLANKPAGECOMPSIZEGRAY", Whose::COLOR);
        for (const int camera : {2, 3}) {
            std::string& size = (*a_sizes)[camera];
            size =
                gray[camera] == "0" ? Line("CAP_BLANKPAGECOMPSIZERGB", camera - 2) : gray[camera];
            size = size.empty() ? (*a_sizes)[2] : size;
        }
    }

    // A frame is a single value in INI files: its offsets, width and height, separated by spaces.
    void AddFrames()
    {
        const Cameras frames = Read("ICAP_FRAMES", Whose::CAMERAS);
        static constexpr std::pair<const char*, int> s_parts[] = {
            {"imageheight", 3}, {"imagewidth", 2}, {"imageoffsetx", 0}, {"imageoffsety", 1}};
        for (const auto& [word, place] : s_parts) {
            Cameras values;
            for (size_t camera = 0; camera < frames.size(); ++camera) {
                std::string_view rest = frames[camera];
                for (int i = 0; i <= place; ++i) {
                    values[camera] = OsStrTake(&rest, ' ');
                }
            }
            AddCameras(word, values);
        }
    }

    void AddCameraOrder()
    {
        const bool isColorFirst = !Line("CAP_CAMERAORDER", 0).starts_with("TWCM_BW_BOTH");
        Start("windowtag");
        m_text.StartCommand("enum", 3);
        for (const char* const side : {"front", "rear"}) {
            for (const bool isColor : {isColorFirst, !isColorFirst}) {
                m_text.AddArgument(
                    "v", (std::string(side) + (isColor ? "color_00" : "bitonal_00")).c_str());
            }
        }
        m_text.FinalizeCommand("enum");
        m_text.FinalizeCommand("d");
    }

    OsIniText m_file;
    bool m_isAny = false; // the file contains a known section, so it is a profile
    COsXmlTask m_text{nullptr, 0x20000};
};

std::string DbConvertProfileIni(std::string_view a_file) { return IniConverter(a_file).Run(); }
