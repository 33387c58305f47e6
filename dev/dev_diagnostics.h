// DevDiagnostics: tests of single parts of the scanner, to find faults.

#pragma once

#include <chrono>
#include <string>

#include "db/model/db_types.h"
#include "dev/dev_parts.h"
#include "dev/dev_types.h"
#include "os/process/os_costhread.h"

struct DeviceLog;

// Tests single parts of the scanner, such as lamps and motors. Between Begin and End, a thread
// tests a part again and again while the part's setting, such as DB_ID_DIAGTRAY, has the value
// "cycle". Calls of Begin and End can be nested. Begin, End and Run fail if the scanner is offline.
//
// Only one thread at a time may call these functions. Run and End may be called without the
// driver's task lock, because they can take long.
class DevDiagnostics {
public:
    explicit DevDiagnostics(const DevSessionParts& a_parts) : m_parts(a_parts) {}
    ~DevDiagnostics() { Stop(); }
    DevDiagnostics(const DevDiagnostics&) = delete;
    DevDiagnostics& operator=(const DevDiagnostics&) = delete;

    // Starts diagnostic mode, for a front end or for the settings window. For the settings window,
    // each change of a diagnostic setting immediately tests the part that the setting controls.
    EDEVSTS Begin(bool a_isForFrontEnd);
    EDEVSTS End();
    // Runs the test a_testType. a_value is the test's argument and receives the scanner's result.
    // Tests that the model doesn't support are skipped, which counts as success.
    EDEVSTS Run(const std::string& a_testType, std::string* a_value);
    // Reads the current state of the scanner's sensors into a_log. Does nothing if the scanner is
    // offline, or if diagnostic mode wasn't started for the settings window.
    EDEVSTS ReadSensorStates(DeviceLog* a_log);

    // Stops the thread, which can take up to 70 seconds, and ends diagnostic mode in the driver,
    // but not in the scanner. CDev calls this when a session ends.
    void Stop();

private:
    using Clock = std::chrono::steady_clock;
    struct CyclingPart;
    struct CycleState {
        int last = 0;
        Clock::time_point next; // time of the next movement; 0 if the setting isn't "cycle"
    };

    static void ResetDiagnosticSettings();
    EDEVSTS BeginDiagnosticsInDevice(EDBID_FIRMWARE a_device);
    EDEVSTS EndDiagnosticsInDevice(EDBID_FIRMWARE a_device);
    EDEVSTS RunTestInDevice(const std::string& a_testType, std::string* a_inputAndResult,
                            DeviceLog* a_log);
    void RepeatTestsUntilStopped();
    void Move(const CyclingPart& a_part, CycleState* a_state);

    const DevSessionParts m_parts;
    int m_nestingDepth = 0;
    COsThread m_thread; // declared last, so that it ends before the other members are destroyed
};
