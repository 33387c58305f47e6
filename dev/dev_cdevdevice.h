// CDevDevice: loads the device libraries and sends them tasks.

#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <string>

#include "db/model/db_types.h"
#include "dev/dev_task.h"
#include "dev/dev_types.h"
#include "os/base/os_timedmutex.h"
#include "os/document/os_tasklibrary.h"

class CDatabase;
class CDbDatum;
class CDevEvents;
class COsThread;
class COsXmlTask;
struct DeviceLog;

// Sends tasks to the scanner's device libraries, and stores data from the replies in the database.
// Tasks and replies are XML texts. A flatbed that is connected to the scanner has its own library.
//
// Any thread may send a task. Each library processes one task at a time. A thread that has waited
// 30 seconds for a library gets DEV_STS_BUSY. The library isn't locked while its reply is stored in
// the database.
//
// a_device selects the device: DB_ID_FIRMWARE_ENUM_ADF for the feeder, or
// DB_ID_FIRMWARE_ENUM_FLATBED.
class CDevDevice {
public:
    using ElementWriter = DevElementWriter;
    using CallbackProcedure = void (*)(void* a_text, void* a_record);

    CDevDevice(CDatabase& a_database, CDevEvents& a_events)
        : m_database(a_database), m_events(a_events)
    {
    }
    ~CDevDevice();

    // Call this when the process ends while threads may still be running. From then on, calls of
    // device libraries block forever. Waits up to 3 seconds for calls that have already begun.
    static void BlockLibraryCallsForever();

    EDEVSTS Load(EDBID_FIRMWARE a_device);
    // Ends the session and closes the interface if they are open, then unloads the library.
    void Unload(EDBID_FIRMWARE a_device);
    bool IsLibraryLoaded(EDBID_FIRMWARE a_device) const { return m_libraries[a_device].isLoaded; }
    bool IsAnyLibraryLoaded() const;
    // Ends a thread that may be in a device library. If the thread doesn't return from the library
    // within a_timeoutMs, the library is abandoned: its device counts as disconnected, and the
    // library is never called again in this process.
    void EndThreadOrAbandonLibrary(COsThread* a_thread, int a_timeoutMs);
    // Returns true if this process has given up a device library that didn't respond (see
    // EndThreadOrAbandonLibrary).
    static bool HasAbandonedLibrary()
    {
        return std::ranges::any_of(ms_isAbandoned,
                                   [](const auto& a_isLost) { return a_isLost.load(); });
    }

    // Sends any task to a device library and returns the reply. The reply is empty if the library
    // isn't loaded or doesn't reply.
    std::string ScannerEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task);
    // Stores the data that a_reply contains: logs in a_log, all other data in the database. Returns
    // the reply's status. a_isInterfaceOpenReply is true for the reply to <interfaceopen>.
    EDEVSTS Dispatch(EDBID_FIRMWARE a_device, const std::string& a_reply,
                     bool a_isInterfaceOpenReply = false, DeviceLog* a_log = nullptr);
    // Sends a task with one command, and passes the reply to Dispatch.
    EDEVSTS SendCommand(EDBID_FIRMWARE a_device, const char* a_command,
                        const ElementWriter& a_writeElements = {}, DeviceLog* a_log = nullptr);
    // Sends a task with one command that has a single element. a_value is the content of this
    // element, and may contain any characters.
    EDEVSTS SendCommand(EDBID_FIRMWARE a_device, const char* a_command, const char* a_element,
                        const std::string& a_value)
    {
        return SendCommand(a_device, a_command, CreateElementWriter(a_element, a_value));
    }
    // Returns a function for SendCommand that writes a single element. a_value is the content of
    // the element, and may contain any characters.
    static ElementWriter CreateElementWriter(const char* a_element, const std::string& a_value);
    struct Task {
        const char* command;
        ElementWriter writeElements = {};
    };
    // Sends a_beginTask, the task that begins an operation. If this task fails, but the device may
    // have begun the operation anyway, also sends a_undoTask, the task that ends the operation.
    EDEVSTS BeginOperation(EDBID_FIRMWARE a_device, const Task& a_beginTask,
                           const Task& a_undoTask);
    // Sends a task with a_contentXml as its content.
    EDEVSTS SendTaskWithContent(EDBID_FIRMWARE a_device, const std::string& a_contentXml);
    // Returns a function for SendCommand that writes the elements in a_xml.
    static ElementWriter CreateXmlWriter(const char* a_xml);
    // Like SendCommand, but wraps the command in <passthroughtesselin>. The scanner requires this
    // for commands about sorting, and some models also for commands about meters and serial
    // numbers.
    EDEVSTS SendPassThroughCommand(EDBID_FIRMWARE a_device, const char* a_command,
                                   const ElementWriter& a_writeElements);

    // ---- Defined in dev_cdevdeviceopen.cpp

    // Opens the device. a_isOnlyDevice is true if a_device is a flatbed and the scanner has no
    // feeder.
    EDEVSTS InterfaceOpen(EDBID_FIRMWARE a_device, bool a_isOnlyDevice);
    // Starts a session and queries what the device supports. Returns DEV_STS_NOTCOMPLETE if the
    // device isn't online yet. In this case, call CompleteOpen once the device is online.
    EDEVSTS SessionBegin(EDBID_FIRMWARE a_device);
    // Queries what the device supports, unless this was already done in this session.
    EDEVSTS CompleteOpen(EDBID_FIRMWARE a_device);
    void SessionEnd(EDBID_FIRMWARE a_device);
    // Notifies the library that the computer goes to sleep (false) or has woken up (true).
    void NotifyDeviceOfComputerSleep(EDBID_FIRMWARE a_device, bool a_isComputerAwake);
    // Makes the library call a_procedure on a library thread when the event a_name happens. The
    // first argument of a_procedure is an XML text about the event. To get a_argument from this
    // text, call OsXmlGetObjectFromCallbackXml. The second argument can be ignored.
    EDEVSTS RegisterCallback(EDBID_FIRMWARE a_device, const char* a_name,
                             CallbackProcedure a_procedure, void* a_argument);

    // ---- Defined in dev_cdevdevice.cpp

    // Locks the scanner. Call ResourceUnlock once for each successful call.
    EDEVSTS ResourceLock();
    // Undoes one call of ResourceLock. The scanner stays locked until all calls are undone.
    void ResourceUnlock();
    // Undoes all calls of ResourceLock that haven't been undone yet.
    void ReleaseAllScannerLocks();
    // If a_isAllowed is false, ResourceLock and ResourceUnlock do nothing. Use this while the
    // scanner stays locked for a series of commands.
    void SetAllowResourceLock(bool a_isAllowed);
    // Locks the scanner for a complete scan, until ResourceEnd is called. If
    // a_isKeptWhenDisconnected is true, the scanner stays locked when the connection is lost.
    EDEVSTS ResourceBegin(bool a_isKeptWhenDisconnected);
    // Unlocks the scanner after a scan.
    void ResourceEnd();
    bool IsLockedForScan() const { return m_scanLockState == DevStartedState::YES; }

    // ---- Defined in dev_cdevdevicetasks.cpp

    // Prepares the device for tasks that send settings to it. Then send these tasks, and call
    // SetupEnd. a_isForScan is false if only machine settings are sent.
    EDEVSTS SetupBegin(EDBID_FIRMWARE a_device, bool a_isForScan);
    // Tells the device that all settings were sent. a_isCancelled is true if the setup has failed
    // or was cancelled.
    EDEVSTS SetupEnd(EDBID_FIRMWARE a_device, bool a_isCancelled);

    // Starts a scan. a_maxUnreleasedImages is the maximum number of images that the device may
    // store until they are released with ImageEnd.
    EDEVSTS ScanBegin(EDBID_FIRMWARE a_device, int a_maxUnreleasedImages);
    // Notifies a device that the scanner's other device starts to scan.
    EDEVSTS AnnounceScanOfOtherDevice(EDBID_FIRMWARE a_notifiedDevice);
    // Gets the report of the next image, which names the file of the image. Returns
    // DEV_STS_NOIMAGEAVAILABLE if there is no image yet, DEV_STS_ENDOFSHEET after the last image of
    // a sheet, and DEV_STS_ENDOFJOB at the end of the scan.
    EDEVSTS GetOutput(EDBID_FIRMWARE a_device, std::string* a_report);
    // Releases an image, so that the device library deletes the image's file a_file.
    EDEVSTS ImageEnd(EDBID_FIRMWARE a_device, const std::string& a_file);
    // Sends <scanend> to a device. This ends the device's scan, or tells the device that the other
    // device's scan is over. Does nothing if neither ScanBegin nor AnnounceScanOfOtherDevice was
    // called before.
    EDEVSTS ScanEnd(EDBID_FIRMWARE a_device);
    // Returns whether there is paper in the feeder, as a value of DB_ID_FEEDERLOADED. If this is
    // unknown, the feeder is reported as loaded.
    //
    // During a scan, the result doesn't show whether there is more paper. The feeder is reported as
    // loaded until the end of the first sheet or an error, and then as empty.
    int IsFeederLoaded();

    // Reads the setting a_id from the device into the database.
    EDEVSTS GetConfig(EDBID_FIRMWARE a_device, EDBID a_id);
    // Sends the database's value of the setting a_id to the device.
    EDEVSTS SetConfig(EDBID_FIRMWARE a_device, EDBID a_id);
    // Reads the meter a_id from the device into the database.
    EDEVSTS GetMeter(EDBID_FIRMWARE a_device, EDBID a_id);
    // Sends the database's value of the meter a_id to the device.
    EDEVSTS SetMeter(EDBID_FIRMWARE a_device, EDBID a_id);
    // Sets whether the driver's copy of the scanner's meters is out of date and must be read again.
    // Returns the previous value.
    bool SetUpdateMeters(bool a_isUpdateNeeded)
    {
        return m_areMetersOutdated.exchange(a_isUpdateNeeded);
    }
    // Reads the device's serial number into the database (CDatabase::Config).
    EDEVSTS GetSerialNumber(EDBID_FIRMWARE a_device);
    // Sends the value of the setting DB_ID_SERIALNUMBER to the device.
    EDEVSTS SetSerialNumber(EDBID_FIRMWARE a_device);
    // Passes messages of the imaging component to the device library. The driver doesn't interpret
    // these messages. Messages in the library's reply are stored (CDatabase::SetData) until they
    // are passed to the imaging component.
    EDEVSTS MessageRelay(EDBID_FIRMWARE a_device, const std::string& a_messages);
    // Tests the part of the scanner that the diagnostic setting a_id controls, such as a lamp or a
    // motor. a_value is a value of this setting and specifies what the part should do.
    EDEVSTS DiagnosticRun(EDBID_FIRMWARE a_device, EDBID a_id, int a_value);

    // ---- Defined in dev_cdevdevice.cpp

    // Returns true if the scanner has a flatbed with its own device library, either in addition to
    // the feeder or as the scanner's only device.
    bool HasFlatbed() const;
    // Returns true if the scanner's model requires that tasks about meters, serial numbers and
    // diagnostics specify their device in the element <devicetype>.
    bool IsDeviceTypeRequiredInTasks() const;

private:
    struct Library {
        std::atomic<bool> isLoaded = false;
        std::atomic<bool> isOpen = false;
        std::atomic<bool> hasSession = false;
        std::atomic<bool> isSessionComplete = false; // CompleteOpen has succeeded in this session
        std::atomic<bool> isScanning = false;
        // True from the beginning of a scan, or from AnnounceScanOfOtherDevice, until ScanEnd.
        std::atomic<bool> isScanAnnounced = false;
        // True if GetOutput has reported the end of a sheet or an error in the current scan. Only
        // IsFeederLoaded uses this flag.
        std::atomic<bool> hasScanStopped = false;
        OsTimedMutex lock; // held from sending a task until its reply is copied
        OsTaskLibrary taskLibrary;
        // Name of the environment variable that shows other drivers in this process that the
        // library is in use.
        std::string usageVariable;
    };

    EDEVSTS LoadFile(Library* a_library, const std::string& a_modelFolder, bool a_isExclusive);
    EDEVSTS BeginOperationInAllDevices(const Task& a_beginTask, const Task& a_undoTask);
    bool SendReleaseCommandToAll(const char* a_command);
    void SetScanAnnounced(EDBID_FIRMWARE a_notifiedDevice);
    EDEVSTS SendSettingValue(EDBID_FIRMWARE a_device, const char* a_command, EDBID a_id);
    static void WriteSettingToCurrentTask(CDbDatum* a_setting);
    EDEVSTS SendQueryWithDeviceType(EDBID_FIRMWARE a_device, const char* a_command);

    static std::string CallLibrary(EDBID_FIRMWARE a_device, Library* a_library, const char* a_task)
        OS_REQUIRES(a_library->lock);

    // Indexed by EDBID_FIRMWARE. True for a library in which a thread hangs or was cancelled. Such
    // a library must not be called any more.
    static inline std::array<std::atomic<bool>, 3> ms_isAbandoned;

    CDatabase& m_database;
    CDevEvents& m_events;
    std::array<Library, 3> m_libraries; // indexed by EDBID_FIRMWARE
    std::atomic<int> m_taskId = 0;
    std::atomic<int> m_lockCount = 0;
    std::atomic<bool> m_isLockAllowed = false;
    std::atomic<DevStartedState> m_scanLockState = DevStartedState::NO;
    std::atomic<bool> m_areMetersOutdated = false; // the driver's copy of the meters is out of date
};
