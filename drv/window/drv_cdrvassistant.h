// CDrvAssistant: what becomes of a sheet of which the scanner isn't sure. A program shows it to the
// person there, who decides.

#pragma once

#include <string>
#include <vector>

#include "dev/dev_types.h"
#include "drv/window/drv_cdrvlink.h"

class CDatabase;
class CDev;

// Such a sheet brings images that are only for showing, its end, and a question. Where there is no
// program, or it goes, the driver gives the answer that the scanner proposes. The caller's tasks
// hear meanwhile that there is no image yet.
class CDrvAssistant : private DrvLinkOwner {
public:
    CDrvAssistant(CDatabase& a_database, CDev& a_device);
    ~CDrvAssistant() override;

    // Sees each record of a scan before the caller does; true takes it away. It never waits.
    bool Offer(EDEVSTS a_status, const char* a_text, const char* a_deviceText);

    // For the driver's tasks. Only between the two does a question start the program.
    void ScanBegin();
    void ScanEnd();
    void Bounce(); // the answer is on its way

private:
    enum class Show { NOTHING, IMAGES, SHEET, QUESTION, ANSWERED }; // how far it has come
    // For the scan, which is told without a lock of ours.
    struct Orders {
        std::vector<std::string> images; // nobody needs them any more
        std::string answer;
    };

    bool IsScannerKnown() override;
    void Connected() override;
    void Do(const DrvLinkTask& a_task) override;
    void Ended() override;
    std::string GetNews() override;
    unsigned GetNewsPause() override;

    static bool IsWanted();
    void StartProgram();
    void StopProgram();

    bool IsForCaller(EDEVSTS a_status, bool a_isOfQuestion);
    void Open(const std::string& a_action) OS_REQUIRES(m_lock);
    void Ask(const std::string& a_action, Orders* a_orders) OS_REQUIRES(m_lock);
    void Say(std::string a_elements) OS_REQUIRES(m_lock);
    void Give(const Orders& a_orders);

    void Greet(const OsXmlNode& a_command);
    void Begin(const OsXmlNode& a_command);
    void ReleaseImage(const OsXmlNode& a_command);
    void TakeAnswer(const OsXmlNode& a_command);

    CDatabase& m_database;
    CDev& m_device;

    OsMutex m_startLock;
    bool m_mayStart OS_GUARDED_BY(m_startLock) = false; // once for each scan

    OsMutex m_lock;
    Show m_show OS_GUARDED_BY(m_lock) = Show::NOTHING;
    bool m_hasProgram OS_GUARDED_BY(m_lock) = false;
    bool m_isReady OS_GUARDED_BY(m_lock) = false;
    std::vector<std::string> m_waiting OS_GUARDED_BY(m_lock); // to be said once it is ready
    std::vector<std::string> m_images OS_GUARDED_BY(m_lock);  // that it looks at
    std::string m_proposal OS_GUARDED_BY(m_lock);             // of the open question

    CDrvLink m_link; // its threads use all above
};
