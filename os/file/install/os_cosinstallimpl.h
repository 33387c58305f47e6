// COsInstallImpl, the implementation of COsInstall, and functions that its .cpp files share.

#pragma once

#include <span>
#include <string>
#include <vector>

#include "os/file/install/os_cosinstall.h"

class OsDriverDeletion;

// The implementation of COsInstall. The comments in COsInstall describe most of the public
// functions.
class COsInstallImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posinstallimpl is null...";

    explicit COsInstallImpl(const OsFileProductList* a_products) : m_products(a_products) {}

    EOSSTS UpdateDriverInfo(bool a_ignoreLogFolders);
    // Returns the first driver if a_fromStart is true, otherwise the next one. Returns null after
    // the last driver.
    OsInstallDriverItem* GetNextDriver(bool a_fromStart);
    // Returns the first process that has files of a_driver open if a_fromStart is true, otherwise
    // the next one. Returns null after the last process.
    const OsFileAndProcess* GetNextProcessUsingDriver(const OsInstallDriverItem* a_driver,
                                                      bool a_fromStart);
    // Like GetNextDriver, but returns the folders in a_driver->programGroups.
    const char* GetNextProgramGroup(const OsInstallDriverItem* a_driver, bool a_fromStart);
    OsInstallDriverItem* FindDriver(const char* a_name);

    EOSSTS DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                        const char* const** a_steps);
    EOSSTS DeleteFlatbeds(bool a_isDryRun);
    EOSSTS DeleteBrand(bool a_isDryRun);
    EOSSTS DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun);

private:
    // Returns the products in m_products that belong to the configured brand.
    std::vector<const OsFileProductList*> GetProductsOfBrand() const;
    // Returns true if a_folder contains a driver that m_products lists for the configured brand.
    // a_driverKind is "adf", "flatbed", or empty for all drivers. If a_deletion is a dry run,
    // ignores the drivers that would have been deleted by now.
    bool ContainsDriverOfBrand(const OsDriverDeletion& a_deletion, const std::string& a_folder,
                               const std::string& a_driverKind) const;
    // Returns true if a_folder contains a driver that m_products doesn't list for the configured
    // brand, such as the driver of a new model.
    bool ContainsUnlistedDriver(const std::string& a_folder) const;
    // Returns true if a_driver is a flatbed driver, and m_drivers lacks a driver for at least one
    // model in a_driver.models.
    bool IsFlatbedWithMissingModelDriver(const OsInstallDriverItem& a_driver);

    EOSSTS DeleteDriverAndAccessories(OsDriverDeletion& a_deletion, OsInstallDriverItem* a_driver);
    EOSSTS DeleteUnneededFlatbedDrivers(OsDriverDeletion& a_deletion,
                                        const OsInstallDriverItem& a_driver);
    EOSSTS DeleteFlatbedDrivers(OsDriverDeletion& a_deletion);
    EOSSTS DeleteBrandFolders(OsDriverDeletion& a_deletion);

    const OsFileProductList* const m_products;
    std::vector<std::string> m_locations; // paths at which drivers can be installed
    std::vector<OsInstallDriverItem> m_drivers;
    std::vector<std::string> m_steps;        // descriptions of the steps of the last deletion
    std::vector<const char*> m_stepPointers; // m_steps in the form that DeleteDriver returns

    size_t m_nextDriver = 0;       // index of the driver that GetNextDriver returns next
    size_t m_nextProcess = 0;      // the same for GetNextProcessUsingDriver
    size_t m_nextProgramGroup = 0; // the same for GetNextProgramGroup
};

std::string OsGetConfiguredBrandName(); // returns the name of the configured brand
std::string OsGetDriversFolder();       // returns the folder that contains a folder for each driver
// Returns a_paths with the configured brand instead of the word "morva". If the brand is "Acme",
// for example, "/opt/morva" becomes "/opt/acme" and "/opt/Acme". Returns an empty list if the brand
// can't be used in a path.
std::vector<std::string> OsReplaceMorvaWithBrand(std::span<const char* const> a_paths);
bool OsEqualsIgnoringCase(const std::string& a_left, const std::string& a_right);
std::string OsReadFileOrEmpty(const std::string& a_path); // returns an empty string after an error
