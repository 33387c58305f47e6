// Commands of the settings window that change settings.

#include <optional>
#include <set>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "drv/window/drv_uisetpreview.h"
#include "drv/window/drv_uisetvalue.h"
#include "os/base/os_coslog.h"

static constexpr EDBID s_frame[] = {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET, DB_ID_FRAMEWIDTH,
                                    DB_ID_FRAMEHEIGHT, DB_ID_IMAGESKEWANGLE};

// If one of these settings has changed, all settings are sent to the window, because many others
// change as a result.
static constexpr EDBID s_farReaching[] = {
    DB_ID_AUTOCOLORCONTENT, DB_ID_FIRMWARE,       DB_ID_IMAGEFORMAT, DB_ID_IMAGEMERGE,
    DB_ID_INPUTDOCUMENT,    DB_ID_SLEEVEDOCUMENT, DB_ID_WINDOWBIN,
};

class DrvUiSetCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Leave() override { m_isSuspended = false; }

    // Changes a setting and replies to the command. The preview is only updated afterwards, because
    // the user may have to answer a question first.
    void SetValue(const DrvUiCall& a_call)
    {
        const OsXmlNode id = a_call.command.First();
        if (id.Content() == "profile") {
            SetProfile(a_call, id.Next().Text());
        } else {
            SetOne(a_call, id.Text(), id.Next());
        }
        RenewPreview();
    }

    // Sets several settings to new values. If one of them can't be set, none of them changes.
    void SetValueList(const DrvUiCall& a_call)
    {
        m_database.RememberAll(DbMemory::TASK);
        m_database.NotifyResetAll();
        const CDbDoing set(DB_STATE_UISET);
        Followers followers;
        if (!OsCatch([&] { return SetAll(a_call.command, &followers); }, false)) {
            m_database.RestoreAll(DbMemory::TASK);
            return Answer(a_call, DRV_STS_FAIL);
        }
        if (followers.isAll) {
            return AnswerAll(a_call);
        }
        std::string reports = m_reports.Changes();
        for (const EDBID id : followers.ofAllCameras) {
            reports += m_reports.AllCameras(id);
        }
        Answer(a_call, DRV_STS_SUCCESS, reports + m_reports.ProfileItem());
    }

    // Suspend is called before several changes that belong together, and Resume after them. The
    // window gets the new settings only at the end.
    void Suspend(const DrvUiCall& a_call)
    {
        m_isSuspended = true;
        m_preview.wanted = {};
        Answer(a_call, DRV_STS_SUCCESS);
    }
    void Resume(const DrvUiCall& a_call)
    {
        m_isSuspended = false;
        m_database.ValidateSleeveDocument();
        AnswerAll(a_call);
        RenewPreview();
    }

private:
    // The setting and window for the next value in a list.
    struct Target {
        const DbLookup2* record = nullptr;
        const DbLookupEnum* window = nullptr;
    };
    // Settings to send to the window in addition to those that have changed: all settings (isAll),
    // or the values of some settings for all cameras (ofAllCameras).
    struct Followers {
        bool isAll = false;
        std::set<EDBID> ofAllCameras = {};
    };

    static bool IsPreview()
    {
        return DbAt(DB_ID_PREVIEWMODE).Number() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    }

    // Updates the preview if the changed settings require it.
    void RenewPreview()
    {
        if (m_isSuspended || !(m_preview.wanted.isScan || m_preview.wanted.isQuestion)) {
            return;
        }
        m_database.NotifyResetAll();
        // If the user is asked and declines, the preview is turned off. This changes a setting,
        // which is then sent to the window.
        m_preview.Renew();
        const std::string changes = m_reports.ValueChanges();
        if (!changes.empty()) {
            m_gui.Tell(changes);
        }
    }

    // ---- Single settings

    void SetOne(const DrvUiCall& a_call, const std::string& a_word, const OsXmlNode& a_text)
    {
        const DbLookup2* const record = m_database.LookupLexicon(a_word.c_str());
        const DbSetting setting = record == nullptr ? DbSetting() : DbAt(record->id);
        const OsXmlNode selection = a_text.Next();
        if (!setting) {
            OS_LOG_ERROR("Unrecognized item...<%s>", a_word.c_str());
            return Answer(a_call, !selection, CDrvUiReports::Undefined({a_word}));
        }
        std::optional<DrvUiValue> value = DrvUiValue::Read(setting, a_text.Text());
        if (!value) {
            OS_LOG_DEBUG("Unrecognized value...%s %s", a_word.c_str(), a_text.Text().c_str());
            return Answer(a_call, DRV_STS_BADVALUE, m_reports.Value(setting));
        }
        if (selection && !value->ReadSelection(setting, selection)) {
            OS_LOG_DEBUG("Subcommand failed...%s", a_word.c_str());
            return Answer(a_call, DRV_STS_FAIL, m_reports.Value(setting));
        }
        const CDbDoing set(DB_STATE_UISET);
        const DbSetting otherSide = m_database.GetLinkedSide(setting);
        if (!value->IsNew(setting) && !(otherSide && value->IsNew(otherSide))) {
            return Answer(a_call, DRV_STS_SUCCESS,
                          m_isSuspended ? std::string() : m_reports.Value(setting));
        }
        Change(a_call, setting, *value);
    }

    void Change(const DrvUiCall& a_call, const DbSetting& a_setting, const DrvUiValue& a_value)
    {
        m_database.NotifyResetAll();
        CDrvUiPreview::Wanted wanted = m_preview.wanted;
        if (IsPreview()) {
            DrvUiWantPreview(m_database, m_stamps, a_setting, a_value.Number(), &wanted);
        }
        const bool isDone = DrvUiIsOneOf(s_frame, a_setting)
                                ? SetFrame(a_setting, a_value)
                                : a_value.Store(m_database, m_device, a_setting);
        if (!isDone) {
            return Answer(a_call, DRV_STS_BADVALUE, m_reports.Value(a_setting));
        }
        m_preview.wanted = wanted;
        if (m_isSuspended) {
            return Answer(a_call, DRV_STS_SUCCESS);
        }
        if (DrvUiIsOneOf(s_farReaching, a_setting)) {
            return AnswerAll(a_call);
        }
        std::string reports = a_setting->GetId() == DB_ID_LOG ? m_reports.Log() : std::string();
        reports += m_reports.Changes();
        if (!m_reports.IsShown(a_setting)) {
            reports += m_reports.Value(a_setting);
        }
        Answer(a_call, DRV_STS_SUCCESS, reports + m_reports.ProfileItem());
    }

    // Sets a value of the image's region. If the cropping mode determines the region automatically,
    // the mode is changed, because the region would otherwise have no effect.
    bool SetFrame(const DbSetting& a_setting, const DrvUiValue& a_value)
    {
        const DbSetting cropping = DbAt(DB_ID_CROPPINGMODE);
        const int mode = cropping.Number();
        const bool isInTheWay = cropping && !CDatabase::IsCroppingBoxAllow(mode);
        if (isInTheWay) {
            // If this fails, the region can't be changed below, either.
            cropping.Try(DB_ID_CROPPINGMODE_ENUM_TRANSPORT);
        }
        const bool isDone = IsValidFrameWith(a_setting, a_value.Number()) &&
                            a_value.Store(m_database, m_device, a_setting);
        if (!isDone && isInTheWay) {
            cropping.Try(mode);
        }
        return isDone;
    }
    bool IsValidFrameWith(const DbSetting& a_setting, int a_value)
    {
        const auto part = [&](EDBID a_id) {
            return a_id == a_setting->GetId() ? a_value : DbAt(a_id).Number();
        };
        const int least = DbAt(DB_ID_FRAMEWIDTH).Limits().min;
        return m_database.IsValidFrame(
            part(DB_ID_FRAMEXOFFSET), part(DB_ID_FRAMEYOFFSET), part(DB_ID_FRAMEWIDTH),
            part(DB_ID_FRAMEHEIGHT), part(DB_ID_IMAGESKEWANGLE), least, least,
            DbAt(DB_ID_PHYSICALWIDTH).Number(), DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number());
    }

    void SetProfile(const DrvUiCall& a_call, const std::string& a_name)
    {
        const bool isDone = m_database.Profiles().SetCurrent(a_name.c_str()) == DB_STS_SUCCESS;
        Answer(a_call, isDone, m_reports.All());
        Answer(a_call, DRV_STS_SUCCESS, m_reports.Sorter() + m_reports.ProfileItem());
        if (IsPreview() && DbAt(DB_ID_PREVIEWUPDATE).Number() == DB_ID_PREVIEWUPDATE_ENUM_TRUE) {
            m_preview.wanted = {.isScan = true, .isQuestion = true};
        }
    }

    // ---- Lists of settings. The functions return false if the list is invalid.

    bool SetAll(const OsXmlNode& a_list, Followers* a_followers)
    {
        Target target;
        OsXmlNode part = a_list.First();
        while (part && TakePart(part, &target, a_followers)) {
            part = part.Next();
        }
        return !part;
    }
    bool TakePart(const OsXmlNode& a_part, Target* a_target, Followers* a_followers)
    {
        const std::string text = a_part.Text();
        if (a_part.Name() == "id") {
            a_target->record = m_database.LookupLexicon(text.c_str());
            return IsKnown(a_target->record, text);
        }
        if (a_part.Name() == "windowtag") {
            a_target->window = DbAt(DB_ID_WINDOWBIN).Word(text);
            return IsKnown(a_target->window, text);
        }
        return a_part.Name() != "value" ||
               SetInWindow(std::exchange(*a_target, {}), text, a_followers);
    }
    static bool IsKnown(const void* a_record, const std::string& a_word)
    {
        if (a_record == nullptr) {
            OS_LOG_ERROR("pdblookup2 is NULL <%s>", a_word.c_str());
        }
        return a_record != nullptr;
    }
    bool SetInWindow(const Target& a_target, const std::string& a_text, Followers* a_followers)
    {
        if (a_target.record == nullptr || a_target.window == nullptr) {
            OS_LOG_SEVERE("The <id> and <windowtag> are required for every set value");
            return false;
        }
        const int window = a_target.window->value;
        const DbSetting setting = DbAt(a_target.record->id, DbBinOf(window), DbWindowOf(window));
        if (!setting) {
            OS_LOG_DEBUG("hdbdatum is NULL <%d>", a_target.record->id);
            return true; // this camera doesn't have the setting
        }
        a_followers->isAll = a_followers->isAll || DrvUiIsOneOf(s_farReaching, setting);
        if (DrvUiIsOneOf(CDrvUiReports::ms_ofAllCameras, setting)) {
            a_followers->ofAllCameras.insert(setting->GetId());
        }
        const std::optional<DrvUiValue> value = DrvUiValue::Read(setting, a_text);
        return value && value->Store(m_database, m_device, setting);
    }

    bool m_isSuspended = false;
};

static constexpr DrvUiCommand s_commands[] = {
    {"set", DrvUiDo<&DrvUiSetCommands::SetValue>},
    {"setvalue", DrvUiDo<&DrvUiSetCommands::SetValue>},
    {"setvaluelist", DrvUiDo<&DrvUiSetCommands::SetValueList>},
    {"updateresume", DrvUiDo<&DrvUiSetCommands::Resume>},
    {"updatesuspend", DrvUiDo<&DrvUiSetCommands::Suspend>},
};
constexpr DrvUiGroup g_drvUiSetCommands = DrvUiMakeGroup<DrvUiSetCommands, s_commands>();
