// CDrvAssistant: lets the user decide what to do with a doubtful sheet, for example if two sheets
// may have been fed at once. A separate program, the assistant, shows the images of the sheet.

#pragma once

#include <string>
#include <vector>

#include "dev/dev_types.h"
#include "drv/window/drv_cdrvlink.h"

class CDatabase;
class CDev;

// Shows doubtful sheets in the assistant, and sends the user's answers to the scanner. If there is
// no assistant, the scanner gets the answer that it has proposed itself.
class CDrvAssistant : private DrvLinkOwner {
public:
    CDrvAssistant(CDatabase& a_database, CDev& a_device);
    ~CDrvAssistant() override;

    // Passes an image or a message from the scanner to the assistant if it belongs to a doubtful
    // sheet. Returns false if it is for the front end. Doesn't wait for the user's answer. For the
    // parameters, see DevDriverCallbacks::processRecord.
    bool InterceptOutputForAssistant(EDEVSTS a_status, const char* a_reportXml,
                                     const char* a_userActionXml);

    // Allows this object to start the assistant. Call this when a scan begins.
    void ScanBegin();
    // Ends the assistant. Call this when a scan ends.
    void ScanEnd();
    // Call this when the answer to a question is sent to the scanner. Ends the assistant if the
    // configuration requires a new one for each question (DB_CFGTAG_FORCE_DRIVER_ASSISTANT_BOUNCE).
    void Bounce();

private:
    // What has happened to the doubtful sheet so far.
    enum class SheetProgress {
        NOTHING,
        IMAGES,   // the assistant is receiving the images of the sheet
        SHEET,    // the assistant has received all images of the sheet
        QUESTION, // the assistant asks the user what to do with the sheet
        ANSWERED  // the question has been answered
    };
    // What has to be done after m_lock has been released: images to release, and an answer to send
    // to the scanner.
    struct DeferredActions {
        std::vector<std::string> images; // no longer needed by the assistant
        std::string answerToScanner;
    };

    bool IsModelKnown() override;
    void OnProgramConnected() override;
    void ExecuteQueuedTask(const DrvLinkTask& a_task) override;
    void OnProgramEnded() override;
    std::string GetPeriodicMessageToProgram() override;
    unsigned GetPeriodicMessageIntervalMs() override;

    static bool IsAssistantEnabled();
    void StartProgram();
    void StopProgram();

    bool IsOutputForFrontEnd(EDEVSTS a_status, bool a_hasUserAction);
    void AnnounceDoubtfulSheetOnce(const std::string& a_proposedAction) OS_REQUIRES(m_lock);
    void AskUserAboutSheet(const std::string& a_proposedAction, DeferredActions* a_deferredActions)
        OS_REQUIRES(m_lock);
    void SendToProgramOrQueue(std::string a_messageXml) OS_REQUIRES(m_lock);
    void ExecuteDeferredActions(const DeferredActions& a_actions);

    void ReplyWithModelAndLabels(const OsXmlNode& a_command);
    void SendQueuedMessagesToProgram(const OsXmlNode& a_command);
    void DiscardShownImage(const OsXmlNode& a_command);
    void HandleUserAnswer(const OsXmlNode& a_command);

    CDatabase& m_database;
    CDev& m_device;

    OsMutex m_startLock;
    bool m_isAssistantStartAllowed OS_GUARDED_BY(m_startLock) = false;

    OsMutex m_lock;
    SheetProgress m_sheetProgress OS_GUARDED_BY(m_lock) = SheetProgress::NOTHING;
    bool m_hasProgram OS_GUARDED_BY(m_lock) = false;
    bool m_isReady OS_GUARDED_BY(m_lock) = false;
    // XML elements for the assistant, which are sent when it is ready.
    std::vector<std::string> m_queuedMessages OS_GUARDED_BY(m_lock);
    std::vector<std::string> m_shownImages OS_GUARDED_BY(m_lock); // shown by the assistant
    std::string m_proposedAnswer OS_GUARDED_BY(m_lock); // the scanner's answer to the open question

    CDrvLink m_link; // declared last: its threads use the other members
};
