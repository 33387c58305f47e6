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
bool CDriver::DeleteOldPages()
{
    DevDropCallerFolders();
    const std::string pages = DevCallerFolder() + "/tmp*.pdf";
    // This fails if there are no such files.
    std::ignore = COsFile::Delete(pages.c_str(), OS_FILETYPE_FILE, OS_BOOL_FALSE, true);
    if (COsFile::Exists(pages.c_str())) {
        OS_LOG_ERROR("CDriver::ScanBegin: failed to delete <%s>, returning busy...", pages.c_str());
        return false;
    }
    return true;
}

EOSSTS CDriver::ScanBegin(EDRVSCANTYPE a_kind, bool a_isFlatbedRestart)
{
    m_hasImage = false;
    m_kept.reset();
    m_untold.reset();
    if (!a_isFlatbedRestart) { // otherwise, the scan from the feeder continues
        m_encryptedPages = 0;
        m_device.Scan().ResetStatistics();
        if (!DeleteOldPages()) {
            Answer("busy");
            return OS_STS_DEVICEBUSY;
        }
    }

    const bool isPreview = a_kind == DRV_SCANTYPE_PREVIEW;
    if (!isPreview) {
        m_database.NotifyResetAll();
    }
    m_flatbed.End();
    m_device.Scan().End();
    DbAt(DB_ID_PREVIEWMODE)
        .Try(isPreview ? DB_ID_PREVIEWMODE_ENUM_TRUE : DB_ID_PREVIEWMODE_ENUM_FALSE);
    if (a_kind == DRV_SCANTYPE_SCAN) {
        m_assistant.ScanBegin();
        // A scan that learns dropout colors doesn't continue on the flatbed.
        if (!CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
            m_flatbed.Allow();
        }
    }
    m_gui.BeginScan();

    const EDEVSTS status = StartScan(a_isFlatbedRestart);
    if (status == DEV_STS_SUCCESS) {
        return OS_STS_SUCCESS;
    }
    Answer(CDev::GetLexiconStatus(status));
    m_gui.EndScan();
    ScanEnd();
    if (status != DEV_STS_CANCEL) {
        const std::string text = m_database.LabelGet("messageerror", "failed to start scan...");
        m_gui.Start();
        m_gui.Tell({.dialog = DEV_DLG_MESSAGE,
                    .message = DEV_MSG_ERROR,
                    .text = text,
                    .buttons = DEV_BUTTONS_OK});
    }
    return status == DEV_STS_CANCEL ? OS_STS_CANCELLED : OS_STS_FAILED;
}

EOSSTS CDriver::ScanFromWindow()
{
    const EOSSTS status = ScanBegin(DRV_SCANTYPE_SCAN);
    if (status == OS_STS_SUCCESS) {
        m_fsm.ScanFromWindow();
    }
    return status;
}

// Sends the settings to the scanner and starts the scan. The user may cancel both.
EDEVSTS CDriver::StartScan(bool a_isFlatbedRestart)
{
    EDEVSTS status = m_device.SetAttributes(false, a_isFlatbedRestart);
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("SetAttributes failed...%d", status);
        return status;
    }
    if (!m_gui.IsCanceled()) {
        status = m_device.Scan().Begin();
    }
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("ScanBegin failed...%d", status);
        return status;
    }
    if (m_gui.IsCanceled()) {
        OS_LOG_DEBUG("Cancel detected...");
        return DEV_STS_CANCEL;
    }
    return DEV_STS_SUCCESS;
}

// ---- End of a scan

void CDriver::ScanEnd()
{
    m_flatbed.End();
    m_assistant.ScanEnd();
    m_device.Scan().End();
    DbAt(DB_ID_PREVIEWIMAGEACQUIRE).Try(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
    m_gui.ForgetScan();
}

void CDriver::LetGoOfScanner()
{
    // If the settings window has locked the scanner, the scanner remains locked until the window is
    // closed. IsShowWanted is already true while the window is being opened.
    if (!m_windowHasScanner || !m_gui.IsShowWanted()) {
        m_device.ResourceEnd();
    }
}

void CDriver::FinishScan()
{
    ScanEnd();
    if (m_fsm.GetCurrentState() == DRV_STATE_SCAN) {
        // The encryption profile only applies to a single scan. If no scan was running, the profile
        // is kept for the next scan.
        m_database.SetEncryptionProfile("");
    }
    m_gui.UpdateValues();
    if (!m_gui.IsVisible() || m_device.Events().IsOnline()) {
        m_gui.Clear(DEV_DLG_SCANNING);
    }
    LetGoOfScanner();
    m_device.Events().AllowImages(false);
}

// ---- Output

EDEVSTS CDriver::GetOutput(DevOutput* a_output)
{
    if (const EDEVSTS transition = m_flatbed.GetTransitionStatus(); transition != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("Returning FbAfterAdf status...%d", transition);
        return transition;
    }
    if (m_untold) {
        return IsAskingUser() ? DEV_STS_NOIMAGEAVAILABLE : *std::exchange(m_untold, {});
    }
    EDEVSTS status = DEV_STS_SUCCESS;
    if (m_kept) {
        *a_output = std::move(*m_kept);
        m_kept.reset();
    } else {
        status = m_device.Scan().GetOutput(a_output);
    }
    switch (status) {
    case DEV_STS_SUCCESS:
        return HandOut(a_output);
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
        return EndOfPaper(status);
    case DEV_STS_DOUBLEDOCUMENT:
        return TellUser(status, DEV_MSG_MULTIFEED);
    case DEV_STS_PAPERJAM:
        return TellUser(status, DEV_MSG_PAPERJAM);
    case DEV_STS_LOWMEMORY:
        return TellUserOnce(status, "Not enough memory...", "messagelowmemory");
    case DEV_STS_PROCESSERROR:
        return TellUserOnce(status, "Mirel error...", "messageerror");
    case DEV_STS_USERINPUT:
        m_assistant.Bounce();
        std::ignore = m_device.Scan().PushInput(a_output->text.c_str()); // errors are logged
        return DEV_STS_NOIMAGEAVAILABLE;
    default:
        return TellUser(status, DEV_MSG_FAIL, "messageerror");
    }
}

// Returns the image in *a_output to the front end. If the scan requires encrypted copies, the copy
// is written first. If that fails, the image is stored in m_kept, and the next call of GetOutput
// tries again. The front end therefore never gets an image without its encrypted copy.
EDEVSTS CDriver::HandOut(DevOutput* a_output)
{
    m_kept = std::move(*a_output);
    const std::string profile = m_database.GetEncryptionProfile();
    const EDEVSTS status = profile.empty() ? DEV_STS_SUCCESS : WriteEncrypted(*m_kept, profile);
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    *a_output = std::move(*m_kept);
    m_kept.reset();
    m_hasImage = true;
    return DEV_STS_SUCCESS;
}

// Writes an encrypted copy of the image to a file. Returns DEV_STS_BUSY if the disk or the memory
// is full, so that the front end tries again. Returns DEV_STS_FAIL for permanent errors, such as a
// missing certificate.
EDEVSTS CDriver::WriteEncrypted(const DevOutput& a_image, const std::string& a_profile)
{
    std::array<char, 16> name;
    std::snprintf(name.data(), name.size(), "tmp%08d.pdf", m_encryptedPages);
    const std::string path = DevCallerFile(name.data());
    OS_LOG_DEBUG("encrypted page <%s>", path.c_str());
    const OsShortage shortage;
    COsImage image;
    image.SetMetadata(
        DrvTwainDirectMetadata(a_image, m_database.GetScanSource() == DB_SCANSOURCE_FLATBED, true));
    constexpr bool isTemporary = false;
    constexpr bool keepsMapped = false;
    constexpr bool goesThroughFile = false;
    constexpr bool embedsIccProfile = true;
    constexpr bool signsAsConfigured = true;
    const EOSSTS status =
        image.Create(path.c_str(), a_image.text.c_str(), isTemporary, keepsMapped,
                     OS_IMAGEFILEFORMAT_PDFRASTER, OS_IMAGEMULTIPAGE_NONE, goesThroughFile,
                     embedsIccProfile, 0, nullptr, nullptr, a_profile.c_str(), signsAsConfigured);
    if (status == OS_STS_SUCCESS) {
        ++m_encryptedPages;
        return DEV_STS_SUCCESS;
    }
    const bool isFull = status == OS_STS_IOERROR || shortage.HasBeen();
    OS_LOG_ERROR("CDriver::GetOutput: create PDF/raster file failed <%s>, returning %s...",
                 path.c_str(), isFull ? "busy" : "fail");
    return isFull ? DEV_STS_BUSY : DEV_STS_FAIL;
}

// Returns the status for the front end when the feeder is empty. The scan may continue on the
// flatbed. If there was no image at all, the user gets a message, and front ends that support it
// get the status DEV_STS_NOMEDIA.
EDEVSTS CDriver::EndOfPaper(EDEVSTS a_status)
{
    if (a_status == DEV_STS_ENDOFJOB && m_hasImage && m_flatbed.CheckScanFbAfterAdf()) {
        m_flatbed.Start(true);
    }
    if (const EDEVSTS transition = m_flatbed.GetTransitionStatus(); transition != DEV_STS_SUCCESS) {
        return transition;
    }
    if (m_hasImage || m_device.Scan().HasDiscardedBlank() || NeedRescanFromFlatbed()) {
        return a_status;
    }
    const bool isNamed = m_database.Config().GetNumber("usenomedia") != 0;
    return TellUser(isNamed ? DEV_STS_NOMEDIA : a_status, DEV_MSG_NOPAPER);
}

bool CDriver::NeedRescanFromFlatbed()
{
    const auto has = [this](const char* a_key) { return m_database.Config().Exists(a_key); };
    const bool isWaitingForPaper = has("paperdetectable") && !has("prompttostart");
    return has("modeldirectoryflatbed") && !isWaitingForPaper &&
           DbAt(DB_ID_PAPERSOURCE).Number() == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED &&
           DbAt(DB_ID_INPUTDOCUMENT).Number() != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR &&
           !CDatabase::TestDbState(DB_STATE_FLATBEDSCAN) &&
           !CDatabase::TestDbState(DB_STATE_COLORLEARNING) &&
           !CDatabase::TestDbState(DB_STATE_ECDOLEARNING) && !m_hasImage &&
           !m_device.Scan().HasDiscardedBlank();
}

// ---- Messages to the user

bool CDriver::IsTellingUser()
{
    if (CDatabase::TestDbState(DB_STATE_COLORLEARNING) || m_gui.IsLearningColor() ||
        (!m_gui.IsShowWanted() && DbAt(DB_ID_INDICATORS).Number() != DB_ID_INDICATORS_ENUM_TRUE)) {
        return false;
    }
    const DbSetting mode = DbAt(DB_ID_INDICATORSMODE);
    return !mode || mode.Offers(DB_ID_INDICATORSMODE_ENUM_INFO) ||
           mode.Offers(DB_ID_INDICATORSMODE_ENUM_ERROR);
}

// Shows a message to the user, and returns the status for the front end. Doesn't wait for the user,
// because the front end may have only one thread. Instead, GetOutput returns
// DEV_STS_NOIMAGEAVAILABLE until the user has closed the message, and then a_status.
EDEVSTS CDriver::TellUser(EDEVSTS a_status, EDEVMSG a_message, const char* a_label)
{
    if (!IsTellingUser()) {
        return a_status;
    }
    const std::string text =
        a_label == nullptr ? ""
                           : m_database.LabelGet(a_label, (std::string(a_label) + "...").c_str());
    if (!m_gui.Tell({.dialog = DEV_DLG_SCANNING,
                     .message = a_message,
                     .text = text,
                     .buttons = DEV_BUTTONS_OK})) {
        return a_status; // the message can't be shown
    }
    m_untold = a_status;
    return DEV_STS_NOIMAGEAVAILABLE;
}

// Like TellUser, but shows only one message per scan. Use this for errors that many images of a
// scan may have.
EDEVSTS CDriver::TellUserOnce(EDEVSTS a_status, const char* a_error, const char* a_label)
{
    if (m_gui.HasTold()) {
        return a_status;
    }
    m_device.Messages().SetLastError(a_error);
    return TellUser(a_status, DEV_MSG_FAIL, a_label);
}
