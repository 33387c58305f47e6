// The folders in which data about scanners is stored, and the lock that protects them.

#pragma once

#include <string>

#include "db/model/db_types.h"
#include "os/file/os_cosfile.h"

class CDatabase;

// The names that identify a scanner in its data folder and in the history of its scans.
struct DevScannerNames {
    DevScannerNames(EDBID_FIRMWARE a_device, CDatabase& a_database, std::string a_serialNumber);

    std::string folder; // name of the model's folder
    std::string model;
    std::string serialNumber;
};

// The data folder of a scanner. From Open or Find until the destructor, the object locks the data
// of all scanners of the model, so that other threads and processes wait.
class DevDataFolderLock {
public:
    // Locks the data, and creates the scanner's folder if necessary. Waits up to 10 seconds for the
    // lock. If a_serialNumber is empty, GetPath returns the folder with the data of all scanners of
    // the model.
    EOSSTS Open(const std::string& a_modelFolder, const std::string& a_serialNumber);
    // Like Open, but doesn't create the scanner's folder, and succeeds even if this folder doesn't
    // exist. Use this to read data.
    EOSSTS Find(const std::string& a_modelFolder, const std::string& a_serialNumber);
    const std::string& GetPath() const { return m_path; }
    std::string GetPath(const std::string& a_fileName) const { return m_path + "/" + a_fileName; }

private:
    std::string m_path;
    COsFile m_lock;
};
