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

// Each pixel format of a stream adds its cameras; the first one takes the place of the usual ones.
class StreamCameras {
public:
    explicit StreamCameras(CDatabase& a_database) : m_database(a_database) {}

    void BeginSource() { m_hasBitonal = m_hasColor = false; }

    // From then on settings are those of its camera.
    void Add(const CSwordSource& a_source, int a_imageFormat)
    {
        const bool isColor = a_imageFormat != DB_ID_IMAGEFORMAT_ENUM_BW;
        const bool isFront = a_source.inputDocument != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
        const bool isRear = a_source.inputDocument != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT;
        const EDBBIN camera = isFront   ? isColor ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT
                              : isColor ? DB_BIN_COLOR_REAR
                                        : DB_BIN_BITONAL_REAR;
        // Where one source wants both kinds of images, the scanner chooses page by page.
        const bool isChoice = isColor ? m_hasBitonal && !m_hasColor : m_hasColor && !m_hasBitonal;
        (isColor ? m_hasColor : m_hasBitonal) = true;
        m_sides |= isFront && isRear ? 1 : isFront ? 2 : 4;
        OS_LOG_DEBUG("td> DB_ID_INPUTDOCUMENT_ENUM_%s / DB_ID_WINDOWBIN_ENUM_BASE_%s_%s",
                     isFront && isRear ? "TWOSIDED"
                     : isFront         ? "ONESIDEDFRONT"
                                       : "ONESIDEDREAR",
                     isColor ? "COLOR" : "BITONAL", isFront ? "FRONT" : "REAR");

        if (!m_cameras.empty() && !(isChoice && isFront && isRear)) {
            Set(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE);
        }
        if (isChoice) {
            Set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_LOW, camera);
        } else {
            m_cameras.insert(DbWindowBin(0, camera));
            if (isFront && isRear) {
                m_cameras.insert(DbWindowBin(0, DbOtherSide(camera)));
            }
            TurnOn();
        }
        Set(DB_ID_WINDOWBIN, DbWindowBin(0, camera));
        Set(DB_ID_IMAGEFORMAT, a_imageFormat, camera);
    }

    // Images of the same sides share what the task didn't set for each. That would also turn on the
    // cameras of a side that isn't wanted.
    void Finish()
    {
        if ((m_sides & (m_sides - 1)) != 0) {
            return;
        }
        m_database.CopyImagesDifferent(false);
        m_database.CopySidesDifferent();
        if (m_sides > 1) {
            TurnOn();
        }
    }

private:
    // What this scanner can't do is left as it is.
    static void Set(EDBID a_id, int a_value, int a_bin = g_dbCurrent)
    {
        std::ignore = DbAt(a_id, a_bin, DB_ID_WINDOW_ENUM_BASE).Set(a_value);
    }

    // The sheet's sides first: cameras follow them, and those of the other side couldn't go.
    void TurnOn()
    {
        const auto isRear = [](int a_window) { return DbIsRearBin(DbBinOf(a_window)); };
        const bool hasRear = std::ranges::any_of(m_cameras, isRear);
        const bool hasFront = !std::ranges::all_of(m_cameras, isRear);
        Set(DB_ID_INPUTDOCUMENT, hasFront && hasRear ? int{DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED}
                                 : hasRear           ? int{DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR}
                                                     : int{DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT});
        std::ignore = m_database.SetCameras(m_cameras); // there is one: the check has seen it
    }

    CDatabase& m_database;
    std::set<int> m_cameras; // by their numbers in tasks
    unsigned m_sides = 0;    // 1 both, 2 front, 4 rear
    bool m_hasBitonal = false;
    bool m_hasColor = false;
};

} // namespace

// ---- Attributes

static bool SetValue(const DbSetting& a_setting, const CSwordValue& a_value)
{
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        return CDrvSetter::Refusal(a_setting) == nullptr &&
               a_setting.Set(a_value.word) == DB_STS_SUCCESS;
    }
    return a_setting.Set(a_value.number) == DB_STS_SUCCESS;
}

// The first value that the scanner takes counts.
static void Apply(CDatabase& a_database, CSwordAttribute& a_attribute, bool a_isTwoSided)
{
    const DbSetting setting = DbAt(a_attribute.id);
    const EDBID switchId =
        a_attribute.lookup == nullptr ? DB_ID_UNDEFINED : a_attribute.lookup->needsEnabled;
    if (!setting) {
        return;
    }
    const DbSetting enabled = switchId == DB_ID_UNDEFINED ? DbSetting() : DbAt(switchId);
    const int before = enabled.Number();
    if (enabled) {
        std::ignore =
            enabled.Set(DB_ID_MULTIFEEDLENGTHENABLED_ENUM_TRUE); // else it's refused below
    }
    for (CSwordValue& value : a_attribute.children) {
        if (value.status == SWORDSTATUS_VALIDATED && SetValue(setting, value)) {
            value.status = a_attribute.status = SWORDSTATUS_SUCCESS;
            if (setting->GetBin() != DB_BIN_MACHINE && a_isTwoSided) {
                CDrvSetter::CopyToOthers(a_database, setting,
                                         DbAt(a_attribute.id, DbOtherSide(setting->GetBin())));
            }
            return;
        }
    }
    if (enabled) {
        std::ignore = enabled.Set(before); // it was there a moment ago
    }
}

// Of several attributes for one capability the first counts. Those that say what images are like
// are decided by source and pixel format.
static void ApplyAttributes(CDatabase& a_database, CSwordPixelFormat& a_format, bool a_isTwoSided)
{
    std::array<CSwordAttribute*, std::size(s_adbidcapabilityordering) + 1> byPlace = {};
    CSwordAttribute autoColor;
    autoColor.id = DB_ID_AUTOCOLORCONTENT;
    autoColor.status = SWORDSTATUS_VALIDATED;
    if (a_format.isAny) {
        CSwordValue& low = autoColor.children.emplace_back();
        low.status = SWORDSTATUS_VALIDATED;
        low.number = DB_ID_AUTOCOLORCONTENT_ENUM_LOW;
    }
    byPlace[g_swordPlaces[DB_ID_AUTOCOLORCONTENT]] = &autoColor;
    for (CSwordAttribute& attribute : a_format.children) {
        CSwordAttribute*& first = byPlace[g_swordPlaces[attribute.id]];
        first = first == nullptr ? &attribute : first;
    }
    for (const EDBID id :
         {DB_ID_UNDEFINED, DB_ID_PAPERSOURCE, DB_ID_INPUTDOCUMENT, DB_ID_IMAGEFORMAT}) {
        byPlace[g_swordPlaces[id]] = nullptr;
    }
    for (CSwordAttribute* const attribute : byPlace) {
        if (attribute != nullptr && attribute->status == SWORDSTATUS_VALIDATED) {
            Apply(a_database, *attribute, a_isTwoSided);
        }
    }
}

// ---- Streams

static ESWORDSTATUS RunConfigureStream(CDatabase& a_database, CSwordAction& a_action,
                                       CSwordStream& a_stream)
{
    StreamCameras cameras(a_database);
    bool isFirst = true;
    for (CSwordSource& source : a_stream.children) {
        if (source.status != SWORDSTATUS_VALIDATED) {
            continue;
        }
        cameras.BeginSource();
        for (CSwordPixelFormat& format : source.children) {
            if (format.status != SWORDSTATUS_VALIDATED) {
                continue;
            }
            OS_LOG_DEBUG("td> edbidpapersource:%d edbidinputdocument:%d edbidimageformat:%d",
                         source.paperSource, source.inputDocument, format.imageFormat);
            const DbSetting paperSource = DbAt(DB_ID_PAPERSOURCE);
            if (isFirst && paperSource && paperSource.Set(source.paperSource) != DB_STS_SUCCESS) {
                a_action.SetError("invalidValue", source.key + ".source");
                return SWORDSTATUS_FAIL;
            }
            isFirst = false;
            cameras.Add(source, format.imageFormat);
            ApplyAttributes(a_database, format,
                            source.inputDocument != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT &&
                                source.inputDocument != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
            if (source.children.front().isAny) {
                a_database.CopyImagesDifferent(true);
            }
            format.status = SWORDSTATUS_SUCCESS;
        }
        source.status = SWORDSTATUS_SUCCESS;
    }
    cameras.Finish();
    // The scanner chooses between the images of a side: asked for both it would deliver both.
    for (const EDBBIN color : {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
        if (DbIsAutoColor(color) && a_database.GetCameraEnable(color) &&
            a_database.GetCameraEnable(DbSameSide(color))) {
            std::ignore = DbAt(DB_ID_CAMERAENABLE, color, DB_ID_WINDOW_ENUM_BASE)
                              .Set(DB_ID_CAMERAENABLE_ENUM_FALSE); // the other one is on
        }
    }
    OS_LOG_DEBUG("td>>> task profile: %s",
                 a_database.Profiles().ReportDataFile("profileall").c_str());
    return SWORDSTATUS_SUCCESS;
}

static void ResetAll(CDatabase& a_database)
{
    OS_LOG_DEBUG("td> resetall");
    a_database.NotifyResetAll();
    const CDbDoing exchange(DB_STATE_DEVICEEXCHANGE);
    if (a_database.Profiles().Reset(true) != DB_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to resetall");
    }
}

// The first stream that can be had; those behind it are for scanners that can't.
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

std::vector<SwordEncryption> SwordEncryptions()
{
    std::vector<SwordEncryption> profiles;
    for (unsigned tag = DB_CFGTAG_ENCRYPTION_PROFILE_00; tag <= DB_CFGTAG_ENCRYPTION_PROFILE_03;
         ++tag) {
        const std::string text = COsCfg::GetText(DB_CFGSECTION_ENCRYPTIONPROFILES, tag);
        const std::string name = OsXmlElement(text, "name");
        if (name.empty()) {
            break;
        }
        profiles.push_back({name, OsXmlElement(text, "profile"), text});
    }
    return profiles;
}

static ESWORDSTATUS RunEncryptionProfiles(CSwordAction& a_action, std::string* a_encryptionProfile)
{
    ESWORDSTATUS result = SWORDSTATUS_SUCCESS;
    const std::vector<SwordEncryption> configured = SwordEncryptions();
    for (CSwordEncryptionProfile& wanted : a_action.encryptionProfiles) {
        const auto found = std::ranges::find_if(configured, [&](const SwordEncryption& a_profile) {
            return OsStrLower(a_profile.name) == OsStrLower(wanted.name);
        });
        if (found != configured.end()) {
            *a_encryptionProfile = found->text;
            return wanted.status = SWORDSTATUS_SUCCESS;
        }
        if (wanted.exception == SwordException::FAIL) {
            return wanted.status = SwordRefuse(a_action, wanted, "name");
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

ESWORDSTATUS SwordRun(CDatabase& a_database, CSwordAction& a_action,
                      std::string* a_encryptionProfile)
{
    if (a_action.status != SWORDSTATUS_VALIDATED) {
        return SWORDSTATUS_IGNORE;
    }
    OS_LOG_DEBUG("td> action: %s", a_action.word.c_str());
    a_action.status = a_action.word == "configure" ? RunConfigure(a_database, a_action)
                      : a_action.word == "encryptionProfiles"
                          ? RunEncryptionProfiles(a_action, a_encryptionProfile)
                          : SWORDSTATUS_SUCCESS; // a report: the reply has it
    return a_action.status;
}
