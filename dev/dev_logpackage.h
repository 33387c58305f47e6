// DevLogPackage: packs logs into one file that users can send to support.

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

// Describes the log package to create. A log package is a file with the logs of the scanner, the
// driver and related programs.
struct DevLogPackageOptions {
    std::string file = {}; // path of the package
    std::string text = {}; // the user's description of the problem, which is added to the package
    bool isWithImages = false;
    // True if CDriver creates the package, false if the exported function DataEntry does. If
    // CDriver creates the package in the background, the scanner stays locked until the package is
    // complete.
    bool isFromDriver = false;
    // Name of the folder to pack, such as "tav100". The folder is in OS_CFGTAG_ROOT_PATH. If empty,
    // the folder of the model or program to which this driver belongs.
    std::string folder = {};
    // If true, no package is created. Only `text` and a copy of the log that ISIS writes are saved,
    // in a folder `qnlog_data` (see DevLogPackage::PrepareFolders).
    bool isWithoutPackage = false;
};

// Returns a <reportdatafile> element with the path and size of a new file, for a reply to the front
// end. a_fileType is the kind of file, such as "qnlog" for a log package.
std::string DevCreateFilePathReport(const char* a_fileType, const std::string& a_path);

// Creates log packages, one at a time. If another package is already being created, the result is
// DEV_STS_BUSY. Any thread may call these functions, even without the driver's task lock.
class DevLogPackage {
public:
    DevLogPackage(CDev& a_session, const DevSessionParts& a_parts)
        : m_session(a_session), m_parts(a_parts)
    {
    }
    ~DevLogPackage() { Stop(); }
    DevLogPackage(const DevLogPackage&) = delete;
    DevLogPackage& operator=(const DevLogPackage&) = delete;

    // Creates a package and returns when it is complete.
    EDEVSTS Save(const DevLogPackageOptions& a_options);
    // Begins or cancels a package in the background, or reports its progress. a_action is "begin",
    // "cancel" or "status". Only "begin" uses a_options. Only "status" sets a_report, to an XML
    // text with the progress.
    EDEVSTS BeginQueryOrCancelPackage(std::string_view a_action,
                                      const DevLogPackageOptions& a_options, std::string* a_report);
    // Cancels the package that is being created, and waits up to 30 seconds until the work has
    // stopped.
    void Stop();

private:
    enum Step : int { NONE, COLLECT, SCANNER, PACK, DONE };
    struct State {
        EDEVSTS status = DEV_STS_SUCCESS; // DEV_STS_NOTCOMPLETE while a package is being created
        bool isInBackground = false;
        bool isCancelled = false;
        Step step = NONE;
        uint64_t items = 0; // number of items in the current step
        uint64_t itemsDone = 0;
        uint64_t bytes = 0;
        uint64_t bytesDone = 0;
        std::string file = {}; // the file that is being packed
        std::string package = {};
    };

    EDEVSTS Prepare(const DevLogPackageOptions& a_options, bool a_isInBackground);
    EDEVSTS PrepareFolders();
    EDEVSTS StartThread();
    void Run();
    void Finish(EDEVSTS a_status);

    // Creates the package by calling CollectFiles, CollectScannerLogs and Pack. Returns
    // DEV_STS_CANCEL if the package was cancelled.
    EDEVSTS CreatePackage();
    EDEVSTS CollectFiles();
    EDEVSTS CollectScannerLogs();
    void CopyScannerLog(int a_logKind);
    EDEVSTS Pack();
    EOSSTS AddFolders(OsFilePackageDetails* a_package) const;

    void BeginStep(Step a_step, uint64_t a_itemCount);
    void CountFinishedItem();
    EDEVSTS PauseToShowProgress();
    bool IsCancelled();
    static EOSSTS OnProgress(OsFilePackageProgress* a_progress);
    std::string CreateProgressReport();

    CDev& m_session;
    const DevSessionParts m_parts;
    DevLogPackageOptions m_options;
    std::string m_packedFolder;    // the folder to pack
    std::string m_collectedFolder; // a folder for the files that are collected for the package
    COsFile m_lockFile;            // a lock file, open while m_collectedFolder is in use
    bool m_hasScannerLock = false;

    OsMutex m_lock;
    OsCondition m_finished; // signaled when a package is complete or has failed
    State m_state OS_GUARDED_BY(m_lock);
    COsThread m_thread; // declared last, so that it ends before the other members are destroyed
};
