// What stands behind a COsInstall: the inventory, and the steps of a removal.

#pragma once

#include <span>
#include <string>
#include <vector>

#include "os/file/install/os_cosinstall.h"

class OsRemoval;

class COsInstallImpl {
public:
    static constexpr const char* ms_missing = "m_posinstallimpl is null...";

    explicit COsInstallImpl(const OsFileProductList* a_products) : m_products(a_products) {}

    EOSSTS UpdateDriverInfo(bool a_ignoreLogFolders);
    OsInstallDriverItem* GetDriver(bool a_isFirst);
    const OsFileAndProcess* GetProcess(const OsInstallDriverItem* a_driver, bool a_isFirst);
    const char* GetProgramGroup(const OsInstallDriverItem* a_driver, bool a_isFirst);
    OsInstallDriverItem* FindDriver(const char* a_name);

    EOSSTS DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                        const char* const** a_steps);
    EOSSTS DeleteFlatbeds(bool a_isDryRun);
    EOSSTS DeleteBrand(bool a_isDryRun);
    EOSSTS DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun);

private:
    // The products of the brand that this installation is for.
    std::vector<const OsFileProductList*> Products() const;
    // Whether the folder holds one of them, of that kind or, when it's empty, of any.
    bool HasProduct(const OsRemoval& a_removal, const std::string& a_folder,
                    const std::string& a_kind) const;
    // Whether there is a driver that the caller's list, perhaps an older one, doesn't know.
    bool HasUnknownDriver(const std::string& a_folder) const;
    bool IsMissingAccessory(const OsInstallDriverItem& a_item);

    EOSSTS RemoveDriver(OsRemoval& a_removal, OsInstallDriverItem* a_driver);
    EOSSTS RemoveAccessories(OsRemoval& a_removal, const OsInstallDriverItem& a_driver);
    EOSSTS RemoveFlatbeds(OsRemoval& a_removal);
    EOSSTS RemoveBrand(OsRemoval& a_removal);

    const OsFileProductList* const m_products;
    std::vector<std::string> m_locations; // where drivers may have files
    std::vector<OsInstallDriverItem> m_drivers;
    std::vector<std::string> m_steps; // of the last removal
    std::vector<const char*> m_stepPointers;

    // Where the walks are.
    size_t m_driver = 0;
    size_t m_process = 0;
    size_t m_programGroup = 0;
};

std::string OsInstallBrand();
std::string OsInstallDrivers(); // the folder in which each driver has its own
// Paths of the maker's folders, under the brand's own name. None when it has no usable one.
std::vector<std::string> OsBrandPaths(std::span<const char* const> a_paths);
bool OsIsSameName(const std::string& a_left, const std::string& a_right); // in any letter case
std::string OsInstallReadFile(const std::string& a_path);                 // empty when missing
