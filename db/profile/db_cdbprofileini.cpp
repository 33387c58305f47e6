// Converts the profiles of earlier drivers from INI files to XML.

#include "db/profile/db_cdbprofileini.h"

#include <array>
#include <cstdlib>

#include "os/base/os_costime.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/ini/os_initext.h"

// XML profiles begin with a tag, which may follow a byte-order mark. All other files count as INI
// files.
bool DbIsIniProfile(std::string_view a_content)
{
    return a_content.substr(0, 4).find('<') == a_content.npos;
}

// ---- Words

using KeywordMapping = std::pair<std::string_view, std::string_view>;

// INI files contain TWAIN's names for values. This table translates them into keywords. It only
// contains exceptions: usually, the keyword is the last part of TWAIN's name in lower case.
static constexpr KeywordMapping s_keywords[] = {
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

static std::string ConvertToLowerCase(const std::string& a_text) { return OsToLower(a_text); }
static std::string KeepUnchanged(const std::string& a_text) { return a_text; }
static std::string ConvertToKeyword(const std::string& a_twainName)
{
    for (const auto& [old, word] : s_keywords) {
        if (old == a_twainName) {
            return std::string(word);
        }
    }
    const size_t end = a_twainName.find_last_of("_#");
    return end == a_twainName.npos ? "???" : OsToLower(a_twainName.substr(end + 1));
}

static std::string FormatBool(bool a_value) { return a_value ? "true" : "false"; }
static std::string ReturnTrue(const std::string&) { return "true"; }
static std::string ConvertNumberToBool(const std::string& a_text)
{
    return FormatBool(a_text != "0");
}
static std::string ConvertAlarmToBool(const std::string& a_text)
{
    return FormatBool(a_text == "patchcode");
}
static std::string ConvertPixelFlavorToBool(const std::string& a_text)
{
    return FormatBool(a_text == "TWPF_VANILLA");
}
static std::string ConvertOrientationToBool(const std::string& a_text)
{
    return FormatBool(a_text == "TWOR_LANDSCAPE");
}
static std::string ConvertContrast(const std::string& a_text)
{
    return std::to_string(std::atoi(a_text.c_str()) / 20);
}
static std::string ConvertRotation(const std::string& a_text)
{
    const int degrees = std::atoi(a_text.c_str());
    const bool isKnown = degrees == 90 || degrees == 180 || degrees == 270;
    return std::to_string(isKnown ? degrees : 0) + "_degrees";
}
static std::string ConvertResolution(const std::string& a_text)
{
    return a_text.starts_with('#') ? a_text.substr(1) + "_dpi" : "???";
}
static std::string ConvertGrayscaleToFormat(const std::string& a_text)
{
    return OsToLower(a_text) == "true" ? "gray_8" : "rgb_24";
}
// Converts the codes for the imprinter's text to those in XML profiles. Each code is a character
// that stands for a part of the text.
static std::string ConvertImprinterCodes(const std::string& a_text)
{
    std::string codes = a_text;
    for (char& code : codes) {
        code = code == 'B' ? ' ' : code == 'C' ? 'S' : code == 'F' ? 'Y' : code == 'S' ? '1' : code;
    }
    return codes;
}

// ---- Settings

enum class SettingScope { MACHINE, CAMERAS, COLOR, BITONAL };

// How a setting of an INI profile is written to the XML profile. VALUE is the normal form. TEXT is
// for strings that may contain any character. ALWAYS is for settings that are written even if the
// INI profile doesn't contain them. Each of the other forms is for a single setting.
enum class SettingForm { VALUE, TEXT, ALWAYS, FORMATS, BLANK_SIZES, FRAMES, CAMERA_ORDER };

struct SettingConversion {
    // The section in the INI file. Null if INI files don't contain the setting: it then gets a
    // fixed value.
    const char* section;
    SettingScope scope;
    std::string (*convert)(const std::string& a_text);
    const char* word; // the setting's keyword in XML
    SettingForm form = SettingForm::VALUE;
};
static constexpr SettingConversion s_settings[] = {
    {"ICAP_ADDBORDER", SettingScope::CAMERAS, ConvertToLowerCase, "addborder"},
    {"CAP_TRANSPORTTIMEOUT", SettingScope::MACHINE, ConvertNumberToBool, "adftimeoutenabled"},
    {nullptr, SettingScope::MACHINE, ReturnTrue, "adfunique", SettingForm::ALWAYS},
    {"CAP_ALARMS", SettingScope::MACHINE, ConvertAlarmToBool, "patchalarm"},
    {"ICAP_AUTOCOLORAMOUNT", SettingScope::CAMERAS, KeepUnchanged, "autocoloramount"},
    {"ICAP_AUTOCOLORCONTENT", SettingScope::CAMERAS, ConvertToKeyword, "autocolorcontent"},
    {"ICAP_AUTOCOLORTHRESHOLD", SettingScope::CAMERAS, KeepUnchanged, "autocolorthreshold"},
    {"ICAP_AUTOMATICDESKEW", SettingScope::CAMERAS, ConvertToLowerCase, "imagedeskew"},
    {"ICAP_BACKGROUNDADJUSTAGGRESSIVENESS", SettingScope::COLOR, KeepUnchanged,
     "backgroundadjustaggressiveness"},
    {"ICAP_BACKGROUNDADJUSTAPPLYTO", SettingScope::COLOR, ConvertToKeyword,
     "backgroundadjustapplyto"},
    {"ICAP_BACKGROUNDADJUSTMODE", SettingScope::COLOR, ConvertToKeyword, "backgroundadjustmode"},
    {"CAP_BLANKPAGECONTENT", SettingScope::CAMERAS, ConvertToLowerCase, "blankimagecontent"},
    {"CAP_BLANKPAGEMODE", SettingScope::CAMERAS, ConvertToKeyword, "blankimagemode"},
    {"CAP_BLANKPAGECOMPSIZEBW", SettingScope::BITONAL, ConvertToLowerCase, "blankimagesize",
     SettingForm::BLANK_SIZES},
    {"ICAP_BRIGHTNESS", SettingScope::COLOR, KeepUnchanged, "colorbrightness"},
    {"CAP_CAMERAENABLE", SettingScope::CAMERAS, ConvertToLowerCase, "windowenabled"},
    {"ICAP_COLORBALANCEBLUE", SettingScope::COLOR, KeepUnchanged, "colorbalanceblue"},
    {"ICAP_COLORBALANCEGREEN", SettingScope::COLOR, KeepUnchanged, "colorbalancegreen"},
    {"ICAP_COLORBALANCEMODE", SettingScope::COLOR, ConvertToKeyword, "colorbalancemode"},
    {"ICAP_COLORBALANCERED", SettingScope::COLOR, KeepUnchanged, "colorbalancered"},
    {"ICAP_GAMMAENABLED", SettingScope::COLOR, ConvertToLowerCase, "coloroutputromm"},
    {"ICAP_COLORSHARPEN", SettingScope::COLOR, KeepUnchanged, "colorsharpen"},
    {"ICAP_COMPRESSION", SettingScope::CAMERAS, ConvertToKeyword, "compressionmode"},
    {"ICAP_CONTRAST", SettingScope::CAMERAS, ConvertContrast, "contrast"},
    {"ICAP_CROPPINGMODE", SettingScope::CAMERAS, ConvertToKeyword, "imagecroppingmode"},
    {"ICAP_DOCUMENTTYPE", SettingScope::CAMERAS, ConvertToKeyword, "documenttype"},
    {"ICAP_ECDO", SettingScope::CAMERAS, KeepUnchanged, "ecdoenum"},
    {"ICAP_FRAMES", SettingScope::CAMERAS, KeepUnchanged, "", SettingForm::FRAMES},
    {"ICAP_HALFTONES", SettingScope::BITONAL, ConvertToKeyword, "binarizationmode"},
    {"ICAP_HOLEFILLENABLED", SettingScope::CAMERAS, ConvertToLowerCase, "holefillenabled"},
    {"ICAP_IMAGEEDGEBOTTOM", SettingScope::CAMERAS, KeepUnchanged, "edgefillbottom"},
    {"ICAP_IMAGEEDGEFILL", SettingScope::CAMERAS, ConvertToKeyword, "edgefill"},
    {"ICAP_IMAGEEDGEFILLALLSIZE", SettingScope::CAMERAS, ConvertToLowerCase, "edgefillallsides"},
    {"ICAP_IMAGEEDGELEFT", SettingScope::CAMERAS, KeepUnchanged, "edgefillleft"},
    {"ICAP_IMAGEEDGERIGHT", SettingScope::CAMERAS, KeepUnchanged, "edgefillright"},
    {"ICAP_IMAGEEDGETOP", SettingScope::CAMERAS, KeepUnchanged, "edgefilltop"},
    {"ICAP_IMAGEFILTER", SettingScope::BITONAL, ConvertToKeyword, "filterimage"},
    {"ICAP_GRAYSCALE", SettingScope::COLOR, ConvertGrayscaleToFormat, "imageformat",
     SettingForm::FORMATS},
    {"CAP_IMAGEMERGE", SettingScope::MACHINE, ConvertToKeyword, "imagemerge"},
    {"ICAP_SKEWANGLE", SettingScope::CAMERAS, KeepUnchanged, "imageskewangle"},
    {"ICAP_JPEGQUALITY", SettingScope::COLOR, ConvertToKeyword, "compressionjpegquality"},
    {nullptr, SettingScope::MACHINE, ReturnTrue, "lowpowermodeunique", SettingForm::ALWAYS},
    {"CAP_ENERGYSTAR", SettingScope::MACHINE, KeepUnchanged, "lowpowermodetimeout"},
    {"ICAP_MEDIATYPE", SettingScope::CAMERAS, ConvertToKeyword, "mediatype"},
    {"CAP_PAGESIZELIMIT", SettingScope::MACHINE, ConvertNumberToBool, "multifeedlengthenabled"},
    {"CAP_MULTIFEEDRESPONSE", SettingScope::MACHINE, ConvertToKeyword, "multifeedresponse"},
    {"CAP_MULTIFEEDSOUND", SettingScope::MACHINE, KeepUnchanged, "multifeedsound",
     SettingForm::TEXT},
    {"CAP_MULTIFEEDSOUND", SettingScope::MACHINE, ReturnTrue, "multifeedsoundenabled",
     SettingForm::TEXT},
    {"ICAP_NOISEFILTER", SettingScope::BITONAL, ConvertToKeyword, "filternoise"},
    {"ICAP_ORIENTATION", SettingScope::CAMERAS, ConvertOrientationToBool, "imageframelandscape"},
    {"ICAP_ROTATION", SettingScope::CAMERAS, ConvertRotation, "imagerotateorthogonal"},
    {"CAP_PAGESIZELIMIT", SettingScope::MACHINE, KeepUnchanged, "multifeedlength",
     SettingForm::ALWAYS},
    {"CAP_PAPERSOURCE", SettingScope::MACHINE, ConvertToKeyword, "papersource"},
    {"ICAP_PIXELFLAVOR", SettingScope::CAMERAS, ConvertPixelFlavorToBool, "invertcolor"},
    {"ICAP_PIXELFLAVORCODES", SettingScope::CAMERAS, ConvertToKeyword, "invertcolorgroup4"},
    {"CAP_PRINTERDATEDELIMITER", SettingScope::MACHINE, ConvertToKeyword, "printerdatedelimiter"},
    {"CAP_PRINTERDATEFORMAT", SettingScope::MACHINE, ConvertToKeyword, "printerdateformat"},
    {"CAP_PRINTERENABLED", SettingScope::MACHINE, ConvertToLowerCase, "printerenabled"},
    {"CAP_PRINTERFONT", SettingScope::MACHINE, ConvertToKeyword, "printerfont"},
    {"CAP_PRINTERINDEXFORMAT", SettingScope::MACHINE, ConvertToKeyword, "iapadding"},
    {"CAP_PRINTERINDEXDIGITS", SettingScope::MACHINE, KeepUnchanged, "printerindexdigits"},
    {"CAP_PRINTERPOSITION", SettingScope::MACHINE, KeepUnchanged, "printerposition"},
    {"CAP_PRINTERWRITESEQUENCE", SettingScope::MACHINE, ConvertToKeyword, "printerwritesequence"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE1", SettingScope::MACHINE, KeepUnchanged,
     "printerwritesequencemessage1"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE2", SettingScope::MACHINE, KeepUnchanged,
     "printerwritesequencemessage2"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE3", SettingScope::MACHINE, KeepUnchanged,
     "printerwritesequencemessage3"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE4", SettingScope::MACHINE, KeepUnchanged,
     "printerwritesequencemessage4"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE5", SettingScope::MACHINE, KeepUnchanged,
     "printerwritesequencemessage5"},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE6", SettingScope::MACHINE, KeepUnchanged,
     "printerwritesequencemessage6"},
    {"CAP_PRINTERWRITESEQUENCESTRING", SettingScope::MACHINE, ConvertImprinterCodes,
     "printerwritesequencestring"},
    {"CAP_SIDESDIFFERENT", SettingScope::MACHINE, ConvertToLowerCase, "sidesdifferent"},
    {"ICAP_STREAKREMOVALAGGRESSIVENESS", SettingScope::CAMERAS, KeepUnchanged,
     "streakremovalaggressiveness"},
    {"ICAP_STREAKREMOVALENABLED", SettingScope::CAMERAS, ConvertToLowerCase, "streakremoval"},
    {"ICAP_SUPPORTEDSIZES", SettingScope::MACHINE, ConvertToKeyword, "imagepreset"},
    {"ICAP_THRESHOLD", SettingScope::BITONAL, KeepUnchanged, "binarizationthreshold"},
    {"CAP_TOGGLEPATCH", SettingScope::MACHINE, ConvertToKeyword, "patchtogglemode"},
    {"CAP_TRANSPORTAUTOSTART", SettingScope::MACHINE, ConvertToLowerCase, "adfautostart"},
    {"CAP_TRANSPORTTIMEOUT", SettingScope::MACHINE, KeepUnchanged, "adftimeout"},
    {"CAP_TRANSPORTTIMEOUTRESPONSE", SettingScope::MACHINE, ConvertToKeyword, "adftimeoutresponse"},
    {"CAP_ULTRASONICSENSITIVITY", SettingScope::MACHINE, ConvertToKeyword,
     "multifeeduddssensitivity"},
    {"CAP_ULTRASONICSENSORCENTER", SettingScope::MACHINE, ConvertToKeyword,
     "multifeeduddssensorcenter"},
    {"CAP_ULTRASONICSENSORLEFT", SettingScope::MACHINE, ConvertToKeyword,
     "multifeeduddssensorleft"},
    {"CAP_ULTRASONICSENSORRIGHT", SettingScope::MACHINE, ConvertToKeyword,
     "multifeeduddssensorright"},
    {"CAP_CAMERAORDER", SettingScope::MACHINE, KeepUnchanged, "windowtag",
     SettingForm::CAMERA_ORDER},
    {"ICAP_XRESOLUTION", SettingScope::CAMERAS, ConvertResolution, "imageresolutionx"},
};

// ---- A file

// The values for the bitonal front and rear cameras, followed by the color front and rear cameras.
using CameraValues = std::array<std::string, 4>;
static constexpr const char* s_cameras[] = {"fb00", "rb00", "fc00", "rc00"};

class IniConverter {
public:
    explicit IniConverter(std::string_view a_iniText) : m_iniText(a_iniText, a_iniText.size()) {}

    std::string Run()
    {
        m_xml.StartNonTask("profile", 0);
        AddHeader();
        m_xml.StartCommand("database", 1);
        for (const SettingConversion& setting : s_settings) {
            Add(setting);
        }
        m_xml.FinalizeCommand("database");
        m_xml.FinalizeNonTask("profile");
        const std::string_view text(m_xml.GetTaskBuffer());
        return m_xml.IsError(false) || !m_hasKnownSection
                   ? ""
                   : std::string(text.substr(0, text.find_last_of('>') + 1));
    }

private:
    // Returns the value of a line, regardless of its key.
    std::string GetLineValue(const char* a_section, int a_lineNumber) const
    {
        return std::string(
            m_iniText.Get(a_section, "@" + std::to_string(a_lineNumber)).value_or(""));
    }
    std::string GetHeaderValue(const char* a_key) const
    {
        return std::string(m_iniText.Get("Header", a_key).value_or(""));
    }
    bool HasSection(const char* a_section) const
    {
        return m_iniText.Get(a_section, "@0").has_value();
    }

    // Reads the values of a setting for all cameras. If the section has fewer lines than cameras,
    // one line applies to several cameras.
    CameraValues Read(const char* a_section, SettingScope a_scope) const
    {
        const std::string first = GetLineValue(a_section, 0);
        const std::string second = GetLineValue(a_section, 1);
        if (a_scope == SettingScope::CAMERAS) {
            const std::string third = GetLineValue(a_section, 2);
            return third.empty() ? CameraValues{first, first, second, second}
                                 : CameraValues{first, second, third, GetLineValue(a_section, 3)};
        }
        const std::string& rear = second.empty() ? first : second;
        return a_scope == SettingScope::COLOR ? CameraValues{"", "", first, rear}
                                              : CameraValues{first, rear};
    }

    void AddHeader()
    {
        const std::string name = GetHeaderValue("l_en_usa");
        m_hasKnownSection = m_iniText.Get("Header", "@0").has_value();
        const bool isNamed = !name.empty(); // files without a name were written for front ends
        const std::string now = OsTimeDigits(OsSystemTime()).text;
        const int group = std::atoi(GetHeaderValue("group").c_str());
        const CameraValues enabled = Read("CAP_CAMERAENABLE", SettingScope::COLOR);
        const bool isColor =
            ConvertToLowerCase(enabled[2]) == "true" || ConvertToLowerCase(enabled[3]) == "true";
        m_xml.StartCommand("header", 1);
        m_xml.AddArgumentSafe("id", (isNamed ? name : "profileall-" + now).c_str());
        m_xml.AddArgument("driverversion", "01000000");
        m_xml.AddArgumentCheck("family", isNamed ? GetHeaderValue("family").c_str() : "???");
        m_xml.AddArgument("group", !isNamed     ? "profileall"
                                   : group == 1 ? "profileiaprinter"
                                   : group == 2 ? "profilenoiaprinter"
                                                : "profilenormalsave");
        const bool isReadonly = isNamed && std::atoi(GetHeaderValue("readonly").c_str()) != 0;
        m_xml.AddArgument("readonly", isReadonly ? "true" : "false");
        m_xml.AddArgument("hidden", "false");
        m_xml.AddArgumentCheck("profileid", (isNamed ? GetHeaderValue("id") : now).c_str());
        m_xml.AddArgumentSafe("graphicfilename", !isNamed  ? "default.png"
                                                 : isColor ? "colordocument.png"
                                                           : "bitonaldocument.png");
        m_xml.FinalizeCommand("header");
    }

    void Start(const char* a_keyword)
    {
        m_xml.StartCommand(("d i='" + std::string(a_keyword) + "'").c_str(), 2);
    }
    void AddMachineSetting(const SettingConversion& a_setting, const std::string& a_value)
    {
        Start(a_setting.word);
        a_setting.form == SettingForm::TEXT ? m_xml.AddArgumentSafe("m", a_value.c_str())
                                            : m_xml.AddArgumentCheck("m", a_value.c_str());
        m_xml.FinalizeCommand("d");
    }
    void AddCameraSetting(const char* a_keyword, const CameraValues& a_values,
                          SettingScope a_scope = SettingScope::CAMERAS)
    {
        Start(a_keyword);
        for (size_t camera = 0; camera < a_values.size(); ++camera) {
            if (a_scope == SettingScope::CAMERAS ||
                (a_scope == SettingScope::COLOR) == (camera >= 2)) {
                m_xml.AddArgumentCheck(s_cameras[camera], a_values[camera].c_str());
            }
        }
        m_xml.FinalizeCommand("d");
    }

    void Add(const SettingConversion& a_setting)
    {
        const bool isThere = a_setting.section != nullptr && HasSection(a_setting.section);
        m_hasKnownSection = m_hasKnownSection || isThere;
        if (!isThere && a_setting.form != SettingForm::ALWAYS) {
            return;
        }
        if (a_setting.form == SettingForm::FRAMES) {
            return AddFrames();
        }
        if (a_setting.form == SettingForm::CAMERA_ORDER) {
            return AddCameraOrder();
        }
        if (a_setting.scope == SettingScope::MACHINE) {
            return AddMachineSetting(
                a_setting, a_setting.convert(isThere ? GetLineValue(a_setting.section, 0) : ""));
        }
        CameraValues values = Read(a_setting.section, a_setting.scope);
        if (a_setting.form == SettingForm::BLANK_SIZES) {
            ReadBlankPageSizesOfColor(&values);
        }
        for (std::string& value : values) {
            value = a_setting.convert(value);
        }
        if (a_setting.form == SettingForm::FORMATS) {
            values[0] = values[1] = "bw";
        }
        AddCameraSetting(a_setting.word, values,
                         a_setting.form == SettingForm::VALUE ? a_setting.scope
                                                              : SettingScope::CAMERAS);
    }

    // INI files contain two sizes for blank images of color cameras: one for gray images and one
    // for RGB images. Uses the size for gray images, unless it is 0.
    void ReadBlankPageSizesOfColor(CameraValues* a_sizes) const
    {
        const CameraValues gray = Read("CAP_BLANKPAGECOMPSIZEGRAY", SettingScope::COLOR);
        for (const int camera : {2, 3}) {
            std::string& size = (*a_sizes)[camera];
            size = gray[camera] == "0" ? GetLineValue("CAP_BLANKPAGECOMPSIZERGB", camera - 2)
                                       : gray[camera];
            size = size.empty() ? (*a_sizes)[2] : size;
        }
    }

    // A frame is a single value in INI files: its offsets, width and height, separated by spaces.
    void AddFrames()
    {
        const CameraValues frames = Read("ICAP_FRAMES", SettingScope::CAMERAS);
        static constexpr std::pair<const char*, int> s_parts[] = {
            {"imageheight", 3}, {"imagewidth", 2}, {"imageoffsetx", 0}, {"imageoffsety", 1}};
        for (const auto& [word, place] : s_parts) {
            CameraValues values;
            for (size_t camera = 0; camera < frames.size(); ++camera) {
                std::string_view rest = frames[camera];
                for (int i = 0; i <= place; ++i) {
                    values[camera] = OsStrPopToken(&rest, ' ');
                }
            }
            AddCameraSetting(word, values);
        }
    }

    void AddCameraOrder()
    {
        const bool isColorFirst = !GetLineValue("CAP_CAMERAORDER", 0).starts_with("TWCM_BW_BOTH");
        Start("windowtag");
        m_xml.StartCommand("enum", 3);
        for (const char* const side : {"front", "rear"}) {
            for (const bool isColor : {isColorFirst, !isColorFirst}) {
                m_xml.AddArgument(
                    "v", (std::string(side) + (isColor ? "color_00" : "bitonal_00")).c_str());
            }
        }
        m_xml.FinalizeCommand("enum");
        m_xml.FinalizeCommand("d");
    }

    OsIniText m_iniText;
    bool m_hasKnownSection = false; // the file contains a known section, so it is a profile
    COsXmlTask m_xml{nullptr, 0x20000};
};

std::string DbConvertIniProfileToXml(std::string_view a_iniText)
{
    return IniConverter(a_iniText).Run();
}
