// CDrvGui: the way to the settings window and to all that people are told and asked. Its program is
// started by what needs it, if there is one.

#pragma once

#include <memory>
#include <optional>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGuiImpl;
struct DrvUiMessage;

// Any thread may call it; whoever stops or bounces it holds the driver's task lock.
class CDrvGui {
public:
    CDrvGui(CDatabase& a_database, CDev& a_device, CDriver& a_driver);
    ~CDrvGui();

    // Its program: from Allow to Stop, which is a session, whoever needs it starts it.
    void Allow();
    void Start(); // so that people see what goes on
    void Stop() { End(false); }
    void Bounce(); // where the configuration wants it, the program is started afresh next time

    // The settings. Nothing: there is no program; false: it has left, since it found no display.
    std::optional<bool> AwaitProgram();
    void OpenWindow(EDEVMSG a_mode, bool a_isModal);
    void CloseWindow();
    void UpdateValues();
    bool IsVisible();
    bool IsShowWanted(); // the front end wants people to see what happens

    // What people are told. With buttons it is a question, for which nobody waits. False: nobody
    // sees it.
    bool Tell(const DrvUiMessage& a_message);
    void Clear(EDEVDLG a_dialog);
    bool IsAsking();
    void AwaitAnswer(); // where a question is open

    // A scan.
    void BeginScan();
    void EndScan(); // before it has begun
    void ForgetScan();
    bool IsCanceled();
    bool HasTold();    // a fault that many images may have; from now on it has
    bool LearnColor(); // one that shall drop out
    bool IsLearningColor();

    // Ends the preview, what people are asked and what is learned, for a task that can't wait for
    // them; what can't be ended, such as new firmware on its way, is awaited. The caller has no
    // lock. False: after half an hour the scanner hangs, and people have to get out.
    bool Interrupt();
    bool HasProgram(); // else there is nothing to interrupt
    bool IsDoing();    // a command of the window: then it has let go of the caller's task lock
    // Between two looks at the scanner. A command of the window lets others work with the driver
    // meanwhile; false: its program has gone.
    bool Rest(int a_milliseconds);

private:
    std::shared_ptr<CDrvGuiImpl> Find();
    std::shared_ptr<CDrvGuiImpl> Need();
    std::shared_ptr<CDrvGuiImpl> Launch(bool a_isForMessage);
    void End(bool a_isAllowedAgain);

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;

    OsMutex m_lock;
    // Null: not started yet, or there is no program. Other threads may hold it a moment longer.
    std::shared_ptr<CDrvGuiImpl> m_gui OS_GUARDED_BY(m_lock);
    bool m_isPending OS_GUARDED_BY(m_lock) = false;    // the first who needs it starts it
    bool m_isForMessage OS_GUARDED_BY(m_lock) = false; // and for nothing else
};
