// RunningDriver: a driver with a simulated scanner. Tests send tasks to it, as a front end does.

#pragma once

#include <string>
#include <vector>

#include "tests/support/installed_tree.h"

struct DriverReply {
    std::string text;

    std::string Status() const { return (*this)["status"]; }
    // Returns the content of the first element of this name, or an empty string if there is none.
    std::string operator[](const std::string& a_element) const;
    // Returns the value of the setting, in the reply to <get>.
    std::string GetSettingValue() const { return (*this)["valuecurrent"]; }
};

class RunningDriver {
public:
    // a_simulatorLines are lines for the simulator (simulator/README.md). a_mirelScript is the
    // script for the simulated imaging component, and may be empty. If it is null, scans run
    // without the component.
    explicit RunningDriver(const std::vector<std::string>& a_simulatorLines = {},
                           const char* a_mirelScript = nullptr);
    ~RunningDriver(); // closes the driver

    DriverReply
    SendCommands(const std::string& a_commands); // sends commands, such as "<sessionend/>"
    std::string GetLastTaskId() const;           // id of the last task, with leading zeros
    DriverReply Get(const std::string& a_settingId);
    DriverReply Set(const std::string& a_settingId, const std::string& a_value);
    // Selects the images that a scan delivers, such as "frontcolor_00,rearcolor_00".
    DriverReply SelectImages(const std::string& a_windowTags);

    // Opens the driver and begins a session.
    DriverReply Open();
    // Keeps the OS services running while the driver is closed. Otherwise, the driver can't be
    // opened again in this process.
    static bool KeepServicesRunning();
    // Waits for the next image and returns its report, or the reply with the status that ended the
    // scan.
    DriverReply Next();
    DriverReply ReleaseImage(const DriverReply& a_image);
    // Runs a complete scan and releases its images. Returns the reply for each image, and then the
    // reply that ended the scan. If the scan can't begin, returns the reply to <scanbegin>.
    std::vector<DriverReply> RunScan();

    const TemporaryRoot& Tree() const { return m_tree; }
    std::string Log() const; // the log of the simulator, with all tasks that it received
    // Sends a line to the simulator; may be called at any time. The simulated imaging component can
    // be controlled only if it is loaded in this process.
    static void ControlSimulator(const std::string& a_simulatorLine,
                                 const char* a_libraryName = "device.so");

private:
    TemporaryRoot m_tree;
    std::string m_simulatorFlags;
    int m_lastTaskId = 0;
};
