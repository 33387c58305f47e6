// A scanner model whose libraries write down what they are told.

#pragma once

#include <string>
#include <unistd.h>
#include <vector>

#include "os/device/os_usbfind.h"
#include "tests/support/installed_tree.h"

class FakeModel {
public:
    // Installed as device.so, and with a_hasEvents also as deviceevent.so.
    FakeModel(const InstalledTree& a_tree, const std::string& a_name, bool a_hasEvents = false);

    std::string Library(const char* a_name = "device.so") const { return m_folder + "/" + a_name; }
    // What stands in its <device>, on a connection: "usb", "ether"...
    std::string Device(const std::string& a_wire, const std::string& a_serialNumber = "1") const;

    // The next a_count times the command is answered so: "busy", "fail", "crash".
    void Answer(const std::string& a_command, const std::string& a_status, int a_count) const;
    std::string Tasks() const; // as they came
    std::vector<std::string> Commands() const;
    size_t Count(const std::string& a_command) const;

    // Calls what was registered under that name; false when nothing is.
    bool Report(const std::string& a_callback, const std::string& a_elements,
                OsUsbFind* a_record = nullptr) const;
    bool IsLoaded() const;

private:
    const std::string m_name;
    const std::string m_folder;
};

// While it lives, the calling thread and those that it starts take a process for another program;
// the other tests on this computer don't. Not seen where the system forbids that.
class Disguise {
public:
    Disguise(const InstalledTree& a_tree, const std::string& a_program, pid_t a_process = getpid());
    ~Disguise();
    bool IsSeen() const { return m_isSeen; }

private:
    const std::string m_commandLine; // as the system shows it
    bool m_isSeen = false;
};
