// Commands that create, change and delete image windows and profiles, and <reset>.

#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/values/db_values.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdrvreports.h"
#include "drv/drv_cdrvsetter.h"

class DrvObjectCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitCreate(const DrvRequest& a_command)
    {
        const std::string id = a_command.GetElementText("id");
        return id == "window"    ? CreateWindow(a_command.GetElementText("cameratype"),
                                                a_command.GetElementText("imageformat"))
               : id == "profile" ? WriteReply(m_database.GetProfiles().Create(
                                       a_command["profileitem"]["text"].Text().c_str(),
                                       a_command["profileitem"]["graphicfilename"].Text().c_str()))
                                 : FailWithUnknownId(id);
    }

    EOSSTS ExitDestroy(const DrvRequest& a_command)
    {
        const std::string id = a_command.GetElementText("id");
        if (id != "window") {
            return id == "profile" ? WriteReply(m_database.GetProfiles().Delete(
                                         a_command.GetElementText("text").c_str()))
                                   : FailWithUnknownId(id);
        }
        std::vector<std::string> tags; // the window to delete, and the window to select afterwards
        for (OsXmlNode one = a_command.element.GetFirstChild(); one; one = one.Next()) {
            if (one.Name() == "windowtag") {
                tags.push_back(one.Text());
            }
        }
        tags.resize(2);
        return DestroyWindow(tags[0], tags[1]);
    }

    EOSSTS ExitRename(const DrvRequest& a_command)
    {
        const std::string id = a_command.GetElementText("id");
        return id == "profile" ? WriteReply(m_database.GetProfiles().Rename(
                                     a_command["profileitem"]["text"].Text().c_str(),
                                     a_command["profileitem"]["graphicfilename"].Text().c_str()))
                               : FailWithUnknownId(id);
    }
    EOSSTS ExitImport(const DrvRequest& a_command)
    {
        const std::string id = a_command.GetElementText("id");
        return id == "profilelist"
                   ? WriteReply(m_database.GetProfiles().Import(
                         a_command.GetElementText("filename").c_str(), false, nullptr))
                   : FailWithUnknownId(id);
    }

    EOSSTS ExitReset(const DrvRequest& a_command)
    {
        const CDbStateScope command(DB_STATE_COMMAND);
        m_database.NotifyResetAll();
        const std::string id = ReplaceObsoleteSettingName(a_command.GetElementText("id"));
        if (id.empty() || id == "profile") {
            return ResetAll(id.empty());
        }
        if (id == "imagecroppingregion" || id == "barcodesearchregion") {
            return ResetRegion(DrvGetImageOrBarcodeRegion(id));
        }
        if (id == "customoverride") {
            *m_database.GetOverride() = {};
            return WriteReply("success");
        }
        if (id == "profilelist") {
            return WriteReply(m_database.GetProfiles().RestoreInstalledProfiles(
                a_command.IsElementTrue("sharedsettings")));
        }
        return id == "outputimagecount" ? FailWithUnknownId(id) : ResetSetting(id);
    }

private:
    EOSSTS FailWithUnknownId(const std::string& a_id)
    {
        OS_LOG_SEVERE("unrecognized id...<%s>", a_id.c_str());
        return WriteReply("fail");
    }
    EOSSTS ReplyWithChangedSettings()
    {
        return WriteReportsReply("success", [](CDrvReports& a_reports) {
            return a_reports.AddSettingsMarkedAsChanged();
        });
    }

    // ---- Windows

    // The camera and the image format of a new window.
    struct CameraAndFormat {
        EDBBIN bin;
        int format;
    };

    // Returns the camera and the image format for a new window. An empty a_cameraType stands for
    // the current camera, and an invalid a_imageFormat for the current format. Returns an empty
    // value if the camera isn't available.
    std::optional<CameraAndFormat> FindCameraAndFormat(const std::string& a_cameraType,
                                                       const std::string& a_imageFormat)
    {
        const EDBBIN current = DbGetBin(m_database.GetWindowBin());
        const DbSetting formats = DbGetSetting(DB_ID_IMAGEFORMAT);
        if (a_cameraType.empty()) {
            return CameraAndFormat{current, formats.GetNumber()};
        }
        const bool isRear = a_cameraType == "rear";
        if (!isRear && a_cameraType != "front" && a_cameraType != "flatbed") {
            return {};
        }
        const DbValueNames* const format = formats.FindValueNames(a_imageFormat);
        const bool isColor =
            format == nullptr ? DbIsColorBin(current) : format->value != DB_ID_IMAGEFORMAT_ENUM_BW;
        const EDBBIN front = isColor ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT;
        const EDBBIN bin = isRear ? DbGetCameraOnOtherSide(front) : front;
        if (DbGetSetting(DB_ID_CROPPINGMODE, bin).GetAccess() != DB_ACCESS_READWRITE) {
            return {};
        }
        return CameraAndFormat{bin, format == nullptr ? formats.GetNumber() : format->value};
    }

    EOSSTS CreateWindow(const std::string& a_cameraType, const std::string& a_imageFormat)
    {
        const std::optional<CameraAndFormat> image =
            FindCameraAndFormat(a_cameraType, a_imageFormat);
        if (!image) {
            OS_LOG_DEBUG("unsupported cameratype...");
            return WriteReply("badvalue");
        }
        for (int window = 0; window < m_database.GetWindowMax(); ++window) {
            const DbSetting camera = DbGetSetting(DB_ID_CAMERAENABLE, image->bin, window);
            if (camera && camera.GetNumber() == DB_ID_CAMERAENABLE_ENUM_FALSE) {
                return EnableNewWindow(camera, *image);
            }
        }
        OS_LOG_DEBUG("No more free windows...");
        return WriteReply("nomemory");
    }

    // Turns on an unused window, makes it the current one, and sets its image format. If a step
    // fails, undoes the previous steps.
    EOSSTS EnableNewWindow(const DbSetting& a_cameraEnable,
                           const CameraAndFormat& a_cameraAndFormat)
    {
        const int before = m_database.GetWindowBin();
        const DbSetting current = DbGetSetting(DB_ID_WINDOWBIN);
        EDBSTS status = a_cameraEnable.Set(DB_ID_CAMERAENABLE_ENUM_TRUE);
        if (status == DB_STS_SUCCESS) {
            status =
                current.Set(DbGetWindowBin(a_cameraEnable->GetWindow(), a_cameraAndFormat.bin));
            const DbSetting format = DbGetSetting(DB_ID_IMAGEFORMAT);
            if (status == DB_STS_SUCCESS && format.GetNumber() != a_cameraAndFormat.format) {
                status = format.Set(a_cameraAndFormat.format);
            }
            if (status != DB_STS_SUCCESS) {
                a_cameraEnable.SetIfSupported(DB_ID_CAMERAENABLE_ENUM_FALSE);
                current.SetIfSupported(before);
            }
        }
        return WriteReply(status);
    }

    const DbValueNames* FindWindow(const std::string& a_windowTag)
    {
        const DbSetting windows = DbGetSetting(DB_ID_WINDOWBIN);
        const DbValueNames* const word = windows.FindValueNames(a_windowTag);
        return word != nullptr && windows.ListContains(word->value) ? word : nullptr;
    }

    EOSSTS DestroyWindow(const std::string& a_windowTag, const std::string& a_nextWindowTag)
    {
        const DbValueNames* const window = FindWindow(a_windowTag);
        const DbValueNames* const next = FindWindow(a_nextWindowTag);
        if (window == nullptr || (next == nullptr && !a_nextWindowTag.empty())) {
            OS_LOG_ERROR("unrecognized destroy windowtag...<%s> <%s>", a_windowTag.c_str(),
                         a_nextWindowTag.c_str());
            return WriteReply("badvalue");
        }
        EDBSTS status = m_database.DeleteCurrentWindow(window->value);
        if (status != DB_STS_SUCCESS) {
            OS_LOG_DEBUG("can't destroy the window...<%s> %d", a_windowTag.c_str(), status);
            return WriteReply(status);
        }
        status = next == nullptr ? m_database.SetCurrentWindowBin()
                                 : DbGetSetting(DB_ID_WINDOWBIN).Set(next->value);
        if (status != DB_STS_SUCCESS) {
            OS_LOG_DEBUG("set window failed after destroy...<%s>", a_nextWindowTag.c_str());
        }
        return WriteReply(status);
    }

    // ---- Settings

    // Resets the settings to their built-in values if a_toBuiltIn is true. Otherwise, applies the
    // current profile again. Built-in values are only sent to the scanner with the next scan
    // (DB_STATE_DEVICEEXCHANGE).
    EOSSTS ResetAll(bool a_toBuiltIn)
    {
        std::optional<CDbStateScope> exchange;
        if (a_toBuiltIn) {
            exchange.emplace(DB_STATE_DEVICEEXCHANGE);
        }
        if (m_database.GetProfiles().Reset(a_toBuiltIn) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset%s", a_toBuiltIn ? "all" : " profile");
            return WriteReply("fail");
        }
        return ReplyWithChangedSettings();
    }

    // Resets a setting, also for the other cameras that must have the same value.
    EDBSTS ResetWithLinkedSettings(const DbSetting& a_setting)
    {
        const DbSetting linkedSide = m_database.GetLinkedSide(a_setting);
        EDBSTS status = a_setting.Reset();
        if (status == DB_STS_SUCCESS && linkedSide) {
            status = linkedSide.Reset();
        }
        CDrvSetter::CopyToLinkedCameras(m_database, a_setting, linkedSide);
        return status;
    }

    // If a_setting is the horizontal position of the frame, sets it to the position of the paper.
    // Does nothing for other settings.
    void AlignFrameWithPaper(const DbSetting& a_setting)
    {
        if (a_setting->GetId() != DB_ID_FRAMEXOFFSET) {
            return;
        }
        const int size = DbGetSetting(DB_ID_SUPPORTEDSIZES).GetNumber();
        a_setting.SetIfSupported(m_database.Convert1200FromSupportedSizes(
            size > DB_ID_SUPPORTEDSIZES_ENUM_NONE ? size : m_database.GetDefaultSupportedSizes(),
            CDatabase::IsCroppingBoxAlignmentCenter(DbGetSetting(DB_ID_CROPPINGMODE).GetNumber()),
            DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(), 0, DB_ID_FRAMEXOFFSET));
        CDrvSetter::CopyToLinkedCameras(m_database, a_setting, m_database.GetLinkedSide(a_setting));
    }

    EOSSTS ResetRegion(const DrvRegion& a_region)
    {
        for (const EDBID id : a_region.ids) {
            if (id != DB_ID_UNDEFINED && DbGetSetting(id)) {
                // This can't fail, because the setting exists.
                std::ignore = ResetWithLinkedSettings(DbGetSetting(id));
            }
        }
        AlignFrameWithPaper(DbGetSetting(a_region.ids.front()));
        return WriteReportsReply(
            "success", [&](CDrvReports& a_reports) { return a_reports.AddRegion(a_region); },
            "fail");
    }

    EOSSTS ResetSetting(const std::string& a_settingName)
    {
        // The first setting of each pair turns the second one on or off. If the first one is reset,
        // the second one is reset as well.
        static constexpr std::pair<EDBID, EDBID> s_partners[] = {
            {DB_ID_ADFTIMEOUTENABLED, DB_ID_TRANSPORTTIMEOUT},
            {DB_ID_BATCHCOUNTENABLED, DB_ID_BATCHCOUNT},
            {DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_PAGESIZELIMIT},
            {DB_ID_MULTIFEEDSOUNDENABLED, DB_ID_MULTIFEEDSOUND},
        };
        const DbLookup2* const lookup = m_database.LookupDriverLexicon(a_settingName.c_str());
        const DbSetting setting = lookup == nullptr ? DbSetting() : DbGetSetting(lookup->id);
        if (!setting) {
            const bool isElsewhere = lookup != nullptr && m_database.IsIdSupported(lookup->id);
            return isElsewhere ? WriteReply("notavailable") : FailWithUnknownId(a_settingName);
        }
        if (const char* const refusal = CDrvSetter::GetRefusalStatus(setting)) {
            return WriteReply(refusal);
        }
        if (lookup->id == DB_ID_CAMERAENABLE) {
            m_database.RememberAll(DbSnapshotKind::TASK);
        }
        EDBSTS status = ResetWithLinkedSettings(setting);
        if (lookup->id == DB_ID_CAMERAENABLE && DbFindCameraThatIsOn(setting->GetBin()) < 0) {
            // By default, color images are off. Keep them if there are no others. Without any
            // image, the next scan would fail.
            m_database.RestoreAll(DbSnapshotKind::TASK);
            return WriteReply("badvalue");
        }
        // Give both sides the same settings, but keep the images that the front end has selected.
        if (lookup->id == DB_ID_SIDESDIFFERENT) {
            m_database.CopySidesDifferent(true);
        }
        AlignFrameWithPaper(setting);
        for (const auto& [id, partner] : s_partners) {
            if (status == DB_STS_SUCCESS && id == setting->GetId() && DbGetSetting(partner)) {
                status = DbGetSetting(partner).Reset();
            }
        }
        if (status != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset %d", lookup->id);
            return WriteReply("fail");
        }
        return ReplyWithChangedSettings();
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "create",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvObjectCommands::ExitCreate>,
     .about = "Saves the current settings as a new profile, and selects this profile. The status "
              "is `badvalue` if there is already a profile with this name. To save the settings in "
              "the current profile, leave out `<profileitem>`.",
     .example = "<id>profile</id><profileitem><text>Bills</text></profileitem>"},
    {.name = "destroy",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvObjectCommands::ExitDestroy>,
     .about =
         "**Deletes the current profile.** Then selects the profile that you name in `<text>`.",
     .example = "<id>profile</id><text>Default</text>",
     .prerequisite = "<create>"},
    {.name = "reset",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvObjectCommands::ExitReset>,
     .about = "With the id `profile`, discards all changes that you haven't saved in the current "
              "profile. With the id of a setting, resets only this setting to its default. Without "
              "`<id>`, resets all settings. `language`, `imagecount`, `paperondemand`, "
              "`indicatorsmode`, `uimessage` and `uiprogress` are reset only if you name them in "
              "`<id>`.",
     .example = "<id>profile</id>"},
    {.name = "rename",
     .states = DRV_IN_ALL,
     .exit = DrvCallHandler<&DrvObjectCommands::ExitRename>,
     .about = "Renames the current profile.",
     .example = "<id>profile</id><profileitem><text>Letters</text></profileitem>",
     .prerequisite = "<create>"},
    {.name = "import",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvObjectCommands::ExitImport>,
     .about = "**Deletes all profiles**, and replaces them with those in the file.",
     .example = "<id>profilelist</id><filename>/tmp/profiles</filename>",
     .prerequisite = "<export>"},
};
constexpr DrvCommandGroup g_drvObjectCommands =
    DrvCreateCommandGroup<DrvObjectCommands, s_commands>();
