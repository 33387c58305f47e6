// FakeModel: a scanner model with fake libraries, which record the tasks that they get.
// DisguisedProcess: makes a process look like another program.

#pragma once

#include <string>
#include <unistd.h>
#include <vector>

#include "os/device/os_usbfind.h"
#include "tests/support/installed_tree.h"

class FakeModel {
public:
    // Compiles the library and installs it as device.so. If a_hasEvents is true, it is also
    // installed as deviceevent.so.
    FakeModel(const TemporaryRoot& a_tree, const std::string& a_name, bool a_hasEvents = false);

    std::string GetLibraryPath(const char* a_name = "device.so") const
    {
        return m_folder + "/" + a_name;
    }
    // Returns the content of a <device> element for a scanner of this model. a_wire is the name of
    // the connection, such as "usb" or "ether".
    std::string CreateDeviceElements(const std::string& a_wire,
                                     const std::string& a_serialNumber = "1") const;

    // Sets the status with which the library replies to the next a_count tasks with this command,
    // such as "busy" or "fail". With "crash", the library throws an exception instead.
    void SetStatus(const std::string& a_command, const std::string& a_status, int a_count) const;
    std::string ReadTasks() const; // all tasks, in their order
    std::vector<std::string> ReadCommands() const;
    size_t CountCommands(const std::string& a_command) const;

    // Calls the callback that was registered under the name a_callbackName. Returns false if there
    // is none.
    bool CallCallback(const std::string& a_callbackName, const std::string& a_elements,
                      OsUsbFind* a_record = nullptr) const;
    bool IsLoaded() const;

private:
    const std::string m_name;
    const std::string m_folder;
};

// Makes a process look like another program: while the object exists, the calling thread and the
// threads that it starts afterwards see a_program as the command line of a_process. Other tests on
// this computer aren't affected. IsEffective returns false if the system doesn't permit this.
class DisguisedProcess {
public:
    DisguisedProcess(const TemporaryRoot& a_tree, const std::string& a_program,
                     pid_t a_process = getpid());
    ~DisguisedProcess();
    bool IsEffective() const { return m_isSeen; }

private:
    const std::string m_commandLine; // path of the process's command line in /proc
    bool m_isSeen = false;
};
