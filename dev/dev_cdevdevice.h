// CDevDevice: the link to the device libraries, one for the main device and one for a flatbed
// beside it. A library takes a task and gives a reply, both XML.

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

// Any thread may send a task, and waits for those that others have sent to the same library, but
// not for ever: then it is DEV_STS_BUSY. The database's lock is let go of meanwhile: what a reply
// reports is stored when the library is free.
class CDevDevice {
public:
    using Elements = DevElements;
    using Procedure = void (*)(void* a_text, void* a_record);

    CDevDevice(CDatabase& a_database, CDevEvents& a_events)
        : m_database(a_database), m_events(a_events)
    {
    }
    ~CDevDevice();

    // For the end of the process, whose threads may still be at work: from now on none gets into a
    // device library, and those that are in one are waited for, as long as that makes sense.
    static void ShutDoors();

    // The libraries.
    EDEVSTS Load(EDBID_FIRMWARE a_part);
    void Unload(EDBID_FIRMWARE a_part); // ends what is open in it
    bool IsLoaded(EDBID_FIRMWARE a_part) const { return m_libraries[a_part].isLoaded; }
    bool IsAnyLoaded() const;
    // Ends a thread that may be in one. Where it still hangs when the time is over, or had to be
    // cancelled, the library may hold locks of its own: it counts as disconnected and stays loaded,
    // and nobody calls it any more in the life of this process.
    void EndThread(COsThread* a_thread, int a_milliseconds);
    static bool HasGivenUp()
    {
        return std::ranges::any_of(ms_isLost, [](const auto& a_isLost) { return a_isLost.load(); });
    }

    // Any task. The reply is empty where no library answers; Do puts what it reports into the
    // database, and a log into a_log.
    std::string ScannerEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task);
    EDEVSTS Dispatch(EDBID_FIRMWARE a_part, const std::string& a_reply, bool a_isOpening = false,
                     DeviceLog* a_log = nullptr);
    EDEVSTS Do(EDBID_FIRMWARE a_part, const char* a_command, const Elements& a_elements = {},
               DeviceLog* a_log = nullptr);
    // With one element, whose value may be any text.
    EDEVSTS Do(EDBID_FIRMWARE a_part, const char* a_command, const char* a_element,
               const std::string& a_value)
    {
        return Do(a_part, a_command, With(a_element, a_value));
    }
    static Elements With(const char* a_element, const std::string& a_value);
    // A task that begins something, and the one that ends it: who may have begun although he
    // doesn't say so is told the end, too.
    struct Task {
        const char* command;
        Elements elements = {};
    };
    EDEVSTS Begin(EDBID_FIRMWARE a_part, const Task& a_begin, const Task& a_end);
    // What a caller has written himself: a whole task, or what stands in one.
    EDEVSTS DoXml(EDBID_FIRMWARE a_part, const std::string& a_xml);
    static Elements Xml(const char* a_xml);
    // For the part of the scanner's software that speaks with its applications.
    EDEVSTS PassThrough(EDBID_FIRMWARE a_part, const char* a_command, const Elements& a_elements);

    // dev_cdevdeviceopen.cpp: the opening, and the session.
    EDEVSTS InterfaceOpen(EDBID_FIRMWARE a_part, bool a_isAlone);
    EDEVSTS SessionBegin(EDBID_FIRMWARE a_part);
    EDEVSTS CompleteOpen(EDBID_FIRMWARE a_part); // unless that is done
    void SessionEnd(EDBID_FIRMWARE a_part);
    void NotifyOnline(EDBID_FIRMWARE a_part, bool a_isOnline); // the computer sleeps or wakes
    EDEVSTS RegisterCallback(EDBID_FIRMWARE a_part, const char* a_name, Procedure a_procedure,
                             void* a_argument);

    // The scanner's lock is counted, by the scanner and here. While it isn't allowed, each single
    // task goes without: the scanner stays locked for all of them.
    EDEVSTS ResourceLock();
    void ResourceUnlock();
    void ResourceUnlockAll(); // what was left over
    void SetAllowResourceLock(bool a_isAllowed);
    EDEVSTS ResourceBegin(bool a_isKeptWhenDisconnected);
    void ResourceEnd();
    bool HasResource() const { return m_resource == DevHeld::YES; }

    // The settings for a scan.
    EDEVSTS SetupBegin(EDBID_FIRMWARE a_part, bool a_isForScan);
    EDEVSTS SetupEnd(EDBID_FIRMWARE a_part, bool a_isCancelled);

    // dev_cdevdevicetasks.cpp: a scan.
    EDEVSTS ScanBegin(EDBID_FIRMWARE a_part, int a_images);
    EDEVSTS ScanBeginOfOther(EDBID_FIRMWARE a_part); // it only has to know
    EDEVSTS GetOutput(EDBID_FIRMWARE a_part, std::string* a_report);
    EDEVSTS ImageEnd(EDBID_FIRMWARE a_part, const std::string& a_file);
    EDEVSTS ScanEnd(EDBID_FIRMWARE a_part); // if it has begun there
    int IsFeederLoaded();                   // a value of DB_ID_FEEDERLOADED

    // Single settings.
    EDEVSTS GetConfig(EDBID_FIRMWARE a_part, EDBID a_id);
    EDEVSTS SetConfig(EDBID_FIRMWARE a_part, EDBID a_id);
    EDEVSTS GetMeter(EDBID_FIRMWARE a_part, EDBID a_id);
    EDEVSTS SetMeter(EDBID_FIRMWARE a_part, EDBID a_id);
    bool SetUpdateMeters(bool a_isWanted) { return m_isUpdatingMeters.exchange(a_isWanted); }
    EDEVSTS GetSerialNumber(EDBID_FIRMWARE a_part);
    EDEVSTS SetSerialNumber(EDBID_FIRMWARE a_part);
    EDEVSTS MessageRelay(EDBID_FIRMWARE a_part, const std::string& a_messages);
    // Moves the part of the scanner that the capability is about.
    EDEVSTS DiagnosticRun(EDBID_FIRMWARE a_part, EDBID a_id, int a_value);

    bool HasFlatbed() const; // beside the feeder, as far as the model's configuration knows
    // Devices of some models are asked by their type.
    bool IsAskedByType() const;

private:
    struct Library {
        std::atomic<bool> isLoaded = false;
        std::atomic<bool> isOpen = false;
        std::atomic<bool> hasSession = false;
        std::atomic<bool> isComplete = false; // the session knows what the device can do
        std::atomic<bool> isScanning = false;
        std::atomic<bool> isWatching = false; // whether a scan meets trouble
        std::atomic<bool> hasTrouble = false;
        OsTimedMutex lock; // from a task until its reply is copied
        OsTaskLibrary tasks;
        std::string mark; // the variable that says so to other drivers in this process
    };

    EDEVSTS LoadFile(Library* a_library, const std::string& a_folder, bool a_isOursAlone);
    EDEVSTS BeginAll(const Task& a_begin, const Task& a_end);
    bool ToAllBackwards(const char* a_command);
    void Watch(EDBID_FIRMWARE a_part);
    EDEVSTS SendValue(EDBID_FIRMWARE a_part, const char* a_command, EDBID a_id);
    static void WriteValue(CDbDatum* a_datum);
    EDEVSTS AskByType(EDBID_FIRMWARE a_part, const char* a_command);

    static std::string Call(EDBID_FIRMWARE a_part, Library* a_library, const char* a_task)
        OS_REQUIRES(a_library->lock);

    static inline std::array<std::atomic<bool>, 3> ms_isLost; // by EDBID_FIRMWARE

    CDatabase& m_database;
    CDevEvents& m_events;
    std::array<Library, 3> m_libraries; // by EDBID_FIRMWARE
    std::atomic<int> m_taskId = 0;
    std::atomic<int> m_locks = 0;
    std::atomic<bool> m_isLockAllowed = false;
    std::atomic<DevHeld> m_resource = DevHeld::NO;
    std::atomic<bool> m_isUpdatingMeters = false; // for whoever keeps them: they were changed
};
