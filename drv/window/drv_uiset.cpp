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

// If one of these settings has changed, all settings are sent to the settings window, because many
// others change as a result.
static constexpr EDBID s_farReaching[] = {
    DB_ID_AUTOCOLORCONTENT, DB_ID_FIRMWARE,       DB_ID_IMAGEFORMAT, DB_ID_IMAGEMERGE,
    DB_ID_INPUTDOCUMENT,    DB_ID_SLEEVEDOCUMENT, DB_ID_WINDOWBIN,
};

class DrvUiSetCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void EndOperationsStartedByWindow() override { m_areUpdatesSuspended = false; }

    // Changes a setting, replies to the command, and then updates the preview if necessary. The
    // reply is sent first, because the update may wait for an answer of the user.
    void SetValue(const DrvUiRequest& a_request)
    {
        const OsXmlNode id = a_request.command.GetFirstChild();
        if (id.Content() == "profile") {
            SetProfile(a_request, id.Next().Text());
        } else {
            SetSingleSetting(a_request, id.Text(), id.Next());
        }
        UpdatePreview();
    }

    // Sets several settings to new values. If one of the values is refused, none of the settings
    // changes.
    void SetValueList(const DrvUiRequest& a_request)
    {
        m_database.RememberAll(DbSnapshotKind::TASK);
        m_database.NotifyResetAll();
        const CDbStateScope set(DB_STATE_UISET);
        AdditionalReports additionalReports;
        if (!OsCatchExceptions([&] { return SetAll(a_request.command, &additionalReports); },
                               false)) {
            m_database.RestoreAll(DbSnapshotKind::TASK);
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        if (additionalReports.isAll) {
            return SendAllSettings(a_request);
        }
        std::string reports = m_reports.ReportAllChanges();
        for (const EDBID id : additionalReports.ofAllCameras) {
            reports += m_reports.ReportValuesForAllCameras(id);
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS, reports + m_reports.ProfileItem());
    }

    // Called before several changes that belong together. Until ResumeUpdates is called, SetValue
    // neither reports changed settings nor updates the preview.
    void SuspendUpdates(const DrvUiRequest& a_request)
    {
        m_areUpdatesSuspended = true;
        m_preview.pendingUpdate = {};
        SendStatusReply(a_request, DRV_STS_SUCCESS);
    }
    // Ends the effect of SuspendUpdates. Sends all settings to the settings window, and updates the
    // preview if necessary.
    void ResumeUpdates(const DrvUiRequest& a_request)
    {
        m_areUpdatesSuspended = false;
        m_database.ValidateSleeveDocument();
        SendAllSettings(a_request);
        UpdatePreview();
    }

private:
    // In a list of settings, the <id> and <windowtag> that apply to the next <value>.
    struct NextValueTarget {
        const DbLookup2* record = nullptr;
        const DbValueNames* window = nullptr;
    };
    // Settings to send to the settings window in addition to those that have changed: all settings
    // (isAll), or the values of some settings for all cameras (ofAllCameras).
    struct AdditionalReports {
        bool isAll = false;
        std::set<EDBID> ofAllCameras = {};
    };

    static bool IsPreviewModeOn()
    {
        return DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    }

    // Updates the preview if the changed settings require it.
    void UpdatePreview()
    {
        if (m_areUpdatesSuspended ||
            !(m_preview.pendingUpdate.needsScan || m_preview.pendingUpdate.asksUser)) {
            return;
        }
        m_database.NotifyResetAll();
        m_preview.UpdatePreviewIfNeeded();
        // The update of the preview can change settings. For example, the preview mode is turned
        // off if the user doesn't want a new preview. Send these changes to the settings window.
        const std::string changes = m_reports.ReportValueChanges();
        if (!changes.empty()) {
            m_gui.SendToProgram(changes);
        }
    }

    // ---- Single settings

    void SetSingleSetting(const DrvUiRequest& a_request, const std::string& a_keyword,
                          const OsXmlNode& a_valueElement)
    {
        const DbLookup2* const record = m_database.LookupLexicon(a_keyword.c_str());
        const DbSetting setting = record == nullptr ? DbSetting() : DbGetSetting(record->id);
        const OsXmlNode selection = a_valueElement.Next();
        if (!setting) {
            OS_LOG_ERROR("Unrecognized item...<%s>", a_keyword.c_str());
            return SendStatusReply(a_request, !selection,
                                   CDrvUiReports::ReportUnknownSettingKeywords({a_keyword}));
        }
        std::optional<DrvUiValue> value = DrvUiValue::Read(setting, a_valueElement.Text());
        if (!value) {
            OS_LOG_DEBUG("Unrecognized value...%s %s", a_keyword.c_str(),
                         a_valueElement.Text().c_str());
            return SendStatusReply(a_request, DRV_STS_BADVALUE, m_reports.ReportValue(setting));
        }
        if (selection && !value->ReadChoices(setting, selection)) {
            OS_LOG_DEBUG("Subcommand failed...%s", a_keyword.c_str());
            return SendStatusReply(a_request, DRV_STS_FAIL, m_reports.ReportValue(setting));
        }
        const CDbStateScope set(DB_STATE_UISET);
        const DbSetting otherSide = m_database.GetLinkedSide(setting);
        if (!value->WouldChangeSetting(setting) &&
            !(otherSide && value->WouldChangeSetting(otherSide))) {
            return SendStatusReply(a_request, DRV_STS_SUCCESS,
                                   m_areUpdatesSuspended ? std::string()
                                                         : m_reports.ReportValue(setting));
        }
        ChangeSetting(a_request, setting, *value);
    }

    void ChangeSetting(const DrvUiRequest& a_request, const DbSetting& a_setting,
                       const DrvUiValue& a_value)
    {
        m_database.NotifyResetAll();
        CDrvUiPreview::PendingUpdate wanted = m_preview.pendingUpdate;
        if (IsPreviewModeOn()) {
            DrvUiAddPreviewUpdateIfNeeded(m_database, m_stamps, a_setting, a_value.GetNumber(),
                                          &wanted);
        }
        const bool isDone =
            DrvUiContainsSetting(s_frame, a_setting)
                ? SetFrameValue(a_setting, a_value)
                : a_value.StoreInSettingAndLinkedCameras(m_database, m_device, a_setting);
        if (!isDone) {
            return SendStatusReply(a_request, DRV_STS_BADVALUE, m_reports.ReportValue(a_setting));
        }
        m_preview.pendingUpdate = wanted;
        if (m_areUpdatesSuspended) {
            return SendStatusReply(a_request, DRV_STS_SUCCESS);
        }
        if (DrvUiContainsSetting(s_farReaching, a_setting)) {
            return SendAllSettings(a_request);
        }
        std::string reports =
            a_setting->GetId() == DB_ID_LOG ? m_reports.ReportSelectedLog() : std::string();
        reports += m_reports.ReportAllChanges();
        if (!m_reports.IsSettingToReport(a_setting)) {
            reports += m_reports.ReportValue(a_setting);
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS, reports + m_reports.ProfileItem());
    }

    // Sets a value of the image's region. If the cropping mode determines the region automatically,
    // the mode is changed, because the region would otherwise have no effect.
    bool SetFrameValue(const DbSetting& a_setting, const DrvUiValue& a_value)
    {
        const DbSetting cropping = DbGetSetting(DB_ID_CROPPINGMODE);
        const int mode = cropping.GetNumber();
        const bool isInTheWay = cropping && !CDatabase::IsCroppingBoxAllow(mode);
        if (isInTheWay) {
            // If the model lacks this mode, the region is stored anyway, but has no effect.
            cropping.SetIfSupported(DB_ID_CROPPINGMODE_ENUM_TRANSPORT);
        }
        const bool isDone = IsFrameValidAfterChange(a_setting, a_value.GetNumber()) &&
                            a_value.StoreInSettingAndLinkedCameras(m_database, m_device, a_setting);
        if (!isDone && isInTheWay) {
            cropping.SetIfSupported(mode);
        }
        return isDone;
    }
    bool IsFrameValidAfterChange(const DbSetting& a_setting, int a_newValue)
    {
        const auto part = [&](EDBID a_id) {
            return a_id == a_setting->GetId() ? a_newValue : DbGetSetting(a_id).GetNumber();
        };
        const int least = DbGetSetting(DB_ID_FRAMEWIDTH).GetLimits().min;
        return m_database.IsValidFrame(part(DB_ID_FRAMEXOFFSET), part(DB_ID_FRAMEYOFFSET),
                                       part(DB_ID_FRAMEWIDTH), part(DB_ID_FRAMEHEIGHT),
                                       part(DB_ID_IMAGESKEWANGLE), least, least,
                                       DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(),
                                       DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber());
    }

    void SetProfile(const DrvUiRequest& a_request, const std::string& a_name)
    {
        const bool isDone = m_database.GetProfiles().SetCurrent(a_name.c_str()) == DB_STS_SUCCESS;
        SendStatusReply(a_request, isDone, m_reports.CreateFullReport());
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportSheetSortingRules() + m_reports.ProfileItem());
        if (IsPreviewModeOn() &&
            DbGetSetting(DB_ID_PREVIEWUPDATE).GetNumber() == DB_ID_PREVIEWUPDATE_ENUM_TRUE) {
            m_preview.pendingUpdate = {.needsScan = true, .asksUser = true};
        }
    }

    // ---- Lists of settings. The functions return false if the list is invalid.

    bool SetAll(const OsXmlNode& a_list, AdditionalReports* a_additionalReports)
    {
        NextValueTarget target;
        OsXmlNode part = a_list.GetFirstChild();
        while (part && ApplyListElement(part, &target, a_additionalReports)) {
            part = part.Next();
        }
        return !part;
    }
    bool ApplyListElement(const OsXmlNode& a_element, NextValueTarget* a_target,
                          AdditionalReports* a_additionalReports)
    {
        const std::string text = a_element.Text();
        if (a_element.Name() == "id") {
            a_target->record = m_database.LookupLexicon(text.c_str());
            return IsKeywordKnown(a_target->record, text);
        }
        if (a_element.Name() == "windowtag") {
            a_target->window = DbGetSetting(DB_ID_WINDOWBIN).FindValueNames(text);
            return IsKeywordKnown(a_target->window, text);
        }
        return a_element.Name() != "value" ||
               SetValueInWindow(std::exchange(*a_target, {}), text, a_additionalReports);
    }
    static bool IsKeywordKnown(const void* a_foundRecord, const std::string& a_keyword)
    {
        if (a_foundRecord == nullptr) {
            OS_LOG_ERROR("pdblookup2 is NULL <%s>", a_keyword.c_str());
        }
        return a_foundRecord != nullptr;
    }
    bool SetValueInWindow(const NextValueTarget& a_target, const std::string& a_value,
                          AdditionalReports* a_additionalReports)
    {
        if (a_target.record == nullptr || a_target.window == nullptr) {
            OS_LOG_SEVERE("The <id> and <windowtag> are required for every set value");
            return false;
        }
        const int window = a_target.window->value;
        const DbSetting setting =
            DbGetSetting(a_target.record->id, DbGetBin(window), DbGetWindow(window));
        if (!setting) {
            OS_LOG_DEBUG("hdbdatum is NULL <%d>", a_target.record->id);
            return true; // this camera doesn't have the setting
        }
        a_additionalReports->isAll =
            a_additionalReports->isAll || DrvUiContainsSetting(s_farReaching, setting);
        if (DrvUiContainsSetting(CDrvUiReports::ms_reportedForAllCameras, setting)) {
            a_additionalReports->ofAllCameras.insert(setting->GetId());
        }
        const std::optional<DrvUiValue> value = DrvUiValue::Read(setting, a_value);
        return value && value->StoreInSettingAndLinkedCameras(m_database, m_device, setting);
    }

    bool m_areUpdatesSuspended = false;
};

static constexpr DrvUiCommand s_commands[] = {
    {"set", DrvUiCallHandler<&DrvUiSetCommands::SetValue>},
    {"setvalue", DrvUiCallHandler<&DrvUiSetCommands::SetValue>},
    {"setvaluelist", DrvUiCallHandler<&DrvUiSetCommands::SetValueList>},
    {"updateresume", DrvUiCallHandler<&DrvUiSetCommands::ResumeUpdates>},
    {"updatesuspend", DrvUiCallHandler<&DrvUiSetCommands::SuspendUpdates>},
};
constexpr DrvUiCommandGroup g_drvUiSetCommands =
    DrvUiCreateCommandGroup<DrvUiSetCommands, s_commands>();
