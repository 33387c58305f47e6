// DevDiagnostics: the parts of the scanner, one by one, for whoever looks for what is broken.

#pragma once

#include <chrono>
#include <string>

#include "db/model/db_types.h"
#include "dev/dev_parts.h"
#include "dev/dev_types.h"
#include "os/process/os_costhread.h"

struct DeviceLog;

// Between Begin and End, which nest, a thread moves to and fro what the settings want to cycle. Of
// a scanner that is offline all fail.
class DevDiagnostics {
public:
    explicit DevDiagnostics(const DevParts& a_parts) : m_parts(a_parts) {}
    ~DevDiagnostics() { Stop(); }
    DevDiagnostics(const DevDiagnostics&) = delete;
    DevDiagnostics& operator=(const DevDiagnostics&) = delete;

    // Front ends run each test by its name. For the settings window the settings themselves act,
    // too: a change of one moves its part.
    EDEVSTS Begin(bool a_isForFrontEnd);
    EDEVSTS End();
    // One test; a_value is what the scanner makes of it. What the model lacks is passed over.
    EDEVSTS Run(const std::string& a_type, std::string* a_value);
    EDEVSTS GetInputs(DeviceLog* a_log); // what its sensors say now, for the settings window

    void Stop(); // however deep it is in; the scanner doesn't hear of it

private:
    using Clock = std::chrono::steady_clock;
    struct Motion;
    struct Turn {
        int last = 0;
        Clock::time_point next; // 0: it doesn't cycle
    };

    static void ResetSettings();
    EDEVSTS BeginDevice(EDBID_FIRMWARE a_part);
    EDEVSTS EndDevice(EDBID_FIRMWARE a_part);
    EDEVSTS Ask(const std::string& a_type, std::string* a_value, DeviceLog* a_log);
    void Cycle();
    void Move(const Motion& a_motion, Turn* a_turn);

    const DevParts m_parts;
    int m_depth = 0;
    COsThread m_thread; // last, so that it ends first
};
