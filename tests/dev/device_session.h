// A device session with a scanner in software, as the driver holds one.

#pragma once

#include <string>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/window/drv_cdrvassistant.h"
#include "tests/support/running_services.h"

// An image as a test looks at it.
struct ScannedImage {
    std::string report;
    int sheet;

    std::string operator[](const char* a_element) const;
};

class DeviceSession : public RunningServices {
public:
    // Each line is one for the simulator (simulator/README.md). Without a script for its imaging
    // component, which may be an empty one, scans go without.
    explicit DeviceSession(const std::vector<std::string>& a_lines = {},
                           const char* a_model = "tav100", const char* a_mirelScript = nullptr);

    EDEVSTS Open();  // and begins the session
    EDEVSTS Begin(); // sends the settings, and begins a scan
    // Fetches images and releases them, and sends answers to the scanner, as the driver does. Gives
    // the status that ended it.
    EDEVSTS Finish(std::vector<ScannedImage>* a_images = nullptr);
    EDEVSTS Next(DevOutput* a_output); // waits for it
    std::string Events();              // that the front end would see

    void Control(const char* a_line, const char* a_model = nullptr); // to the simulator, or another
    std::string Log() const; // what the simulator was told, where a line asked for a log

    CDatabase database;
    CDrvAssistant assistant; // the scan thread of a device that goes still asks it
    CDev device;

private:
    const std::string m_log;
};

int CountOf(const std::string& a_text, const std::string& a_word);
