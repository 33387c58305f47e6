// The class COsInstall, with which installers and uninstallers find and delete installed drivers.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_export.h"
#include "os/file/os_cosfileinuse.h"

// A product whose driver COsInstall can find and delete. The array of products that COsInstall
// receives ends with an element whose brand is an empty string.
struct OsFileProductList {
    // A USB device of the product.
    struct Device {
        char name[64];
        char vendorId[16];  // hexadecimal; empty after the last device
        char productId[16]; // hexadecimal
    };
    char brand[64];
    char folder[64];     // the name of the driver, and of its folder
    char kind[193];      // "adf" for a sheet-fed scanner, "flatbed" for an accessory
    char models[32][64]; // names of the flatbeds that the product can use
    Device devices[32];
};

// Flags for OsInstallDriverItem::deletionFlags, which specify what COsInstall::DeleteDriver does.
// Each command in OsInstallDriverItem::uninstallCommands begins with a prefix, such as "CD=", and
// is only run if the flag for this prefix is set.
enum : unsigned {
    OS_INSTALLDELETE_ISIS = 2, // runs the uninstall commands with the prefix "ISIS="
    OS_INSTALLDELETE_CD = 4,   // runs the driver's own uninstall script, which has the prefix "CD="
    OS_INSTALLDELETE_BRISKPANEL = 8, // runs the uninstall commands with the prefix "BRISKPANEL="
    OS_INSTALLDELETE_FOLDERS = 16,   // deletes the driver's folders and its SANE backend
    OS_INSTALLDELETE_SANELIST = 32,  // deletes the driver from SANE's list of backends
    OS_INSTALLDELETE_PROGRAMGROUPS = 64, // deletes the driver's program group folders
    OS_INSTALLDELETE_FLATBEDS = 128,     // deletes all flatbed drivers if no other driver remains
    OS_INSTALLDELETE_BRAND = 256, // deletes the configured brand's folders if no driver remains
    OS_INSTALLDELETE_ALL = 65'535,
};

// A driver that COsInstall::UpdateDriverInfo has found.
struct OsInstallDriverItem {
    std::string name;      // the name of the driver, and of its folder
    std::string status;    // why the driver is in the list, such as "folder", "inuse" or "online"
    std::string kind;      // "adf" or "flatbed"
    std::string cd;        // the value of "CD=" in the driver's setup.txt
    std::string dialog;    // the value of "Dialog=" in the driver's setup.txt
    std::string publisher; // the value of "PublisherName=" in the driver's setup.txt
    std::vector<std::string> models;
    std::vector<std::string> deviceNames;
    std::vector<std::string> hardwareIds;
    std::vector<std::string> programGroups;     // always empty on Linux
    std::vector<std::string> uninstallCommands; // a prefix such as "CD=" and the path of a program
    std::vector<OsFileAndProcess> processes;    // processes that have files of the driver open
    bool isOnline = false;                      // a scanner of this driver is connected
    bool hasLegacyLog = false;                  // a log folder of an old version exists
    unsigned deletionFlags = 0; // OS_INSTALLDELETE_...; set by the caller before DeleteDriver
};

class COsInstallImpl;

// Finds installed drivers and deletes them. Call UpdateDriverInfo first. To delete a driver, set
// its deletionFlags and call DeleteDriver. If a_isDryRun is true, the functions don't delete
// anything, but continue as if they had. Use each object on one thread only.
class OS_EXPORT COsInstall {
public:
    // a_products isn't copied, and must remain valid as long as this object exists.
    explicit COsInstall(const OsFileProductList* a_products);
    ~COsInstall();

    // Searches for installed drivers, and for connected scanners whose driver isn't installed. All
    // pointers that this object has returned before become invalid.
    //
    // If a_ignoreLogFolders is true, folders below /var, such as log folders, don't count as parts
    // of a driver.
    EOSSTS UpdateDriverInfo(bool a_ignoreLogFolders);
    // Returns the first driver that UpdateDriverInfo has found, or null if there is none.
    OsInstallDriverItem* GetFirstDriver();
    // Returns the next driver, or null after the last one.
    OsInstallDriverItem* GetNextDriver();
    // Returns the first process that has files of the driver open, or null if there is none.
    const OsFileAndProcess* GetFirstDriverProcess(const OsInstallDriverItem* a_driver);
    // Returns the next process that has files of the driver open, or null after the last one.
    const OsFileAndProcess* GetNextDriverProcess(const OsInstallDriverItem* a_driver);
    // Returns the first folder in OsInstallDriverItem::programGroups, or null if there is none.
    const char* GetFirstDriverProgramGroup(const OsInstallDriverItem* a_driver);
    // Returns the next folder in OsInstallDriverItem::programGroups, or null after the last one.
    const char* GetNextDriverProgramGroup(const OsInstallDriverItem* a_driver);
    // Returns the first driver whose `name` or `dialog` is a_name, or whose `deviceNames` contain
    // a_name (see OsInstallDriverItem). Ignores the case. Returns null if there is no such driver.
    OsInstallDriverItem* FindDriver(const char* a_name);

    // Deletes the parts of the driver that its deletionFlags specify. Does the same for its flatbed
    // drivers, unless another driver may need them. *a_steps receives descriptions of the steps,
    // with a null pointer at the end. They are valid until this object deletes something again.
    //
    // Errors:
    // - OS_STS_FILENOTFOUND: nothing was deleted. This status is also returned if only parts for
    //   SANE were deleted.
    // - OS_STS_INCOMPLETE: a step has failed.
    // - OS_STS_BUSY: programs were using the driver when UpdateDriverInfo was called. Nothing is
    //   deleted.
    // - OS_STS_ACCESSDENIED: this process doesn't run as root. Nothing is deleted.
    EOSSTS DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                        const char* const** a_steps = nullptr);
    // Deletes all flatbed drivers. Does nothing if the driver of a sheet-fed scanner is installed,
    // because this driver may need them.
    EOSSTS DeleteFlatbeds(bool a_isDryRun);
    // Deletes the folders of the configured brand, such as /opt/morva, unless they still contain a
    // driver.
    EOSSTS DeleteBrand(bool a_isDryRun);
    // Deletes the folders in OsInstallDriverItem::programGroups.
    EOSSTS DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun);
    EOSSTS DeleteStiWia(OsInstallDriverItem* a_driver, bool a_isDryRun); // does nothing on Linux

private:
    OsPtr<COsInstallImpl> m_impl;
};
