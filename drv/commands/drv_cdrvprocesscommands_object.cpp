// Commands that create, change and delete image windows and profiles, and <reset>.

#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdrvreports.h"
#include "drv/drv_cdrvsetter.h"

class DrvObjectCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitCreate(const DrvCall& a_call)
    {
        const std::string id = a_call.Text("id");
        return id == "window" ? CreateWindow(a_call.Text("cameratype"), a_call.Text("imageformat"))
               : id == "profile" ? Answer(m_database.Profiles().Create(
                                       a_call["profileitem"]["text"].Text().c_str(),
                                       a_call["profileitem"]["graphicfilename"].Text().c_str()))
                                 : Refuse(id);
    }

    EOSSTS ExitDestroy(const DrvCall& a_call)
    {
        const std::string id = a_call.Text("id");
        if (id != "window") {
            return id == "profile"
                       ? Answer(m_database.Profiles().Delete(a_call.Text("text").c_str()))
                       : Refuse(id);
        }
        std::vector<std::string> tags; // the window to delete, and the window to select afterwards
        for (OsXmlNode one = a_call.element.First(); one; one = one.Next()) {
            if (one.Name() == "windowtag") {
                tags.push_back(one.Text());
            }
        }
        tags.resize(2);
        return DestroyWindow(tags[0], tags[1]);
    }

    EOSSTS ExitRename(const DrvCall& a_call)
    {
        const std::string id = a_call.Text("id");
        return id == "profile" ? Answer(m_database.Profiles().Rename(
                                     a_call["profileitem"]["text"].Text().c_str(),
                                     a_call["profileitem"]["graphicfilename"].Text().c_str()))
                               : Refuse(id);
    }
    EOSSTS ExitImport(const DrvCall& a_call)
    {
        const std::string id = a_call.Text("id");
        return id == "profilelist" ? Answer(m_database.Profiles().Import(
                                         a_call.Text("filename").c_str(), false, nullptr))
                                   : Refuse(id);
    }

    EOSSTS ExitReset(const DrvCall& a_call)
    {
        const CDbDoing command(DB_STATE_COMMAND);
        m_database.NotifyResetAll();
        const std::string id = WordOf(a_call.Text("id"));
        if (id.empty() || id == "profile") {
            return ResetAll(id.empty());
        }
        if (id == "imagecroppingregion" || id == "barcodesearchregion") {
            return ResetRegion(DrvRegionOf(id));
        }
        if (id == "customoverride") {
            *m_database.GetOverride() = {};
            return Answer("success");
        }
        if (id == "profilelist") {
            return Answer(
                m_database.Profiles().RestoreInstalledProfiles(a_call.IsTrue("sharedsettings")));
        }
        return id == "outputimagecount" ? Refuse(id) : ResetCapability(id);
    }

private:
    EOSSTS Refuse(const std::string& a_id)
    {
        OS_LOG_SEVERE("unrecognized id...<%s>", a_id.c_str());
        return Answer("fail");
    }
    EOSSTS AnswerChanges()
    {
        return AnswerReports("success",
                             [](CDrvReports& a_reports) { return a_reports.AddChanges(); });
    }

    // ---- Windows

    // A camera, and the image format for its window.
    struct Image {
        EDBBIN bin;
        int format;
    };

    // Returns the camera and the image format for a new window. An empty a_camera stands for the
    // current camera and its format. If a_format isn't valid, the current image type and format are
    // used. Returns an empty value if the camera isn't available.
    std::optional<Image> FindImage(const std::string& a_camera, const std::string& a_format)
    {
        const EDBBIN current = DbBinOf(m_database.GetWindowBin());
        const DbSetting formats = DbAt(DB_ID_IMAGEFORMAT);
        if (a_camera.empty()) {
            return Image{current, formats.Number()};
        }
        const bool isRear = a_camera == "rear";
        if (!isRear && a_camera != "front" && a_camera != "flatbed") {
            return {};
        }
        const DbLookupEnum* const format = formats.Word(a_format);
        const bool isColor =
            format == nullptr ? DbIsColorBin(current) : format->value != DB_ID_IMAGEFORMAT_ENUM_BW;
        const EDBBIN front = isColor ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT;
        const EDBBIN bin = isRear ? DbOtherSide(front) : front;
        if (DbAt(DB_ID_CROPPINGMODE, bin).Access() != DB_ACCESS_READWRITE) {
            return {};
        }
        return Image{bin, format == nullptr ? formats.Number() : format->value};
    }

    EOSSTS CreateWindow(const std::string& a_camera, const std::string& a_format)
    {
        const std::optional<Image> image = FindImage(a_camera, a_format);
        if (!image) {
            OS_LOG_DEBUG("unsupported cameratype...");
            return Answer("badvalue");
        }
        for (int window = 0; window < m_database.GetWindowMax(); ++window) {
            const DbSetting camera = DbAt(DB_ID_CAMERAENABLE, image->bin, window);
            if (camera && camera.Number() == DB_ID_CAMERAENABLE_ENUM_FALSE) {
                return TurnOn(camera, *image);
            }
        }
        OS_LOG_DEBUG("No more free windows...");
        return Answer("nomemory");
    }

    // Turns on a camera in a window, makes this window the current one, and sets its image format.
    // If a step fails, the previous steps are undone.
    EOSSTS TurnOn(const DbSetting& a_camera, const Image& a_image)
    {
        const int before = m_database.GetWindowBin();
        const DbSetting current = DbAt(DB_ID_WINDOWBIN);
        EDBSTS status = a_camera.Set(DB_ID_CAMERAENABLE_ENUM_TRUE);
        if (status == DB_STS_SUCCESS) {
            status = current.Set(DbWindowBin(a_camera->GetWindow(), a_image.bin));
            const DbSetting format = DbAt(DB_ID_IMAGEFORMAT);
            if (status == DB_STS_SUCCESS && format.Number() != a_image.format) {
                status = format.Set(a_image.format);
            }
            if (status != DB_STS_SUCCESS) {
                a_camera.Try(DB_ID_CAMERAENABLE_ENUM_FALSE);
                current.Try(before);
            }
        }
        return Answer(status);
    }

    const DbLookupEnum* FindWindow(const std::string& a_tag)
    {
        const DbSetting windows = DbAt(DB_ID_WINDOWBIN);
        const DbLookupEnum* const word = windows.Word(a_tag);
        return word != nullptr && windows.Offers(word->value) ? word : nullptr;
    }

    EOSSTS DestroyWindow(const std::string& a_tag, const std::string& a_next)
    {
        const DbLookupEnum* const window = FindWindow(a_tag);
        const DbLookupEnum* const next = FindWindow(a_next);
        if (window == nullptr || (next == nullptr && !a_next.empty())) {
            OS_LOG_ERROR("unrecognized destroy windowtag...<%s> <%s>", a_tag.c_str(),
                         a_next.c_str());
            return Answer("badvalue");
        }
        EDBSTS status = m_database.DeleteCurrentWindow(window->value);
        if (status != DB_STS_SUCCESS) {
            OS_LOG_DEBUG("can't destroy the window...<%s> %d", a_tag.c_str(), status);
            return Answer(status);
        }
        status = next == nullptr ? m_database.SetCurrentWindowBin()
                                 : DbAt(DB_ID_WINDOWBIN).Set(next->value);
        if (status != DB_STS_SUCCESS) {
            OS_LOG_DEBUG("set window failed after destroy...<%s>", a_next.c_str());
        }
        return Answer(status);
    }

    // ---- Settings

    // Resets all settings to their built-in values if a_isAll is true. Otherwise, applies the
    // current profile again. After a complete reset, the settings aren't sent to the scanner
    // immediately (DB_STATE_DEVICEEXCHANGE), but with the next scan.
    EOSSTS ResetAll(bool a_isAll)
    {
        std::optional<CDbDoing> exchange;
        if (a_isAll) {
            exchange.emplace(DB_STATE_DEVICEEXCHANGE);
        }
        if (m_database.Profiles().Reset(a_isAll) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset%s", a_isAll ? "all" : " profile");
            return Answer("fail");
        }
        return AnswerChanges();
    }

    // Resets a setting. If the other side or the other image type must have the same value, their
    // settings are reset as well.
    EDBSTS ResetBoth(const DbSetting& a_setting)
    {
        const DbSetting linkedSide = m_database.GetLinkedSide(a_setting);
        const EDBSTS status = a_setting.Reset();
        const EDBSTS other =
            status == DB_STS_SUCCESS && linkedSide ? linkedSide.Reset() : DB_STS_SUCCESS;
        CDrvSetter::CopyToOthers(m_database, a_setting, linkedSide);
        return status == DB_STS_SUCCESS ? other : status;
    }

    // If a_setting is the horizontal position of the image's region, sets it to the position of the
    // paper, which some feeders center. Does nothing for other settings.
    void PlaceFrame(const DbSetting& a_setting)
    {
        if (a_setting->GetId() != DB_ID_FRAMEXOFFSET) {
            return;
        }
        const int size = DbAt(DB_ID_SUPPORTEDSIZES).Number();
        a_setting.Try(m_database.Convert1200FromSupportedSizes(
            size > DB_ID_SUPPORTEDSIZES_ENUM_NONE ? size : m_database.GetDefaultSupportedSizes(),
            CDatabase::IsCroppingBoxAlignmentCenter(DbAt(DB_ID_CROPPINGMODE).Number()),
            DbAt(DB_ID_PHYSICALWIDTH).Number(), 0, DB_ID_FRAMEXOFFSET));
        CDrvSetter::CopyToOthers(m_database, a_setting, m_database.GetLinkedSide(a_setting));
    }

    EOSSTS ResetRegion(const DrvRegion& a_region)
    {
        for (const EDBID id : a_region.ids) {
            if (id != DB_ID_UNDEFINED && DbAt(id)) {
                std::ignore = ResetBoth(DbAt(id)); // can't fail, because the setting exists
            }
        }
        PlaceFrame(DbAt(a_region.ids.front()));
        return AnswerReports(
            "success", [&](CDrvReports& a_reports) { return a_reports.AddRegion(a_region); },
            "fail");
    }

    EOSSTS ResetCapability(const std::string& a_id)
    {
        // The first setting of each pair turns the second one on or off. If the first one is reset,
        // the second one is reset as well.
        static constexpr std::pair<EDBID, EDBID> s_partners[] = {
            {DB_ID_ADFTIMEOUTENABLED, DB_ID_TRANSPORTTIMEOUT},
            {DB_ID_BATCHCOUNTENABLED, DB_ID_BATCHCOUNT},
            {DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_PAGESIZELIMIT},
            {DB_ID_MULTIFEEDSOUNDENABLED, DB_ID_MULTIFEEDSOUND},
        };
        const DbLookup2* const lookup = m_database.LookupDriverLexicon(a_id.c_str());
        const DbSetting setting = lookup == nullptr ? DbSetting() : DbAt(lookup->id);
        if (!setting) {
            const bool isElsewhere = lookup != nullptr && m_database.IsIdSupported(lookup->id);
            return isElsewhere ? Answer("notavailable") : Refuse(a_id);
        }
        if (const char* const refusal = CDrvSetter::Refusal(setting)) {
            return Answer(refusal);
        }
        EDBSTS status = ResetBoth(setting);
        PlaceFrame(setting);
        for (const auto& [id, partner] : s_partners) {
            if (status == DB_STS_SUCCESS && id == setting->GetId() && DbAt(partner)) {
                status = DbAt(partner).Reset();
            }
        }
        if (status != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset %d", lookup->id);
            return Answer("fail");
        }
        return AnswerChanges();
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "create",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitCreate>,
     .about = "Saves the current settings as a new profile, and selects this profile. The status "
              "is `badvalue` if there is already a profile with this name. To save the settings in "
              "the current profile, leave out `<profileitem>`.",
     .example = "<id>profile</id><profileitem><text>Bills</text></profileitem>"},
    {.name = "destroy",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitDestroy>,
     .about =
         "**Deletes the current profile.** Then selects the profile that you name in `<text>`.",
     .example = "<id>profile</id><text>Default</text>",
     .after = "<create>"},
    {.name = "reset",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitReset>,
     .about = "Discards all changes that you haven't saved in the current profile. Without `<id>`, "
              "resets all settings to their defaults. Neither of these changes `language`, "
              "`imagecount`, "
              "`paperondemand`, `indicatorsmode`, `uimessage` and `uiprogress`. With the id of a "
              "setting, resets only this setting to its default.",
     .example = "<id>profile</id>"},
    {.name = "rename",
     .states = DRV_IN_ALL,
     .exit = DrvDo<&DrvObjectCommands::ExitRename>,
     .about = "Renames the current profile.",
     .example = "<id>profile</id><profileitem><text>Letters</text></profileitem>",
     .after = "<create>"},
    {.name = "import",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitImport>,
     .about = "**Deletes all profiles**, and replaces them by those in the file.",
     .example = "<id>profilelist</id><filename>/tmp/profiles</filename>",
     .after = "<export>"},
};
constexpr DrvCommandGroup g_drvObjectCommands = DrvMakeGroup<DrvObjectCommands, s_commands>();
