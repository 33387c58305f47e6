// DevLogPackage: all that tells of a scanner's troubles, in one file that people can send: its
// logs, the driver's, and those of the programs around it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "dev/dev_parts.h"
#include "dev/dev_types.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"

class CDev;

struct DevPackageOrder {
    std::string file = {}; // the package
    std::string text = {}; // what its maker has to say
    bool isWithImages = false;
    bool isOfScanner = false;     // which nobody else gets meanwhile
    std::string folder = {};      // of a model or a program; empty: this one
    bool isOnlyCollected = false; // without a package: what it would begin with lies in a folder
};

// What a reply says of a file that was made: its path and size.
std::string DevReportFile(const char* a_id, const std::string& a_file);

// One at a time; another one is DEV_STS_BUSY.
class DevLogPackage {
public:
    DevLogPackage(CDev& a_session, const DevParts& a_parts) : m_session(a_session), m_parts(a_parts)
    {
    }
    ~DevLogPackage() { Stop(); }
    DevLogPackage(const DevLogPackage&) = delete;
    DevLogPackage& operator=(const DevLogPackage&) = delete;

    EDEVSTS Save(const DevPackageOrder& a_order); // waits for the end
    // In the background. The action is "begin", "status" or "cancel"; a_report is XML for the
    // reply, behind the status.
    EDEVSTS Progress(std::string_view a_action, const DevPackageOrder& a_order,
                     std::string* a_report);
    void Stop(); // and waits until nothing is made any more

private:
    enum Step : int { NONE, COLLECT, SCANNER, PACK, DONE };
    struct State {
        EDEVSTS status = DEV_STS_SUCCESS; // DEV_STS_NOTCOMPLETE while one is made
        bool isInBackground = false;
        bool isCancelled = false;
        Step step = NONE;
        uint64_t items = 0; // of the step
        uint64_t itemsDone = 0;
        uint64_t bytes = 0;
        uint64_t bytesDone = 0;
        std::string file = {}; // at work
        std::string package = {};
    };

    EDEVSTS Prepare(const DevPackageOrder& a_order, bool a_isInBackground);
    EDEVSTS FindFolder();
    EDEVSTS BeginThread();
    void Run();
    void Finish(EDEVSTS a_status);

    // Each step is DEV_STS_CANCEL when nobody wants it any more.
    EDEVSTS Make();
    EDEVSTS Collect();
    EDEVSTS GetScannerLogs();
    void KeepLog(int a_kind);
    EDEVSTS Pack();
    EOSSTS AddFolders(OsFilePackageDetails* a_package) const;

    void BeginStep(Step a_step, uint64_t a_items);
    void CountItem();
    EDEVSTS Pause();
    bool IsCancelled();
    static EOSSTS OnProgress(OsFilePackageProgress* a_progress);
    std::string Report();

    CDev& m_session;
    const DevParts m_parts;
    DevPackageOrder m_order;
    std::string m_root;   // the folder that is packed
    std::string m_folder; // in it, for what is collected
    COsFile m_mark;       // open while it is in use, so that other processes leave it alone
    bool m_hasScanner = false;

    OsMutex m_lock;
    OsCondition m_end; // of making one
    State m_state OS_GUARDED_BY(m_lock);
    COsThread m_thread; // last, so that it ends first
};
