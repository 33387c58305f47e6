// Records that the database stores for the driver and the device session, in addition to the
// settings.

#pragma once

#include <array>
#include <string>
#include <vector>

#include "db/model/db_types.h"

// Values from the front end's override file, which replace those of the settings in the scan setup.
// 0 means that the setting's value is used.
struct DbOverride {
    int documentType = 0;
    int ecdo = 0;
    int ecdoCustom = 0;
};

// A color that the scanner can remove from images. Lists of these colors begin with the entry
// "(none)", with which no color is removed.
struct DbEcdo {
    int value = 0;           // in the setting ECDO or ECDOCUSTOM; 0 if it can't be selected
    std::string name;        // in tasks and for the feeder
    std::string flatbedName; // for the flatbed
    std::string label;       // for users, in their language
    std::string algorithm;   // such as "normal", or "mmcdo" for several colors at once
};

// A color table, which can be selected with the setting COLORTABLE.
struct DbColorTable {
    int value = 0;
    std::string name;
    std::string label;
};

// The settings for the scan from which the scanner learns a custom dropout color.
struct DbEcdoCustomSettings {
    std::string name;
    int imageFormat = 0;
    int documentType = 0;
    int mediaType = 0;
    int resolution = 0;
    int contrast = 0;
    int halftone = 0;
    int threshold = 0;
    // The values of the settings FIRMWARE and WINDOWBIN before the scanner learns the color. They
    // are restored afterwards.
    int firmware = 0;
    int windowBin = 0;
};

// Which logs and images are written to diagnose faults.
struct DbDebugSettings {
    std::string logging;
    int level = 0;
    std::string imagesFromScanner;
    std::string imagesToApplication;
};

// Options of the simulator. One record contains those that the user has selected, and another one
// those that the device library offers.
struct DbSimulatorOptions {
    struct Inquiry {
        std::string id;
        std::string value;
        std::string text; // for users; may be empty
    };
    std::string simulation;
    std::string model;
    std::string flatbed;
    std::vector<std::string> models;
    std::vector<std::string> flatbeds;
    std::vector<Inquiry> inquiries;
};

// The content of a text that is printed on sheets or stamped into images.
struct DbPrintedText {
    const char* codes = ""; // one character for each part, such as T for the time
    int delimiter = 0;
    int dateFormat = 0;
    int timeFormat = 0;
    int counter = 0;
    int counterDigits = 0;
    int counterFormat = 0;
    int documentIndex = 0;
    int sheetIndex = 0;
    std::array<const char*, 6> messages = {};
    // The templates of the four fields of the image address. A template defines the content and the
    // length of a field (see CDbIa).
    std::array<const char*, 4> addresses = {};
};
