// CDriver: scans, the output of their images, and messages to the user.

#include <array>
#include <cstdio>
#include <utility>

#include "dev/dev_callerfolder.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "drv/drv_cdriver.h"
#include "drv/twaindirect/drv_twaindirectmetadata.h"
#include "drv/window/drv_uimessages.h"
#include "os/file/os_cosfile.h"
#include "os/image/os_cosimage.h"

// ---- Start of a scan

// Deletes the encrypted copies of images that an earlier scan has written. Returns false if one of
// them can't be deleted.
bool CDriver::DeleteEncryptedImagesOfLastScan()
{
    DevDeleteOldFrontEndFolders();
    const std::string pages = DevFrontEndFolderPath() + "/tmp*.pdf";
    // Ignore the status, because Delete also fails if there are no encrypted copies.
    std::ignore = COsFile::Delete(pages.c_str(), OS_FILETYPE_FILE, OS_BOOL_FALSE, true);
    if (COsFile::Exists(pages.c_str())) {
        OS_LOG_ERROR("CDriver::ScanBegin: failed to delete <%s>, returning busy...", pages.c_str());
        return false;
    }
    return true;
}

EOSSTS CDriver::ScanBegin(EDRVSCANTYPE a_scanType, bool a_isFlatbedAfterFeeder)
{
    m_hasReturnedImage = false;
    m_pendingImage.reset();
    m_statusAfterMessage.reset();
    if (!a_isFlatbedAfterFeeder) { // otherwise, the scan from the feeder continues
        m_encryptedCopyCount = 0;
        m_device.Scan().ResetStatistics();
        if (!DeleteEncryptedImagesOfLastScan()) {
            WriteStatusReply("busy");
            return OS_STS_DEVICEBUSY;
        }
    }

    const bool isPreview = a_scanType == DRV_SCANTYPE_PREVIEW;
    if (!isPreview) {
        m_database.NotifyResetAll();
    }
    m_flatbedContinuation.StopThreadAndWait();
    m_device.Scan().End();
    DbGetSetting(DB_ID_PREVIEWMODE)
        .SetIfSupported(isPreview ? DB_ID_PREVIEWMODE_ENUM_TRUE : DB_ID_PREVIEWMODE_ENUM_FALSE);
    if (a_scanType == DRV_SCANTYPE_SCAN) {
        m_assistant.ScanBegin();
        // A scan that learns custom colors doesn't continue on the flatbed.
        if (!CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
            m_flatbedContinuation.AllowNextFlatbedScan();
        }
    }
    m_gui.ShowScanProgress();

    const EDEVSTS status = SendSettingsAndStartScan(a_isFlatbedAfterFeeder);
    if (status == DEV_STS_SUCCESS) {
        return OS_STS_SUCCESS;
    }
    WriteStatusReply(CDev::GetLexiconStatus(status));
    m_gui.HideScanProgress();
    ScanEnd();
    if (status != DEV_STS_CANCEL) {
        const std::string text = m_database.LabelGet("messageerror", "failed to start scan...");
        m_gui.Start();
        m_gui.TryShowUserMessage({.dialog = DEV_DLG_MESSAGE,
                                  .message = DEV_MSG_ERROR,
                                  .text = text,
                                  .buttons = DEV_BUTTONS_OK});
    }
    return status == DEV_STS_CANCEL ? OS_STS_CANCELLED : OS_STS_FAILED;
}

EOSSTS CDriver::StartScanFromSettingsWindow()
{
    const EOSSTS status = ScanBegin(DRV_SCANTYPE_SCAN);
    if (status == OS_STS_SUCCESS) {
        m_fsm.EnterScanState();
    }
    return status;
}

// Sends the settings to the scanner and starts the scan. The user may cancel both.
EDEVSTS CDriver::SendSettingsAndStartScan(bool a_isFlatbedAfterFeeder)
{
    EDEVSTS status = m_device.SetAttributes(false, a_isFlatbedAfterFeeder);
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("SetAttributes failed...%d", status);
        return status;
    }
    if (!m_gui.IsScanCanceled()) {
        status = m_device.Scan().Begin();
    }
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("ScanBegin failed...%d", status);
        return status;
    }
    if (m_gui.IsScanCanceled()) {
        OS_LOG_DEBUG("Cancel detected...");
        return DEV_STS_CANCEL;
    }
    return DEV_STS_SUCCESS;
}

// ---- End of a scan

void CDriver::ScanEnd()
{
    m_flatbedContinuation.StopThreadAndWait();
    m_assistant.ScanEnd();
    m_device.Scan().End();
    DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).SetIfSupported(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
    m_gui.ResetCancelAndErrorFlags();
}

void CDriver::ReleaseScannerAfterScan()
{
    // Keep the scanner locked while the settings window needs it.
    if (!m_isLockedBySettingsWindow || !m_gui.IsSettingsWindowRequested()) {
        m_device.ResourceEnd();
    }
}

void CDriver::EndScanAndReleaseScanner()
{
    ScanEnd();
    // The encryption profile only applies to a single scan. If there was no scan yet, keep the
    // profile for the next one.
    if (m_fsm.GetCurrentState() == DRV_STATE_SCAN) {
        m_database.SetEncryptionProfile("");
    }
    m_gui.SendChangedSettingsToWindow();
    if (!m_gui.IsVisible() || m_device.Events().IsOnline()) {
        m_gui.CloseDialog(DEV_DLG_SCANNING);
    }
    ReleaseScannerAfterScan();
    m_device.Events().SetImageEventsAllowed(false);
}

// ---- Output

EDEVSTS CDriver::GetOutput(DevScanOutput* a_output)
{
    if (const EDEVSTS transition = m_flatbedContinuation.GetTransitionStatus();
        transition != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("Returning FbAfterAdf status...%d", transition);
        return transition;
    }
    if (m_statusAfterMessage) {
        return IsAskingUser() ? DEV_STS_NOIMAGEAVAILABLE : *std::exchange(m_statusAfterMessage, {});
    }
    EDEVSTS status = DEV_STS_SUCCESS;
    if (m_pendingImage) {
        *a_output = std::move(*m_pendingImage);
        m_pendingImage.reset();
    } else {
        status = m_device.Scan().GetOutput(a_output);
    }
    switch (status) {
    case DEV_STS_SUCCESS:
        return ReturnImageToFrontEnd(a_output);
    case DEV_STS_BUSY:
        return DEV_STS_NOIMAGEAVAILABLE;
    case DEV_STS_NOIMAGEAVAILABLE:
    case DEV_STS_CANCEL:
    case DEV_STS_COVEROPEN:
    case DEV_STS_DISCONNECTED:
    case DEV_STS_ECDOCUSTOMLEARNFAIL:
    case DEV_STS_ENDOFSHEET:
        return status;
    case DEV_STS_ENDOFJOB:
    case DEV_STS_NOMEDIA:
        return HandleEmptyFeeder(status);
    case DEV_STS_DOUBLEDOCUMENT:
        return ShowMessageToUser(status, DEV_MSG_MULTIFEED);
    case DEV_STS_PAPERJAM:
        return ShowMessageToUser(status, DEV_MSG_PAPERJAM);
    case DEV_STS_LOWMEMORY:
        return ShowMessageToUserOncePerScan(status, "Not enough memory...", "messagelowmemory");
    case DEV_STS_PROCESSERROR:
        return ShowMessageToUserOncePerScan(status, "Mirel error...", "messageerror");
    case DEV_STS_USERINPUT:
        m_assistant.Bounce();
        // Errors are logged.
        std::ignore = m_device.Scan().SendUserAnswerToScanner(a_output->text.c_str());
        return DEV_STS_NOIMAGEAVAILABLE;
    default:
        return ShowMessageToUser(status, DEV_MSG_FAIL, "messageerror");
    }
}

// Returns the image in *a_output to the front end. If the scan requires an encrypted copy, writes
// the copy first. If that fails, the next call of GetOutput tries again.
EDEVSTS CDriver::ReturnImageToFrontEnd(DevScanOutput* a_output)
{
    m_pendingImage = std::move(*a_output);
    const std::string profile = m_database.GetEncryptionProfile();
    const EDEVSTS status =
        profile.empty() ? DEV_STS_SUCCESS : WriteEncryptedCopy(*m_pendingImage, profile);
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    *a_output = std::move(*m_pendingImage);
    m_pendingImage.reset();
    m_hasReturnedImage = true;
    return DEV_STS_SUCCESS;
}

// Writes an encrypted copy of the image to a file. Returns DEV_STS_BUSY for errors after which the
// front end should try again, such as a full disk, and DEV_STS_FAIL for others.
EDEVSTS CDriver::WriteEncryptedCopy(const DevScanOutput& a_image,
                                    const std::string& a_encryptionProfile)
{
    std::array<char, 16> name;
    std::snprintf(name.data(), name.size(), "tmp%08d.pdf", m_encryptedCopyCount);
    const std::string path = DevFrontEndFilePath(name.data());
    OS_LOG_DEBUG("encrypted page <%s>", path.c_str());
    const OsMemoryShortageDetector shortage;
    COsImage image;
    image.SetMetadata(DrvCreateTwainDirectMetadata(
        a_image, m_database.GetScanSource() == DB_SCANSOURCE_FLATBED, true));
    constexpr bool isTemporary = false;
    constexpr bool keepsMapped = false;
    constexpr bool skipsHeaderCheck = false;
    constexpr bool embedsIccProfile = true;
    constexpr bool signsAsConfigured = true;
    const EOSSTS status = image.Create(path.c_str(), a_image.text.c_str(), isTemporary, keepsMapped,
                                       OS_IMAGEFILEFORMAT_PDFRASTER, OS_IMAGEMULTIPAGE_NONE,
                                       skipsHeaderCheck, embedsIccProfile, 0, nullptr, nullptr,
                                       a_encryptionProfile.c_str(), signsAsConfigured);
    if (status == OS_STS_SUCCESS) {
        ++m_encryptedCopyCount;
        return DEV_STS_SUCCESS;
    }
    const bool isFull = status == OS_STS_IOERROR || shortage.HasOccurred();
    OS_LOG_ERROR("CDriver::GetOutput: create PDF/raster file failed <%s>, returning %s...",
                 path.c_str(), isFull ? "busy" : "fail");
    return isFull ? DEV_STS_BUSY : DEV_STS_FAIL;
}

// Handles an empty feeder, and returns the status for the front end. May continue the scan on the
// flatbed, or tell the user that there is no paper.
EDEVSTS CDriver::HandleEmptyFeeder(EDEVSTS a_feederStatus)
{
    if (a_feederStatus == DEV_STS_ENDOFJOB && m_hasReturnedImage &&
        m_flatbedContinuation.CheckScanFbAfterAdf()) {
        m_flatbedContinuation.Start(true);
    }
    if (const EDEVSTS transition = m_flatbedContinuation.GetTransitionStatus();
        transition != DEV_STS_SUCCESS) {
        return transition;
    }
    if (m_hasReturnedImage || m_device.Scan().HasDiscardedBlankImage() || NeedRescanFromFlatbed()) {
        return a_feederStatus;
    }
    const bool isNamed = m_database.Config().GetNumber("usenomedia") != 0;
    return ShowMessageToUser(isNamed ? DEV_STS_NOMEDIA : a_feederStatus, DEV_MSG_NOPAPER);
}

bool CDriver::NeedRescanFromFlatbed()
{
    const auto has = [this](const char* a_key) { return m_database.Config().Exists(a_key); };
    const bool isWaitingForPaper = has("paperdetectable") && !has("prompttostart");
    return has("modeldirectoryflatbed") && !isWaitingForPaper &&
           DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED &&
           CDatabase::CanScanFromFlatbed() && !CDatabase::TestDbState(DB_STATE_FLATBEDSCAN) &&
           !CDatabase::TestDbState(DB_STATE_COLORLEARNING) &&
           !CDatabase::TestDbState(DB_STATE_ECDOLEARNING) && !m_hasReturnedImage &&
           !m_device.Scan().HasDiscardedBlankImage();
}

// ---- Messages to the user

bool CDriver::AreUserMessagesEnabled()
{
    if (CDatabase::TestDbState(DB_STATE_COLORLEARNING) || m_gui.IsLearningCustomColor() ||
        (!m_gui.IsSettingsWindowRequested() &&
         DbGetSetting(DB_ID_INDICATORS).GetNumber() != DB_ID_INDICATORS_ENUM_TRUE)) {
        return false;
    }
    const DbSetting mode = DbGetSetting(DB_ID_INDICATORSMODE);
    return !mode || mode.ListContains(DB_ID_INDICATORSMODE_ENUM_INFO) ||
           mode.ListContains(DB_ID_INDICATORSMODE_ENUM_ERROR);
}

// Shows a message to the user without waiting, and returns the status for the front end. GetOutput
// returns DEV_STS_NOIMAGEAVAILABLE until the user has closed the message, and then
// a_statusAfterMessage.
EDEVSTS CDriver::ShowMessageToUser(EDEVSTS a_statusAfterMessage, EDEVMSG a_message,
                                   const char* a_labelName)
{
    if (!AreUserMessagesEnabled()) {
        return a_statusAfterMessage;
    }
    const std::string text =
        a_labelName == nullptr
            ? ""
            : m_database.LabelGet(a_labelName, (std::string(a_labelName) + "...").c_str());
    if (!m_gui.TryShowUserMessage({.dialog = DEV_DLG_SCANNING,
                                   .message = a_message,
                                   .text = text,
                                   .buttons = DEV_BUTTONS_OK})) {
        return a_statusAfterMessage; // the message can't be shown
    }
    m_statusAfterMessage = a_statusAfterMessage;
    return DEV_STS_NOIMAGEAVAILABLE;
}

// Like ShowMessageToUser, for errors that many images of a scan may have. Avoids a message for each
// image.
EDEVSTS CDriver::ShowMessageToUserOncePerScan(EDEVSTS a_statusAfterMessage, const char* a_errorText,
                                              const char* a_labelName)
{
    if (m_gui.MarkErrorShownAndGetPrevious()) {
        return a_statusAfterMessage;
    }
    m_device.Messages().SetLastError(a_errorText);
    return ShowMessageToUser(a_statusAfterMessage, DEV_MSG_FAIL, a_labelName);
}
