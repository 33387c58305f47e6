// CDevMirel: the link to the imaging component, which works on a scan's images before the caller
// sees them. Each device may have one beside its library; scans of others go on without.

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

// Any thread may send a task, and waits for those that others have sent to the same component. A
// device without a component answers "success" to everything.
class CDevMirel {
public:
    explicit CDevMirel(CDatabase& a_database);
    ~CDevMirel();

    // Which device has one, and whether that of the scanning device takes part in the next scan.
    void CheckForMirelInterfaceOpen();
    void CheckForMirelSetupScan(EDBID_FIRMWARE a_part, bool a_isConfigOnly);
    bool HaveAdf() const { return m_components[DB_ID_FIRMWARE_ENUM_ADF].isPresent; }
    bool HaveFlatbed() const { return m_components[DB_ID_FIRMWARE_ENUM_FLATBED].isPresent; }
    bool IsUsedToScan() const { return m_isUsedToScan; }

    // Who is about to open the driver lets the program that hosts the feeder's start meanwhile.
    void BeginLoad();
    EDEVSTS Load(EDBID_FIRMWARE a_part);
    void Unload(EDBID_FIRMWARE a_part); // ends what is open in it
    // Once a thread that may wait for a component has been stopped: one that still hasn't answered
    // it hangs. The next session or scan gets a new one, or does without.
    void EndHanging(const COsThread& a_stopped);

    // Any task, and what stands in one. The reply says "fail" where the component gives none; in a
    // program of its own it has that time for one.
    static constexpr std::chrono::seconds ms_usual{30};
    static constexpr std::chrono::seconds ms_forImages{600}; // and logs, and what others ask
    std::string MirEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task,
                         std::chrono::seconds a_patience = ms_usual);
    std::string MirPassThrough(EDBID_FIRMWARE a_part, std::string_view a_xml);

    // dev_cdevmireltasks.cpp: the opening, and the session.
    EDEVSTS InterfaceOpen(EDBID_FIRMWARE a_part);
    EDEVSTS SessionBegin(EDBID_FIRMWARE a_part);
    void SessionEnd(EDBID_FIRMWARE a_part);
    EDEVSTS ResourceBegin(EDBID_FIRMWARE a_part);
    void ResourceEnd(EDBID_FIRMWARE a_part);
    void GetVersion();
    EDEVSTS MessageRelay(EDBID_FIRMWARE a_part, const std::string& a_messages);

    // A scan. It gets the report of each image, and then gives any number of images for it, up to
    // DEV_STS_ENDOFOUTPUT.
    EDEVSTS SetupBegin(EDBID_FIRMWARE a_part, bool a_isForScan);
    EDEVSTS SetupEnd(EDBID_FIRMWARE a_part, bool a_isCancelled);
    EDEVSTS ScanBegin(EDBID_FIRMWARE a_part, int a_images);
    EDEVSTS SetInput(EDBID_FIRMWARE a_part, const std::string& a_report);
    EDEVSTS GetOutput(EDBID_FIRMWARE a_part, std::string* a_report);
    void ImageEnd(EDBID_FIRMWARE a_part, const std::string& a_file);
    EDEVSTS SetToggle(EDBID_FIRMWARE a_part, const std::string& a_report);
    EDEVSTS SetBaffle(EDBID_FIRMWARE a_part, const std::string& a_report);
    void ScanEnd(EDBID_FIRMWARE a_part, bool a_isForced);

private:
    struct Component {
        std::atomic<bool> isPresent = false;
        std::string library;
        OsMutex lock;
        // One that was lost stays until the last thread has noticed.
        std::shared_ptr<DevMirelRoad> road OS_GUARDED_BY(lock);
        std::shared_ptr<DevMirelRoad> leaving; // ends while the driver goes on closing
        bool isOpen = false;
        bool hasSession = false;
        DevHeld resource = DevHeld::NO;
        std::atomic<bool> isScanning = false;
    };

    std::string Folder(EDBID_FIRMWARE a_part);
    void Find(EDBID_FIRMWARE a_part, const char* a_name);
    std::shared_ptr<DevMirelRoad> Road(EDBID_FIRMWARE a_part);
    // Gives the one before.
    std::shared_ptr<DevMirelRoad> SetRoad(EDBID_FIRMWARE a_part,
                                          std::shared_ptr<DevMirelRoad> a_road);
    bool IsLost(EDBID_FIRMWARE a_part); // it ended, or was ended, since it was loaded

    EDEVSTS Do(EDBID_FIRMWARE a_part, const char* a_command, const DevElements& a_elements = {},
               std::chrono::seconds a_patience = ms_usual);
    EDEVSTS DoWithImage(EDBID_FIRMWARE a_part, const char* a_command, const std::string& a_report);
    EDEVSTS Read(const std::string& a_reply);
    std::string AskVersion(EDBID_FIRMWARE a_part, const char* a_command);

    CDatabase& m_database;
    std::optional<DevMirelLog> m_log;      // for components in this process
    std::array<Component, 3> m_components; // by EDBID_FIRMWARE
    OsPtr<DevRavexe> m_begun;              // until the feeder's component is loaded
    std::atomic<int> m_taskId = 0;
    std::atomic<bool> m_isUsedToScan = false;
};
