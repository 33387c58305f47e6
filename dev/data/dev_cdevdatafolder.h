// Where the data of a model's scanners lie, and whose turn it is to touch them.

#pragma once

#include <string>

#include "db/model/db_types.h"
#include "os/file/os_cosfile.h"

class CDatabase;

// The scanner as its folders and records call it.
struct DevDataScanner {
    DevDataScanner(EDBID_FIRMWARE a_part, CDatabase& a_database, std::string a_serialNumber);

    std::string folder; // of its model
    std::string model;
    std::string serialNumber;
};

// A scanner's folder, which is ours while this object lives: every other thread and process waits.
// A lock that a killed process leaves behind holds nobody up.
class DevDataFolder {
public:
    // Waits for up to 10 seconds. Without a serial number it is the folder above all of them.
    EOSSTS Open(const std::string& a_modelFolder, const std::string& a_serialNumber);
    // The same for who only looks: a scanner of that number may never have been here, and its
    // folder isn't made.
    EOSSTS Find(const std::string& a_modelFolder, const std::string& a_serialNumber);
    const std::string& Path() const { return m_path; }
    std::string Path(const std::string& a_name) const { return m_path + "/" + a_name; }

private:
    std::string m_path;
    COsFile m_lock;
};
