// A driver with a simulated scanner, as a front end has one: tasks go in, replies come out.

#pragma once

#include <string>
#include <vector>

#include "tests/support/installed_tree.h"

struct DriverReply {
    std::string text;

    std::string Status() const { return (*this)["status"]; }
    std::string operator[](const std::string& a_element) const; // the first one's content
    // The value of a capability.
    std::string Value() const { return (*this)["valuecurrent"]; }
};

class RunningDriver {
public:
    // Each line is one for the simulator (simulator/README.md). Without a script for its imaging
    // component, which may be an empty one, scans go without.
    explicit RunningDriver(const std::vector<std::string>& a_lines = {},
                           const char* a_mirelScript = nullptr);
    ~RunningDriver(); // closes what is open

    DriverReply Do(const std::string& a_commands); // "<sessionend/>"
    std::string LastId() const;                    // as replies carry it
    DriverReply Get(const std::string& a_id);
    DriverReply Set(const std::string& a_id, const std::string& a_value);
    DriverReply
    SetImages(const std::string& a_tags); // that are wanted: "frontcolor_00,rearcolor_00"

    // Opens the driver, and begins a session.
    DriverReply Open();
    // From now on the driver can be closed and opened again: a process starts its services once.
    static bool KeepServices();
    // The next image, or why there is none. Waits for it.
    DriverReply Next();
    DriverReply Release(const DriverReply& a_image);
    // A whole scan: its images, released; the status that ended it is the last.
    std::vector<DriverReply> Scan();

    const InstalledTree& Tree() const { return m_tree; }
    std::string Log() const; // what the simulator was told
    // To the simulator, at any time; to its imaging component only in this process.
    static void Control(const std::string& a_line, const char* a_library = "device.so");

private:
    InstalledTree m_tree;
    std::string m_flags;
    int m_id = 0;
};
