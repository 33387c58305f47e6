// DeviceSession: a device session with the simulator, for tests that don't need DriverEntry.

#pragma once

#include <string>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/window/drv_cdrvassistant.h"
#include "tests/support/running_services.h"

// A scanned image. operator[] returns the content of an element in its report.
struct ScannedImage {
    std::string report;
    int sheet; // number of the sheet in the session

    std::string operator[](const char* a_element) const;
};

class DeviceSession : public RunningServices {
public:
    // a_simulatorLines are lines for the simulator, and a_mirelScript has lines for the imaging
    // component (simulator/README.md). If a_mirelScript is null, scans don't use an imaging
    // component.
    explicit DeviceSession(const std::vector<std::string>& a_simulatorLines = {},
                           const char* a_model = "tav100", const char* a_mirelScript = nullptr);

    EDEVSTS Open();      // opens the device, and begins the session
    EDEVSTS BeginScan(); // sends the scan setup, and begins a scan
    // Fetches and releases the remaining images, as the driver does. Also sends the user's answers
    // to the scanner. Returns the status that ended the scan.
    EDEVSTS ReleaseRemainingImages(std::vector<ScannedImage>* a_images = nullptr);
    EDEVSTS Next(DevScanOutput* a_output); // waits for the next image
    std::string FetchEventNames();         // returns the names of the new events

    // Sends a line to the simulator. a_model is the model whose device library gets the line. By
    // default, this is the library of the feeder.
    void ControlSimulator(const char* a_simulatorLine, const char* a_model = nullptr);
    std::string Log() const; // returns the simulator's log of all tasks

    CDatabase database;
    CDrvAssistant assistant; // declared before device, whose scan thread uses it
    CDev device;

private:
    const std::string m_logPath;
};

// Returns how often a_word occurs in a_text.
int CountOccurrences(const std::string& a_text, const std::string& a_word);
