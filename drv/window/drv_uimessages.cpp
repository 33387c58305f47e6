// CDrvUiMessages: sends messages and questions to the settings window's program, and receives the
// user's answers.

#include "drv/window/drv_uimessages.h"

#include "db/core/db_cdatabase.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "drv/window/drv_uimessagestext.h"
#include "os/base/os_coslog.h"

// Passes messages on to the program as soon as it is ready and queues them before that. Send
// filters a message by what the user wants to see, creates its text, and lets ShowInDialog send or
// queue it. A question is an object shared by the asking thread and m_question; CloseQuestion
// stores the answer and wakes the waiting threads. The lock m_lock guards the queue, the set of
// open dialogs, the question and the two state flags. It is held here until the queue is sent, so
// that newer messages can't overtake older ones.
void CDrvUiMessages::OnProgramReady()
{
    const OsGuard guard(m_lock);
    m_isReady = true;
    for (auto& [dialog, elements] : std::exchange(m_queuedMessages, {})) {
        m_gui.SendToProgram(std::move(elements));
    }
    m_gui.isProgramReady = true;
}

void CDrvUiMessages::OnProgramExited()
{
    const OsGuard guard(m_lock);
    m_hasProgramExited = true;
    m_queuedMessages.clear();
    // Nobody can answer any more, so an open question is cancelled. Without this, a thread in
    // WaitForAnswer would wait forever.
    CloseQuestion(DB_INFOBUTTON_CANCEL);
}

// ---- Messages

// Returns the kinds of messages that the user wants to see now, as a combination of DRVUIWANTED
// flags.
unsigned CDrvUiMessages::GetMessageKindsToShow(EDEVDLG a_dialog, bool a_isQuestion) const
{
    const bool isVisible = m_gui.isVisible;
    const bool isPreview =
        DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    const bool isOfPaper =
        DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).GetNumber() == DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE;
    const bool isOn = DbGetSetting(DB_ID_INDICATORS).GetNumber() == DB_ID_INDICATORS_ENUM_TRUE;
    const DbSetting kinds = DbGetSetting(DB_ID_INDICATORSMODE);

    unsigned wanted = DRV_UIWANTED_ALWAYS | (isVisible ? DRV_UIWANTED_WINDOW : DRV_UIWANTED_NEVER);
    // Any of these conditions turns on all kinds, regardless of the list in DB_ID_INDICATORSMODE.
    // A preview alone isn't enough: it must acquire an image, or the message must be a question.
    if (m_gui.isSettingsWindowRequested || m_gui.isCommandFromWindowRunning ||
        (isPreview && (isOfPaper || a_isQuestion)) ||
        (isOn && kinds.ListContains(DB_ID_INDICATORSMODE_ENUM_INFO)) ||
        a_dialog == DEV_DLG_CALIBRATE) {
        return wanted | DRV_UIWANTED_ALL |
               (isPreview && !isOfPaper ? DRV_UIWANTED_NEVER : DRV_UIWANTED_SCAN);
    }
    const bool isWatched = isVisible || isOn;
    const bool isWarmup = isWatched || DbGetSetting(DB_ID_INDICATORSWARMUP).GetNumber() ==
                                           DB_ID_INDICATORSWARMUP_ENUM_TRUE;
    // Adds the bits only if the condition holds and the user's list contains the kind. For
    // example, with a hidden window, indicators off and only the warmup setting on, a list of
    // ERROR and WARMUP adds the bits for WARMUP and INDICATOR but not ERROR.
    const auto add = [&](bool a_isWatched, int a_kind, unsigned a_bits) {
        wanted |= a_isWatched && kinds.ListContains(a_kind) ? a_bits : 0;
    };
    add(isWatched, DB_ID_INDICATORSMODE_ENUM_ERROR, DRV_UIWANTED_ERROR);
    add(isWarmup, DB_ID_INDICATORSMODE_ENUM_WARNING, DRV_UIWANTED_WARNING | DRV_UIWANTED_INDICATOR);
    add(isWarmup, DB_ID_INDICATORSMODE_ENUM_WARMUP, DRV_UIWANTED_WARMUP | DRV_UIWANTED_INDICATOR);
    return wanted;
}

// Returns true if the dialog stays open when its text changes. Plain messages are different: each
// one opens a new dialog.
static bool IsDialogReused(EDEVDLG a_dialog) { return a_dialog != DEV_DLG_MESSAGE; }

// Returns 1 only for an unknown message. A message that is filtered out or dropped also gives 0,
// so callers with a question must look at the question to learn whether it was opened.
int CDrvUiMessages::Send(const DrvUiMessage& a_message, const QuestionPtr& a_question)
{
    constexpr int refused = 1;
    const DrvUiMessageRow* const row = DrvUiFindMessageRow(a_message);
    if (row == nullptr) {
        OS_LOG_ERROR("Unrecognized a_edevmsg...%d", a_message.message);
        return refused;
    }
    const EDEVDLG dialog = a_message.dialog;
    const unsigned wanted = GetMessageKindsToShow(dialog, a_question != nullptr);
    const bool isWanted = (row->kindsThatShowMessage & wanted) != 0;
    if (row->kind == DrvUiMessageRow::CLEAR) {
        const OsGuard guard(m_lock);
        // DEV_MSG_CLEAR always closes an open dialog, even if messages have been turned off since
        // the dialog was opened.
        if (isWanted || (row->message == DEV_MSG_CLEAR && m_openDialogs.contains(dialog))) {
            Close(dialog);
        }
        return 0;
    }
    if (!isWanted || (row->message == DEV_MSG_DEVICEOFFLINE && m_gui.isQueryingSensors)) {
        return 0;
    }

    // Create the texts before m_lock is acquired, because creating them may wait for the database.
    std::string text = DrvUiCreateMessageElements(m_database, *row, a_message);
    std::string box;
    // This check is only a forecast, because m_lock isn't held while the text is created.
    // ShowInDialog checks again and drops the box if another thread has opened the dialog
    // meanwhile. The table must have a row for DEV_MSG_SHOW, since the result is dereferenced
    // directly.
    if (IsDialogReused(dialog) && (row->kindsThatOpenDialog & wanted) != 0 &&
        !IsDialogOpen(dialog)) {
        const DrvUiMessage show = {.dialog = dialog, .message = DEV_MSG_SHOW};
        box = DrvUiCreateMessageElements(m_database, *DrvUiFindMessageRow(show), show);
    }
    ShowInDialog(dialog, std::move(box), std::move(text), a_question);
    return 0;
}

void CDrvUiMessages::ShowInDialog(EDEVDLG a_dialog, std::string a_openDialogXml,
                                  std::string a_messageXml, const QuestionPtr& a_question)
{
    const OsGuard guard(m_lock);
    if (m_hasProgramExited) {
        return;
    }
    // Only one question can be open at a time. A second one isn't shown; its answer is set and
    // isOpen isn't, so waiting for it returns immediately.
    if (a_question != nullptr && IsQuestionOpen()) {
        a_question->answer = DB_INFOBUTTON_NONE;
        return;
    }
    if (IsDialogReused(a_dialog)) {
        if (IsQuestionOpen() && m_question->dialog == a_dialog) {
            CloseQuestion(DB_INFOBUTTON_CANCEL); // the new text replaces the question
        }
        // The member second is true only if the dialog wasn't in the set yet. The box must go out
        // before the text that belongs in it.
        if (m_openDialogs.insert(a_dialog).second && !a_openDialogXml.empty()) {
            SendOrQueueDialogMessage(a_dialog, std::move(a_openDialogXml));
        }
    }
    SendOrQueueDialogMessage(a_dialog, std::move(a_messageXml));
    if (a_question != nullptr) {
        // The question is registered under the same lock as the sending. An answer that arrives
        // very quickly has to wait in StoreUserAnswer until m_question is set.
        a_question->isOpen = true;
        m_question = a_question;
    }
}

int CDrvUiMessages::Show(const DrvUiMessage& a_message) { return Send(a_message, nullptr); }

bool CDrvUiMessages::IsDialogOpen(EDEVDLG a_dialog)
{
    const OsGuard guard(m_lock);
    return m_openDialogs.contains(a_dialog);
}

// The caller must hold m_lock. The dialog is stored with the text so that Close can remove queued
// messages of one dialog.
void CDrvUiMessages::SendOrQueueDialogMessage(EDEVDLG a_dialog, std::string a_messageXml)
{
    if (m_isReady) {
        m_gui.SendToProgram(std::move(a_messageXml));
    } else if (!m_hasProgramExited) {
        m_queuedMessages.emplace_back(a_dialog, std::move(a_messageXml));
    }
}

// The caller must hold m_lock. A question in this dialog is cancelled, and its queued messages are
// removed so that they don't appear once the program is ready. Before that, nothing has been sent
// and no closing element is needed.
void CDrvUiMessages::Close(EDEVDLG a_dialog)
{
    if (IsQuestionOpen() && m_question->dialog == a_dialog) {
        CloseQuestion(DB_INFOBUTTON_CANCEL);
    }
    m_openDialogs.erase(a_dialog);
    std::erase_if(m_queuedMessages, [&](const auto& a_box) { return a_box.first == a_dialog; });
    if (m_isReady) {
        m_gui.SendToProgram(DrvUiCreateCloseDialogElement(a_dialog));
    }
}

// ---- The settings window

void CDrvUiMessages::OpenSettingsWindow(EDEVMSG a_windowMode)
{
    const OsGuard guard(m_lock);
    SendOrQueueDialogMessage(DEV_DLG_UI,
                             DrvUiCreateSettingsWindowElement(a_windowMode, m_gui.isModal));
}

void CDrvUiMessages::CloseSettingsWindow()
{
    const OsGuard guard(m_lock);
    std::erase_if(m_queuedMessages, [](const auto& a_box) { return a_box.first == DEV_DLG_UI; });
    if (m_isReady) {
        m_gui.SendToProgram(DrvUiCreateSettingsWindowElement(DEV_MSG_UIDESTROY, false));
    }
}

// ---- Questions

bool CDrvUiMessages::ShowQuestion(const DrvUiMessage& a_message)
{
    const auto question = std::make_shared<Question>(Question{a_message.dialog});
    std::ignore = Send(a_message, question); // logs errors
    const OsGuard guard(m_lock);
    // False means that the question was never shown or has already been closed again.
    return question->isOpen;
}

EDBINFOBUTTON CDrvUiMessages::AskAndWait(const DrvUiMessage& a_message)
{
    const auto question = std::make_shared<Question>(Question{a_message.dialog});
    std::ignore = Send(a_message, question); // logs errors
    // If Send didn't open the question, this returns without waiting.
    return WaitForAnswer(question);
}

bool CDrvUiMessages::IsWaitingForUserAnswer()
{
    const OsGuard guard(m_lock);
    return IsQuestionOpen();
}

void CDrvUiMessages::WaitForAnswer()
{
    QuestionPtr question;
    {
        const OsGuard guard(m_lock);
        // The copy keeps the question alive even if m_question is replaced. The lock is released
        // before the wait, because the other overload acquires it itself.
        question = m_question;
    }
    if (question != nullptr) {
        WaitForAnswer(question);
    }
}

EDBINFOBUTTON CDrvUiMessages::WaitForAnswer(const QuestionPtr& a_question)
{
    // Release the task lock, so that other tasks can use the driver while the user decides.
    const CDrvGuiImpl::TaskLockPause others(m_gui);
    // Declared after the pause, the guard is destroyed first. So m_lock is already free when the
    // pause ends.
    const OsGuard guard(m_lock);
    // The loop tests this particular question, because a wakeup may be spurious or concern another
    // one.
    while (a_question->isOpen) {
        m_answered.Wait(m_lock);
    }
    return a_question->answer;
}

// The caller must hold m_lock. If no question is open, nothing happens, so the first answer counts
// and later ones can't overwrite it.
void CDrvUiMessages::CloseQuestion(EDBINFOBUTTON a_answer)
{
    if (IsQuestionOpen()) {
        m_question->isOpen = false;
        m_question->answer = a_answer;
        m_answered.NotifyAll();
    }
}

void CDrvUiMessages::StoreUserAnswer(EDEVDLG a_dialog, EDBINFOBUTTON a_button)
{
    const OsGuard guard(m_lock);
    // DEV_DLG_UNDEFINED fits whichever question is open; other values must match its dialog, so a
    // late answer from another dialog is ignored.
    if (IsQuestionOpen() && (a_dialog == DEV_DLG_UNDEFINED || a_dialog == m_question->dialog)) {
        CloseQuestion(a_button);
    }
    m_openDialogs.erase(a_dialog);
}

void CDrvUiMessages::Cancel()
{
    const OsGuard guard(m_lock);
    if (IsQuestionOpen()) {
        // Close also removes the dialog from the window and gives the waiting thread
        // DB_INFOBUTTON_CANCEL.
        Close(m_question->dialog);
    }
}
