// What the database keeps for the driver and the device session, beside the capabilities.

#pragma once

#include <array>
#include <string>
#include <vector>

#include "db/model/db_types.h"

// Values that a caller's override file lays over a scan's set-up; 0 is none.
struct DbOverride {
    int documentType = 0;
    int ecdo = 0;
    int ecdoCustom = 0;
};

// A color that the scanner can drop out. The first of a list is "(none)".
struct DbEcdo {
    int value = 0; // of ECDO or ECDOCUSTOM; 0 until it has one
    std::string name;
    std::string flatbedName; // as the flatbed knows it
    std::string label;
    std::string algorithm; // "normal", "normalformdata", "mmcdo" for several colors at once, ...
};

struct DbColorTable {
    int value = 0;
    std::string name;
    std::string label;
};

// The settings under which a custom dropout color is learned.
struct DbEcdoCustomSettings {
    std::string name;
    int imageFormat = 0;
    int documentType = 0;
    int mediaType = 0;
    int resolution = 0;
    int contrast = 0;
    int halftone = 0;
    int threshold = 0;
    int firmware = 0;
    int windowBin = 0;
};

// What the settings window chose to have written down.
struct DbDebugSettings {
    std::string logging;
    int level = 0;
    std::string imagesFromScanner;
    std::string imagesToApplication;
};

// A scanner in software: what a caller chose, or what a device library offers.
struct DbSimulation {
    struct Inquiry {
        std::string id;
        std::string value;
        std::string text;
    };
    std::string simulation;
    std::string model;
    std::string flatbed;
    std::vector<std::string> models;
    std::vector<std::string> flatbeds;
    std::vector<Inquiry> inquiries; // offered ones have a text, chosen ones only a value
};

// What is printed on a sheet or into an image: codes, and what stands behind them.
struct DbPrintFields {
    const char* codes = "";
    int delimiter = 0;
    int dateFormat = 0;
    int timeFormat = 0;
    int counter = 0;
    int counterDigits = 0;
    int counterFormat = 0;
    int documentIndex = 0;
    int sheetIndex = 0;
    std::array<const char*, 6> messages = {};
    std::array<const char*, 4> addresses = {}; // templates of the image address
};
