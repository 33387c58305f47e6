#include "drv/twaindirect/drv_swordrun.h"

#include <algorithm>
#include <array>
#include <set>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/values/db_values.h"
#include "drv/drv_cdrvsetter.h"
#include "drv/twaindirect/drv_swordcheck.h"
#include "drv/twaindirect/drv_swordorder.h"
#include "drv/twaindirect/drv_swordvalues.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

// ---- Cameras

namespace {

// Turns on the cameras for the pixel formats of a stream, instead of those that were on before.
//
// If the stream has a single source, both sides have the same settings. Otherwise, the settings of
// each source only apply to the sides that the source scans.
class StreamCameras {
public:
    StreamCameras(CDatabase& a_database, bool a_isOneSource)
        : m_database(a_database), m_isOneSource(a_isOneSource)
    {
        if (!m_isOneSource) {
            Set(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE);
        }
    }

    void BeginSource(const CSwordSource& a_source)
    {
        m_hasFront = a_source.inputDocument != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
        m_hasRear = a_source.inputDocument != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT;
        m_hasBitonal = m_hasColor = false;
    }
    bool AreSidesSame() const { return m_isOneSource && m_hasFront && m_hasRear; }

    // Adds a pixel format of the current source, and turns on the cameras for this format if
    // necessary. Returns the cameras whose settings have to be changed. If both sides get the same
    // settings, this is only the front camera.
    std::vector<EDBBIN> Add(int a_imageFormat)
    {
        const bool isColor = a_imageFormat != DB_ID_IMAGEFORMAT_ENUM_BW;
        OS_LOG_DEBUG("td> DB_ID_INPUTDOCUMENT_ENUM_%s / DB_ID_WINDOWBIN_ENUM_BASE_%s_%s",
                     m_hasFront && m_hasRear ? "TWOSIDED"
                     : m_hasFront            ? "ONESIDEDFRONT"
                                             : "ONESIDEDREAR",
                     isColor ? "COLOR" : "BITONAL", m_hasFront ? "FRONT" : "REAR");
        std::vector<EDBBIN> cameras;
        if (m_hasFront) {
            cameras.push_back(isColor ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT);
        }
        if (m_hasRear) {
            cameras.push_back(isColor ? DB_BIN_COLOR_REAR : DB_BIN_BITONAL_REAR);
        }
        // If a source requests both bitonal and color images, the scanner chooses one type for each
        // page.
        const bool isChoice = isColor ? m_hasBitonal : m_hasColor;
        (isColor ? m_hasColor : m_hasBitonal) = true;
        if (!isChoice) {
            for (const EDBBIN camera : cameras) {
                m_cameras.insert(DbGetWindowBin(0, camera));
            }
            TurnOnCameras();
        }
        if (AreSidesSame()) {
            cameras.pop_back();
        }
        for (const EDBBIN camera : cameras) {
            if (isChoice) {
                Set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_LOW, camera);
            }
        }
        return cameras;
    }

    // Makes a_camera the current camera, to which the next settings apply, and sets its image
    // format.
    static void Select(EDBBIN a_camera, int a_imageFormat)
    {
        Set(DB_ID_WINDOWBIN, DbGetWindowBin(0, a_camera));
        Set(DB_ID_IMAGEFORMAT, a_imageFormat, a_camera);
    }

    // Copies the settings of a camera to the other image type of the same side, because the scanner
    // may choose that type.
    void CopyToOtherImageType(EDBBIN a_camera)
    {
        if (m_isOneSource) {
            m_database.CopyImagesDifferent(true);
        } else if (!m_database.GetCameraEnable(DbGetCameraForOtherImageType(a_camera))) {
            m_database.CopyFromSrcBinToDstBin(a_camera, DbGetCameraForOtherImageType(a_camera));
        }
    }

    // Copies the settings of the task's cameras to the other cameras, if these must have the same
    // settings. Copying can turn on cameras that the task doesn't want. TurnOnCameras turns them
    // off again.
    void CopyToUnspecifiedCameras()
    {
        if (!m_isOneSource) {
            return;
        }
        m_database.CopyImagesDifferent(false);
        m_database.CopySidesDifferent();
        if (!AreSidesSame() && !m_cameras.empty()) {
            TurnOnCameras();
        }
    }

private:
    // If the scanner doesn't support the value, the setting isn't changed.
    static void Set(EDBID a_id, int a_value, int a_bin = g_dbCurrentCameraOrWindow)
    {
        DbGetSetting(a_id, a_bin, DB_ID_WINDOW_ENUM_BASE).SetIfSupported(a_value);
    }

    // Turns on the cameras in m_cameras, and turns off all others. The sides to scan are set first.
    // Otherwise, the cameras of a side that isn't wanted couldn't be turned off.
    void TurnOnCameras()
    {
        const auto isRear = [](int a_window) { return DbIsRearBin(DbGetBin(a_window)); };
        const bool hasRear = std::ranges::any_of(m_cameras, isRear);
        const bool hasFront = !std::ranges::all_of(m_cameras, isRear);
        Set(DB_ID_INPUTDOCUMENT, hasFront && hasRear ? int{DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED}
                                 : hasRear           ? int{DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR}
                                                     : int{DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT});
        // This can't fail, because SwordValidateAction has checked the cameras.
        std::ignore = m_database.SetEnabledCameras(m_cameras);
    }

    CDatabase& m_database;
    const bool m_isOneSource;
    std::set<int> m_cameras; // values of DB_ID_WINDOWBIN
    // The sides and image types of the current CSwordSource.
    bool m_hasFront = false;
    bool m_hasRear = false;
    bool m_hasBitonal = false;
    bool m_hasColor = false;
};

} // namespace

// ---- Attributes

static bool SetValue(const DbSetting& a_setting, const CSwordValue& a_value)
{
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        return CDrvSetter::GetRefusalStatus(a_setting) == nullptr &&
               a_setting.Set(a_value.word) == DB_STS_SUCCESS;
    }
    return a_setting.Set(a_value.number) == DB_STS_SUCCESS;
}

// The settings for the region of an image.
static constexpr EDBID s_frameIds[] = {DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_FRAMEXOFFSET,
                                       DB_ID_FRAMEYOFFSET};
// Returns true if a_attribute is a standard attribute that sets the region of an image. Such an
// attribute may also change the cropping mode, because the region would have no effect otherwise.
static bool IsRegionAttribute(const CSwordAttribute* a_attribute)
{
    return a_attribute != nullptr && a_attribute->lookup != nullptr &&
           std::ranges::count(s_frameIds, a_attribute->id) != 0;
}

// Sets the attribute's setting to the first value that the scanner accepts. If a_areSidesSame is
// true, the other side gets the same value.
//
// Uses a_camera instead of the current camera, which an earlier attribute may have changed.
static void ApplyAttribute(CDatabase& a_database, CSwordAttribute& a_attribute, EDBBIN a_camera,
                           bool a_areSidesSame)
{
    const DbSetting setting = DbGetSetting(a_attribute.id, a_camera, DB_ID_WINDOW_ENUM_BASE);
    const EDBID switchId =
        a_attribute.lookup == nullptr ? DB_ID_UNDEFINED : a_attribute.lookup->requiredSwitch;
    if (!setting ||
        (IsRegionAttribute(&a_attribute) && setting.GetAccess() == DB_ACCESS_READWRITEDISABLED)) {
        return;
    }
    const DbSetting enabled = switchId == DB_ID_UNDEFINED ? DbSetting() : DbGetSetting(switchId);
    const int before = enabled.GetNumber();
    if (enabled) {
        // The length above which a sheet counts as a multifeed can't be set while
        // DB_ID_MULTIFEEDLENGTHENABLED is off.
        enabled.SetIfSupported(DB_ID_MULTIFEEDLENGTHENABLED_ENUM_TRUE);
    }
    for (CSwordValue& value : a_attribute.children) {
        if (value.status == a_attribute.status && SetValue(setting, value)) {
            value.status = a_attribute.status = SWORDSTATUS_SUCCESS;
            if (setting->GetBin() != DB_BIN_MACHINE && a_areSidesSame) {
                CDrvSetter::CopyToLinkedCameras(
                    a_database, setting,
                    DbGetSetting(a_attribute.id, DbGetCameraOnOtherSide(setting->GetBin())));
            }
            return;
        }
    }
    if (enabled) {
        enabled.SetIfSupported(before);
    }
}

// Returns an attribute that a task implies without mentioning it.
static CSwordAttribute CreateImpliedAttribute(EDBID a_id, int a_value)
{
    CSwordAttribute attribute;
    attribute.id = a_id;
    attribute.status = SWORDSTATUS_VALIDATED;
    CSwordValue& value = attribute.children.emplace_back();
    value.status = SWORDSTATUS_VALIDATED;
    value.number = a_value;
    return attribute;
}

// Applies the attributes of a pixel format. If there are several attributes for a setting, only the
// first is used. Attributes can't change what the source and the pixel format determine, such as
// the paper source.
static void ApplyAttributes(CDatabase& a_database, CSwordPixelFormat& a_format, EDBBIN a_camera,
                            bool a_areSidesSame)
{
    std::array<CSwordAttribute*, std::size(s_adbidcapabilityordering) + 1> byPlace = {};
    CSwordAttribute autoColor =
        CreateImpliedAttribute(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_LOW);
    autoColor.children.resize(a_format.isAny ? 1 : 0);
    byPlace[g_swordSettingOrder[DB_ID_AUTOCOLORCONTENT]] = &autoColor;
    for (CSwordAttribute& attribute : a_format.children) {
        CSwordAttribute*& first = byPlace[g_swordSettingOrder[attribute.id]];
        first = first == nullptr ? &attribute : first;
    }
    for (const EDBID id :
         {DB_ID_UNDEFINED, DB_ID_PAPERSOURCE, DB_ID_INPUTDOCUMENT, DB_ID_IMAGEFORMAT}) {
        byPlace[g_swordSettingOrder[id]] = nullptr;
    }
    // If the task specifies a region but no cropping mode, crop the images to the region.
    CSwordAttribute fixed =
        CreateImpliedAttribute(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT);
    CSwordAttribute usual = CreateImpliedAttribute(
        DB_ID_CROPPINGMODE, DbGetSetting(DB_ID_CROPPINGMODE, a_camera).GetNumber());
    CSwordAttribute*& cropping = byPlace[g_swordSettingOrder[DB_ID_CROPPINGMODE]];
    if (cropping == nullptr && std::ranges::any_of(byPlace, IsRegionAttribute)) {
        cropping = &fixed;
    }
    const auto applyAll = [&] {
        for (CSwordAttribute* const attribute : byPlace) {
            if (attribute != nullptr && (attribute->status == SWORDSTATUS_VALIDATED ||
                                         attribute->status == SWORDSTATUS_SUCCESS)) {
                ApplyAttribute(a_database, *attribute, a_camera, a_areSidesSame);
            }
        }
    };
    applyAll();
    const auto isFramed = [](const CSwordAttribute* a_attribute) {
        return IsRegionAttribute(a_attribute) && a_attribute->status == SWORDSTATUS_SUCCESS;
    };
    if (cropping == &fixed && std::ranges::none_of(byPlace, isFramed)) {
        cropping = &usual; // the scanner has refused the region
        applyAll();        // other settings depend on the cropping mode
    }
}

// ---- Streams

// Sets DB_ID_PAGESIZELIMIT to the task's value again, because changes of other settings may have
// increased DB_ID_PAGESIZELIMIT.
static void ReapplyMaxDocumentLength(CDatabase& a_database, CSwordStream& a_stream)
{
    for (CSwordSource& source : a_stream.children) {
        for (CSwordPixelFormat& format : source.children) {
            const auto length =
                std::ranges::find(format.children, DB_ID_PAGESIZELIMIT, &CSwordAttribute::id);
            if (length != format.children.end() && length->status == SWORDSTATUS_SUCCESS) {
                ApplyAttribute(a_database, *length, DB_BIN_MACHINE, false);
            }
        }
    }
}

static ESWORDSTATUS RunConfigureStream(CDatabase& a_database, CSwordAction& a_action,
                                       CSwordStream& a_stream)
{
    const long sources =
        std::ranges::count(a_stream.children, SWORDSTATUS_VALIDATED, &CSwordSource::status);
    const int usualFormat = DbGetSetting(DB_ID_IMAGEFORMAT).GetNumber();
    StreamCameras cameras(a_database, sources < 2);
    const auto first =
        std::ranges::find(a_stream.children, SWORDSTATUS_VALIDATED, &CSwordSource::status);
    const DbSetting paperSource = DbGetSetting(DB_ID_PAPERSOURCE);
    if (paperSource && first != a_stream.children.end() &&
        paperSource.Set(first->paperSource) != DB_STS_SUCCESS) {
        a_action.SetError("invalidValue", first->key + ".source");
        return SWORDSTATUS_FAIL;
    }
    for (CSwordSource& source : a_stream.children) {
        if (source.status != SWORDSTATUS_VALIDATED) {
            continue;
        }
        cameras.BeginSource(source);
        if (std::ranges::count(source.children, SWORDSTATUS_VALIDATED,
                               &CSwordPixelFormat::status) == 0) {
            cameras.Add(usualFormat); // without a pixel format, use the current format
        }
        for (CSwordPixelFormat& format : source.children) {
            if (format.status != SWORDSTATUS_VALIDATED) {
                continue;
            }
            OS_LOG_DEBUG("td> edbidpapersource:%d edbidinputdocument:%d edbidimageformat:%d",
                         source.paperSource, source.inputDocument, format.imageFormat);
            for (const EDBBIN camera : cameras.Add(format.imageFormat)) {
                StreamCameras::Select(camera, format.imageFormat);
                ApplyAttributes(a_database, format, camera, cameras.AreSidesSame());
                if (source.children.front().isAny) {
                    cameras.CopyToOtherImageType(camera);
                }
            }
            format.status = SWORDSTATUS_SUCCESS;
        }
        source.status = SWORDSTATUS_SUCCESS;
    }
    cameras.CopyToUnspecifiedCameras();
    // If the scanner chooses the image type of a side, only one of the two cameras may be on. If
    // both were on, the scanner would return both images.
    for (const EDBBIN color : {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
        if (DbIsColorDetectionOn(color) && a_database.GetCameraEnable(color) &&
            a_database.GetCameraEnable(DbGetCameraForOtherImageType(color))) {
            DbGetSetting(DB_ID_CAMERAENABLE, color, DB_ID_WINDOW_ENUM_BASE)
                .SetIfSupported(DB_ID_CAMERAENABLE_ENUM_FALSE); // the bitonal camera remains on
        }
    }
    ReapplyMaxDocumentLength(a_database, a_stream);
    OS_LOG_DEBUG("td>>> task profile: %s",
                 a_database.GetProfiles().ReportDataFile("profileall").c_str());
    return SWORDSTATUS_SUCCESS;
}

static void ResetAll(CDatabase& a_database)
{
    OS_LOG_DEBUG("td> resetall");
    a_database.NotifyResetAll();
    const CDbStateScope exchange(DB_STATE_DEVICEEXCHANGE);
    if (a_database.GetProfiles().Reset(true) != DB_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to resetall");
    }
}

// Applies the first stream that the scanner supports. The streams after it are alternatives for
// other scanners.
static ESWORDSTATUS RunConfigure(CDatabase& a_database, CSwordAction& a_action)
{
    ResetAll(a_database);
    const auto stream =
        std::ranges::find(a_action.children, SWORDSTATUS_VALIDATED, &CSwordStream::status);
    if (stream == a_action.children.end()) {
        return SWORDSTATUS_SUCCESS;
    }
    if (stream->children.empty()) {
        return stream->status = SWORDSTATUS_SUCCESS;
    }
    const ESWORDSTATUS status = RunConfigureStream(a_database, a_action, *stream);
    return stream->status = status;
}

// ---- Encryption

std::vector<SwordConfiguredEncryption> SwordReadEncryptionProfiles()
{
    std::vector<SwordConfiguredEncryption> profiles;
    for (unsigned tag = DB_CFGTAG_ENCRYPTION_PROFILE_00; tag <= DB_CFGTAG_ENCRYPTION_PROFILE_03;
         ++tag) {
        const std::string text = COsCfg::GetText(DB_CFGSECTION_ENCRYPTIONPROFILES, tag);
        const std::string name = OsXmlReadElement(text, "name");
        if (name.empty()) {
            break;
        }
        profiles.push_back({name, OsXmlReadElement(text, "profile"), text});
    }
    return profiles;
}

static ESWORDSTATUS RunEncryptionProfiles(CSwordAction& a_action, std::string* a_encryptionProfile)
{
    ESWORDSTATUS result = SWORDSTATUS_SUCCESS;
    const std::vector<SwordConfiguredEncryption> configured = SwordReadEncryptionProfiles();
    for (CSwordEncryptionProfile& wanted : a_action.encryptionProfiles) {
        const auto found =
            std::ranges::find_if(configured, [&](const SwordConfiguredEncryption& a_profile) {
                return OsToLower(a_profile.name) == OsToLower(wanted.name);
            });
        if (found != configured.end()) {
            *a_encryptionProfile = found->text;
            return wanted.status = SWORDSTATUS_SUCCESS;
        }
        if (wanted.exception == SwordException::FAIL) {
            return wanted.status = SwordHandleUnsupportedValue(a_action, wanted, "name");
        }
        if (wanted.exception == SwordException::NEXTACTION) {
            return wanted.status = SWORDSTATUS_NEXTACTION;
        }
        if (wanted.exception == SwordException::NEXTENCRYPTIONPROFILE) {
            result = SWORDSTATUS_NEXTENCRYPTIONPROFILE;
        }
    }
    return result;
}

ESWORDSTATUS SwordExecuteAction(CDatabase& a_database, CSwordAction& a_action,
                                std::string* a_encryptionProfile)
{
    if (a_action.status != SWORDSTATUS_VALIDATED) {
        return SWORDSTATUS_IGNORE;
    }
    OS_LOG_DEBUG("td> action: %s", a_action.word.c_str());
    a_action.status = a_action.word == "configure" ? RunConfigure(a_database, a_action)
                      : a_action.word == "encryptionProfiles"
                          ? RunEncryptionProfiles(a_action, a_encryptionProfile)
                          : SWORDSTATUS_SUCCESS; // "encryptionReport" only affects the reply
    return a_action.status;
}
