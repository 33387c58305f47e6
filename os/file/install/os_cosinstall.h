// COsInstall: for the maker's installers and uninstallers. Finds which of the products that they
// know are on this machine, and removes them.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_export.h"
#include "os/file/os_cosfileinuse.h"

// What the caller knows of one product. An array of these ends with an empty brand.
struct OsFileProductList {
    struct Device {
        char name[64];
        char vendorId[16]; // hexadecimal; an empty one ends the list
        char productId[16];
    };
    char brand[64];
    char folder[64]; // also the name of its driver
    char kind[193];  // "adf" for a sheet-fed scanner, "flatbed" for an accessory
    char models[32][64];
    Device devices[32];
};

// What DeleteDriver does for a driver, a bit set.
enum : unsigned {
    OS_INSTALLDELETE_ISIS = 2, // runs the uninstall commands that begin with "ISIS="
    OS_INSTALLDELETE_CD = 4,   // "CD=": the driver's own uninstall script
    OS_INSTALLDELETE_BRISKPANEL = 8,
    OS_INSTALLDELETE_FOLDERS = 16, // the driver's folders, and its SANE backend
    OS_INSTALLDELETE_SANELIST = 32,
    OS_INSTALLDELETE_PROGRAMGROUPS = 64,
    OS_INSTALLDELETE_FLATBEDS = 128, // all accessories, when no sheet-fed driver is left
    OS_INSTALLDELETE_BRAND = 256,    // the maker's folders, when no driver is left
    OS_INSTALLDELETE_ALL = 65'535,
};

// One driver that was found.
struct OsInstallDriverItem {
    std::string name;   // the product's folder
    std::string status; // the last sign of it: "folder", "inuse", "online"...
    std::string kind;
    std::string cd; // these three from its setup file
    std::string dialog;
    std::string publisher;
    std::vector<std::string> models;
    std::vector<std::string> deviceNames;
    std::vector<std::string> hardwareIds;
    std::vector<std::string> programGroups;
    std::vector<std::string> uninstallCommands; // a prefix, and the path of a program
    std::vector<OsFileAndProcess> processes;    // that hold its files
    bool isOnline = false;
    bool hasLegacyLog = false;
    unsigned deletionFlags = 0; // set by the caller before DeleteDriver
};

class COsInstallImpl;

// UpdateDriverInfo, then walk the drivers. To remove one, set its deletion flags and call
// DeleteDriver: first as a dry run, which only tells the steps.
class OS_EXPORT COsInstall {
public:
    explicit COsInstall(const OsFileProductList* a_products); // which the caller keeps
    ~COsInstall();

    // Ends the life of all items that were handed out.
    EOSSTS UpdateDriverInfo(bool a_ignoreLogFolders);
    OsInstallDriverItem* GetFirstDriver();
    OsInstallDriverItem* GetNextDriver();
    const OsFileAndProcess* GetFirstDriverProcess(const OsInstallDriverItem* a_driver);
    const OsFileAndProcess* GetNextDriverProcess(const OsInstallDriverItem* a_driver);
    const char* GetFirstDriverProgramGroup(const OsInstallDriverItem* a_driver);
    const char* GetNextDriverProgramGroup(const OsInstallDriverItem* a_driver);
    OsInstallDriverItem* FindDriver(const char* a_name);

    // OS_STS_FILENOTFOUND: there was nothing to delete; OS_STS_INCOMPLETE: something is left.
    // OS_STS_BUSY: programs use the driver. The steps end with a null, and live until the next
    // call.
    EOSSTS DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                        const char* const** a_steps = nullptr);
    EOSSTS DeleteFlatbeds(bool a_isDryRun);
    EOSSTS DeleteBrand(bool a_isDryRun);
    EOSSTS DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun);
    EOSSTS DeleteStiWia(OsInstallDriverItem* a_driver, bool a_isDryRun); // Windows has these

private:
    OsPtr<COsInstallImpl> m_impl;
};
