// CDevMirel: loads the imaging components and sends them tasks.

#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "db/model/db_types.h"
#include "dev/dev_mirelroad.h"
#include "dev/dev_task.h"
#include "dev/dev_types.h"

class CDatabase;

// Sends tasks to the imaging components, also called "mirel". These are optional libraries that
// process the images of a scan before the front end gets them. Each device may have its own
// component.
//
// Any thread may send a task. A component processes one task at a time, so threads wait for each
// other. For a device without a component, all tasks succeed and do nothing.
class CDevMirel {
public:
    explicit CDevMirel(CDatabase& a_database);
    ~CDevMirel();

    // Checks which devices have an imaging component.
    void CheckForMirelInterfaceOpen();
    // Decides whether the imaging component of a_device processes the images of the next scan.
    // IsUsedToScan returns the result. Pass true as a_isConfigOnly if the scanner only gets
    // settings, and no scan follows.
    void CheckForMirelSetupScan(EDBID_FIRMWARE a_device, bool a_isConfigOnly);
    bool HaveAdf() const { return m_components[DB_ID_FIRMWARE_ENUM_ADF].isPresent; }
    bool HaveFlatbed() const { return m_components[DB_ID_FIRMWARE_ENUM_FLATBED].isPresent; }
    bool IsUsedToScan() const { return m_isUsedToScan; }

    // Starts loading the feeder's imaging component in the background if it runs in a separate
    // program. Optional: this makes a later call of Load faster.
    void StartLoading();
    EDEVSTS Load(EDBID_FIRMWARE a_device);
    // Ends the session and closes the interface of a_device's imaging component if they are open,
    // then unloads this component.
    void Unload(EDBID_FIRMWARE a_device);
    // Ends imaging components that hang. a_stoppedThread is a thread that should have ended. If
    // this thread is still running, it is assumed to hang in a component.
    //
    // The next session or scan starts an ended component again. A component in this process can't
    // be ended, and isn't used any more.
    void EndHangingComponents(const COsThread& a_stoppedThread);

    // How long to wait for the reply of an imaging component that runs in a separate program.
    static constexpr std::chrono::seconds ms_defaultTimeout{30};
    // Like ms_defaultTimeout, for tasks that can take long, such as processing an image.
    static constexpr std::chrono::seconds ms_longTimeout{600};
    // Sends any task to an imaging component and returns the reply. If the component doesn't reply,
    // returns a reply with the status "fail".
    std::string MirEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task,
                         std::chrono::seconds a_timeout = ms_defaultTimeout);
    // Sends a task with a_xml as its content, and returns the reply.
    std::string MirPassThrough(EDBID_FIRMWARE a_device, std::string_view a_xml);

    // ---- Defined in dev_cdevmireltasks.cpp

    EDEVSTS InterfaceOpen(EDBID_FIRMWARE a_device);
    EDEVSTS SessionBegin(EDBID_FIRMWARE a_device);
    void SessionEnd(EDBID_FIRMWARE a_device);
    EDEVSTS ResourceBegin(EDBID_FIRMWARE a_device);
    void ResourceEnd(EDBID_FIRMWARE a_device);
    // Reads the versions of the imaging components into the database.
    void GetVersion();
    // Passes messages of the device library to the imaging component. The driver doesn't interpret
    // these messages. Messages in the component's reply are stored (CDatabase::SetData) until they
    // are passed to the device library.
    EDEVSTS MessageRelay(EDBID_FIRMWARE a_device, const std::string& a_messages);

    // Prepares the imaging component for tasks that send settings to it. Then send these tasks, and
    // call SetupEnd. a_isForScan is true if the settings are for the next scan.
    EDEVSTS SetupBegin(EDBID_FIRMWARE a_device, bool a_isForScan);
    // Tells the imaging component that all settings were sent. a_isCancelled is true if the setup
    // has failed.
    EDEVSTS SetupEnd(EDBID_FIRMWARE a_device, bool a_isCancelled);
    EDEVSTS ScanBegin(EDBID_FIRMWARE a_device, int a_maxUnreleasedImages);
    // Passes an image from the scanner to the imaging component. Then call GetOutput until it
    // returns DEV_STS_ENDOFOUTPUT: the component may create any number of images from each input
    // image.
    EDEVSTS SetInput(EDBID_FIRMWARE a_device, const std::string& a_imageReport);
    EDEVSTS GetOutput(EDBID_FIRMWARE a_device, std::string* a_report);
    // Releases an image, so that the imaging component deletes the image's file a_file.
    void ImageEnd(EDBID_FIRMWARE a_device, const std::string& a_file);
    // Notifies the imaging component that a patch sheet switches between color and bitonal images.
    // a_imageReport is the report of the patch sheet's image.
    EDEVSTS SetToggle(EDBID_FIRMWARE a_device, const std::string& a_imageReport);
    // Passes an image of the scanner's background to the imaging component.
    EDEVSTS SetBaffle(EDBID_FIRMWARE a_device, const std::string& a_imageReport);
    // Ends the scan. If a_isForced is true, <scanend> is sent even if no scan has begun in the
    // imaging component.
    void ScanEnd(EDBID_FIRMWARE a_device, bool a_isForced);

private:
    struct Component {
        std::atomic<bool> isPresent = false;
        std::string library;
        OsMutex lock;
        // The connection; null if the imaging component isn't loaded. Shared, so that a connection
        // that was replaced exists until the last thread has stopped using it.
        std::shared_ptr<DevMirelConnection> connection OS_GUARDED_BY(lock);
        // The connection to the separate program of an unloaded imaging component. The program was
        // told to end, but may still be running.
        std::shared_ptr<DevMirelConnection> endingConnection;
        bool isOpen = false;
        bool hasSession = false;
        DevStartedState resource = DevStartedState::NO;
        std::atomic<bool> isScanning = false;
    };

    std::string GetComponentFolder(EDBID_FIRMWARE a_device);
    void Find(EDBID_FIRMWARE a_device, const char* a_deviceName);
    std::shared_ptr<DevMirelConnection> GetConnection(EDBID_FIRMWARE a_device);
    // Replaces the connection and returns the previous one.
    std::shared_ptr<DevMirelConnection>
    ReplaceConnection(EDBID_FIRMWARE a_device, std::shared_ptr<DevMirelConnection> a_connection);
    // Returns true if the device has an imaging component, but the component isn't running.
    bool HasComponentFailed(EDBID_FIRMWARE a_device);

    EDEVSTS SendCommand(EDBID_FIRMWARE a_device, const char* a_command,
                        const DevElementWriter& a_writeElements = {},
                        std::chrono::seconds a_timeout = ms_defaultTimeout);
    EDEVSTS SendImageCommand(EDBID_FIRMWARE a_device, const char* a_command,
                             const std::string& a_imageReport);
    EDEVSTS Read(const std::string& a_reply);
    std::string QueryVersion(EDBID_FIRMWARE a_device, const char* a_command);

    CDatabase& m_database;
    std::optional<DevMirelLogScope> m_logScope; // set once a component was loaded into this process
    std::array<Component, 3> m_components;      // indexed by EDBID_FIRMWARE
    OsPtr<DevMirelProcess> m_startedProgram;    // started by StartLoading, for Load
    std::atomic<int> m_taskId = 0;
    std::atomic<bool> m_isUsedToScan = false;
};
