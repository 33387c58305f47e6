// Registers this computer with a scanner. The scanner's panel then shows the buttons of this
// computer.
//
// When a user sets up a scanner, this computer is paired with the scanner. The setup program and
// this code then exchange files: the program provides the names or addresses that the user has
// entered, and learns whether the scanner accepts this computer.

#include <cstring>
#include <fcntl.h>
#include <strings.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_costime.h"
#include "os/base/os_openfile.h"
#include "os/device/os_devicebusy.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_jsontext.h"
#include "os/file/os_ownedfile.h"
#include "os/file/os_tidy.h"
#include "os/network/os_cosusbhttpimpl.h"
#include "os/network/os_panelbuttons.h"

static bool IsSetupWizardRunning() { return OsIsInstallerRunning(1, nullptr); }

// Writes the outcome of a pairing to a file for the setup program. If the file already contains an
// outcome, it is kept.
void COsUsbHttpImpl::WritePairingResultForSetup(const char* a_pairingResult)
{
    const std::string file = GetModelFileInFilterFolder(".pistatus");
    if (!OsPathExists(GetModelFileInFilterFolder(".pifilterset")) || OsPathExists(file)) {
        return;
    }
    const EOSSTS status =
        COsFile::ReplaceFile(file.c_str(), a_pairingResult, std::strlen(a_pairingResult));
    OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: pistatus write %s: <%s>",
                 status == OS_STS_SUCCESS ? "ok" : "failed", a_pairingResult);
}

// Ends the registration of this computer with the scanner, whose panel then no longer shows the
// computer's buttons. If a_retriesWhileBusy is true, tries again while the scanner is busy.
EOSSTS COsUsbHttpImpl::SendUnregistration(bool a_retriesWhileBusy)
{
    OsWebReply reply;
    if (a_retriesWhileBusy && IsMonitorStopping()) {
        return OS_STS_SUCCESS;
    }
    do {
        if (reply.httpStatus == 429) {
            COsTime::Sleep(100);
        }
        reply = SendRequest("DELETE", "api/scanner/event?PCID=" + m_computerId, "",
                            a_retriesWhileBusy ? 2000 : 100);
    } while (a_retriesWhileBusy && reply.httpStatus == 429 && !IsMonitorStopping());
    OS_LOG_DEBUG("event>>> DeleteApiScannerEvent exit (%d)...", reply.httpStatus);

    switch (reply.httpStatus) {
    case 403:
        if (IsSetupWizardRunning()) {
            WritePairingResultForSetup("notowner");
        }
        return OS_STS_NOTOWNER;
    case 404:
    case 405:
        return OS_STS_SUCCESS; // the scanner had no registration to delete
    case 429:
        return a_retriesWhileBusy ? OS_STS_SUCCESS : OS_STS_FAILED;
    case 200:
        return OS_STS_SUCCESS;
    default:
        return a_retriesWhileBusy ? reply.status : OS_STS_FAILED;
    }
}

EOSSTS COsUsbHttpImpl::UnregisterComputerAtScanner(bool a_retriesWhileBusy,
                                                   bool a_takesRegistrationLock)
{
    OS_LOG_DEBUG("event>>> DeleteApiScannerEvent enter(%d,%d)...", a_retriesWhileBusy,
                 a_takesRegistrationLock);
    if (!a_retriesWhileBusy || !a_takesRegistrationLock) {
        return SendUnregistration(a_retriesWhileBusy);
    }
    const OsGuard guard(m_registrationLock);
    return SendUnregistration(a_retriesWhileBusy);
}

// Reads the file in which the setup program provides the data for pairing this computer with a
// scanner. If the program is setting up a scanner now, waits for this file. If the program isn't
// running, deletes the files that it has left behind.
//
// Returns false if the monitor is stopped in the meantime, otherwise true, even if there is no
// file.
bool COsUsbHttpImpl::ReadPairingFile(Pairing* a_pairing)
{
    const std::string idFile = GetModelFileInFilterFolder(".pi");
    const std::string markFile = GetModelFileInFilterFolder(".pifilterset");
    for (;; COsTime::Sleep(100)) {
        const bool isSetUp = IsSetupWizardRunning();
        if (!isSetUp && OsPathExists(idFile)) {
            OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: pi delete...<%s> (setupwizard "
                         "not running)",
                         idFile.c_str());
            OsDeleteFile(idFile);
        }
        // The scanner gets the text, so it must not come from a private file.
        const OsFd opened = OsOpenFile(idFile, O_RDONLY | O_NONBLOCK);
        const EOSSTS status =
            opened && !OsIsClosedSharedFile(idFile, opened)
                ? OsReadTextFile(OsGetPathOfFd(opened.Get()), 1000, &a_pairing->id)
                : OS_STS_FILENOTFOUND;
        a_pairing->isFound = status == OS_STS_SUCCESS;
        OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: pairingid read...%d <%s> <%s> (0 "
                     "means found, if pairingid is empty, it's usb)",
                     status, idFile.c_str(), a_pairing->id.c_str());
        if (!OsPathExists(markFile) || (isSetUp && a_pairing->isFound)) {
            return true;
        }
        if (!isSetUp && OsIsLockFileHeld(markFile)) {
            return true; // another process is pairing and needs the file
        }
        if (IsMonitorStopping()) {
            OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: abort, we're shutting down");
            return false;
        }
        if (!isSetUp) {
            OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: .pifilterset delete...<%s> "
                         "(setupwizard not running)",
                         markFile.c_str());
            if (COsFile::Delete(markFile.c_str(), OS_FILETYPE_FILE) != OS_STS_SUCCESS) {
                return true; // the file can't be deleted, but isn't needed either
            }
        }
    }
}

std::string COsUsbHttpImpl::CreateRegistrationJson(const Pairing& a_pairing,
                                                   const OsPanelButtons& a_buttons) const
{
    const std::string& buttons = a_buttons.eventButtons;
    const int job = buttons.empty() ? 0
                                    : COsMem::ChecksumInternet(buttons.data(),
                                                               static_cast<int>(buttons.size()));
    return "{\"EventType\":\"SetOcpButtons\"," +
           (a_pairing.isFound && !a_pairing.id.empty()
                ? OsJsonCreateStringMember("PairingId", a_pairing.id) + ","
                : "") +
           OsJsonCreateStringMember("PCID", m_computerId) + ",\"EventSeqNum\":\"0\"," +
           OsJsonCreateStringMember("DisplayString", a_buttons.displayString) + "," +
           OsJsonCreateStringMember("SecurityPin", a_buttons.securityPin) + "," +
           OsJsonCreateStringMember("JobInfoId", std::to_string(job)) + "," +
           OsJsonCreateStringMember("DisplayImage", a_buttons.displayImage) +
           (buttons.empty() ? "" : ",") + buttons + "}";
}

EOSSTS COsUsbHttpImpl::SendRegistration(const std::string& a_registrationJson)
{
    if (IsMonitorStopping()) {
        OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: exit monitor network...");
        return OS_STS_CANCELLED;
    }
    const OsWebReply reply = SendRequest("POST", "api/scanner/event", a_registrationJson, 10'000);
    if (IsMonitorStopping()) {
        OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: exit monitor network...");
        return OS_STS_CANCELLED;
    }
    const std::string url = GetBaseUrl() + "/api/scanner/event";
    const std::string shown = OsHidePin(a_registrationJson);
    if (reply.httpStatus == 403) {
        return OS_STS_NOTOWNER;
    }
    const EOSSTS status = reply.status != OS_STS_SUCCESS ? reply.status
                          : reply.httpStatus == 429      ? OS_STS_BUSY
                          : reply.httpStatus >= 400      ? OS_STS_FAILED
                                                         : OS_STS_SUCCESS;
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR(
            "event>>> COsUsbHttp::PostApiScannerEvent: WriteRead failed...POST %s <%d> <%s>",
            url.c_str(), status, shown.c_str());
        return status;
    }
    if (reply.text.empty()) {
        OS_LOG_ERROR(
            "event>>> COsUsbHttp::PostApiScannerEvent: WriteRead failed to get data...POST %s <%s>",
            url.c_str(), shown.c_str());
        return OS_STS_FAILED;
    }
    if (reply.text.find("<html>") != reply.text.npos) {
        OS_LOG_ERROR("event>>> COsUsbHttp::PostApiScannerEvent: WriteRead payload reports an "
                     "error...POST %s <%s> <%s>",
                     url.c_str(), shown.c_str(), reply.text.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

bool COsUsbHttpImpl::IsScannerSharedByComputers()
{
    const OsGuard guard(m_lock);
    return strcasecmp(m_userMode.c_str(), "MULTI") == 0;
}

// Registers this computer with the scanner (see COsUsbHttp::PostApiScannerEvent). The setup program
// gets the result only if this function sets *a_hasPairingResult to true.
EOSSTS COsUsbHttpImpl::RegisterButtons(const Pairing& a_pairing, bool a_sendsButtons,
                                       bool a_evenIfUnchanged, bool* a_hasPairingResult)
{
    const std::string file = GetModelFilePath("filters", ".buttons");
    std::string document;
    uid_t owner = 0;
    const EOSSTS status = OsReadFileAndOwner(file, 5000, &document, &owner);
    if (status != OS_STS_SUCCESS) {
        if (!a_pairing.isFound) {
            OS_LOG_DEBUG(
                "event>>> COsUsbHttp::PostApiScannerEvent: button file has gone AWOL...%d <%s>",
                status, file.c_str());
            OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: we don't have any buttons, "
                         "returning FILE_NOTFOUND...");
            return OS_STS_FILENOTFOUND;
        }
        if (IsScannerSharedByComputers()) {
            OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: we have a pairing id, but "
                         "we're multi-pc with no buttons, so just say we're okay, there is no "
                         "'registering' in this case...");
            *a_hasPairingResult = true;
            return OS_STS_FILENOTFOUND;
        }
        document = "<ocpbuttons></ocpbuttons>"; // completes the pairing without buttons
    }
    if (!a_pairing.isFound && !a_evenIfUnchanged && document == m_registeredButtons) {
        OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: COsMonitorCache::UpdateOcp(): "
                     "checksums match, we don't have any work to do...");
        return OS_STS_SUCCESS;
    }
    OsPanelButtons buttons;
    if (!OsReadPanelButtons(document, owner, GetLoggedInUserName(), m_maxButtons, &buttons)) {
        OS_LOG_ERROR("event>>> COsUsbHttp::PostApiScannerEvent: button file doesn't have good data "
                     "<%s> <%s>",
                     file.c_str(), "");
        return OS_STS_FILENOTFOUND;
    }
    if (!a_sendsButtons || buttons.eventButtons.empty()) {
        buttons = {};
    }
    *a_hasPairingResult = true;
    const EOSSTS posted = SendRegistration(CreateRegistrationJson(a_pairing, buttons));
    if (posted != OS_STS_SUCCESS) {
        return posted;
    }
    m_registeredButtons = document;
    if (status == OS_STS_SUCCESS && !m_isMonitoringReported) {
        m_isMonitoringReported = true;
        QueueEvent("{\"EventSeqNum\":\"skip\",\"Event\":\"monitoring\"}");
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttpImpl::RegisterComputerAtScanner(bool a_sendsButtons, bool a_evenIfUnchanged)
{
    OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent enter...");
    Pairing pairing;
    if (!ReadPairingFile(&pairing)) {
        return OS_STS_FILENOTFOUND;
    }
    const OsGuard guard(m_registrationLock);
    m_eventNumber = 0;
    bool isAsked = false;
    const EOSSTS status = RegisterButtons(pairing, a_sendsButtons, a_evenIfUnchanged, &isAsked);
    if (isAsked && pairing.isFound && status != OS_STS_CANCELLED) {
        OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent blPairingIdFound...%d",
                     pairing.isFound);
        WritePairingResultForSetup(status == OS_STS_SUCCESS || status == OS_STS_FILENOTFOUND
                                       ? "success"
                                   : status == OS_STS_BUSY     ? "busy"
                                   : status == OS_STS_NOTOWNER ? "notowner"
                                                               : "fail");
    }
    OS_LOG_DEBUG("event>>> COsUsbHttp::PostApiScannerEvent: exit...%d", status);
    return status;
}
