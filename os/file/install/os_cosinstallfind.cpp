// The part of COsInstallImpl that finds the installed drivers.

#include "os/file/install/os_cosinstallimpl.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <strings.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"

std::string OsGetConfiguredBrandName()
{
    return COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT);
}

std::string OsReadFileOrEmpty(const std::string& a_path)
{
    char* text = nullptr;
    uint32_t length = 0;
    // If the file can't be read, the result is an empty string.
    std::ignore = COsFile::ReadFile(a_path.c_str(), &text, true, 0, &length);
    const std::string result(OsStrOrDefault(text), length);
    OsMemFree(text);
    return result;
}

bool OsEqualsIgnoringCase(const std::string& a_left, const std::string& a_right)
{
    return strcasecmp(a_left.c_str(), a_right.c_str()) == 0;
}

namespace {

constexpr const char* s_locations[] = {
    "/opt/morva",
    "/usr/lib/sane",
    "/usr/lib64/sane",
    "/usr/local/lib/twain/morva",
    "/usr/local/lib/libopenusb.so",
    "/usr/local/lib/libtwaindsm.so",
    "/usr/local/lib64/twain/morva",
    "/usr/local/lib64/libopenusb.so",
    "/usr/local/lib64/libtwaindsm.so",
    "/var/morva",
};
constexpr std::string_view s_brandWord = "morva"; // the word that OsReplaceMorvaWithBrand replaces

// Returns the folder in which old versions of the driver a_driverName wrote their logs.
std::string GetLegacyLogFolder(const std::string& a_driverName)
{
    const std::string brand = OsGetConfiguredBrandName();
    return "/var/" + (OsEqualsIgnoringCase(brand, "morva") ? "tav_morva" : brand) + '/' +
           a_driverName;
}

// Returns the hardware IDs of all connected USB devices, such as "USB\VID_1234&PID_5678".
std::vector<std::string> ReadConnectedHardwareIds()
{
    std::vector<std::string> ids;
    OsForEachEntry("/sys/bus/usb/devices", [&ids](const OsFolderEntry& a_entry) {
        const std::string vendor = OsReadFileOrEmpty(a_entry.path + "/idVendor").substr(0, 4);
        const std::string product = OsReadFileOrEmpty(a_entry.path + "/idProduct").substr(0, 4);
        if (!vendor.empty() && !product.empty()) {
            ids.push_back("USB\\VID_" + vendor + "&PID_" + product);
        }
        return true;
    });
    return ids;
}

template <size_t Size>
std::vector<std::string> ToStringVector(const char (&a_strings)[Size][64])
{
    std::vector<std::string> result;
    for (size_t i = 0; i < Size && a_strings[i][0] != '\0'; ++i) {
        result.emplace_back(a_strings[i]);
    }
    return result;
}

std::string RemoveHexPrefix(std::string a_id)
{
    for (size_t at; (at = a_id.find("0x")) != std::string::npos;) {
        a_id.erase(at, 2);
    }
    return a_id;
}

// Returns a description of the driver that contains only the data of the product list.
OsInstallDriverItem CreateDriverItem(const OsFileProductList& a_product)
{
    OsInstallDriverItem item;
    item.name = a_product.folder;
    item.kind = a_product.kind;
    item.models = ToStringVector(a_product.models);
    for (const OsFileProductList::Device& device : a_product.devices) {
        if (device.vendorId[0] == '\0') {
            break;
        }
        item.deviceNames.emplace_back(device.name);
        item.hardwareIds.push_back("USB\\VID_" + RemoveHexPrefix(device.vendorId) + "&PID_" +
                                   RemoveHexPrefix(device.productId));
    }
    return item;
}

void ReadSetupFile(const std::string& a_path, OsInstallDriverItem* a_driver)
{
    const struct {
        const char* key;
        std::string* value;
    } keys[] = {{"CD=", &a_driver->cd},
                {"Dialog=", &a_driver->dialog},
                {"PublisherName=", &a_driver->publisher}};
    std::string text = OsReadFileOrEmpty(a_path);
    char* rest = nullptr;
    for (const char* line = COsString::SStrTok(text.data(), "\r\n", &rest); line != nullptr;
         line = COsString::SStrTok(nullptr, "\r\n", &rest)) {
        for (const auto& [key, value] : keys) {
            if (COsString::StrStartsWith(line, key, true)) {
                *value = line + std::strlen(key);
            }
        }
    }
}

// Reads the driver's setup file, and searches for the driver's uninstall script.
void ReadDriverFolder(const std::string& a_folder, OsInstallDriverItem* a_driver)
{
    ReadSetupFile(a_folder + "/lib/setup.txt", a_driver);
    const std::string script = a_folder + "/install/uninstall.sh";
    if (COsFile::Exists(script.c_str())) {
        a_driver->uninstallCommands = {"CD=" + script};
        a_driver->status = "uninstallcd";
    }
}

// Adds the processes in a_processes that have files of the driver open.
void AddProcessesUsingDriver(const std::vector<OsFileAndProcess>& a_processes,
                             OsInstallDriverItem* a_driver)
{
    const std::string folder = '/' + a_driver->name + '/';
    for (const OsFileAndProcess& user : a_processes) {
        if (std::strstr(user.file, folder.c_str()) != nullptr &&
            !OsContainsProcess(a_driver->processes, user.processId)) {
            a_driver->processes.push_back(user);
            a_driver->status = "inuse";
        }
    }
}

bool IsScannerConnected(const OsInstallDriverItem& a_driver,
                        const std::vector<std::string>& a_connectedHardwareIds)
{
    return std::any_of(
        a_driver.hardwareIds.begin(), a_driver.hardwareIds.end(), [&](const std::string& a_id) {
            return std::any_of(a_connectedHardwareIds.begin(), a_connectedHardwareIds.end(),
                               [&a_id](const std::string& a_device) {
                                   return COsString::StrIstr(a_id.c_str(), a_device.c_str()) !=
                                          nullptr;
                               });
        });
}

} // namespace

std::string OsGetDriversFolder() { return "/opt/" + OsToLower(OsGetConfiguredBrandName()); }

std::vector<std::string> OsReplaceMorvaWithBrand(std::span<const char* const> a_paths)
{
    const std::string brand = OsGetConfiguredBrandName();
    std::vector<std::string> result;
    if (!OsIsSafeFileName(brand)) {
        OS_LOG_ERROR("no usable brand...<%s>", brand.c_str());
        return result;
    }
    // The drivers' own installer uses the brand in lower case, but other companies have installers
    // that keep the original spelling of their brand. So both spellings must be searched.
    std::vector<std::string> names = {OsToLower(brand)};
    if (brand != names.front() && names.front() != s_brandWord) {
        names.push_back(brand);
    }
    for (const std::string path : a_paths) {
        const size_t at = path.find(s_brandWord);
        if (at == std::string::npos) {
            result.push_back(path);
            continue;
        }
        for (const std::string& name : names) {
            result.push_back(std::string(path).replace(at, s_brandWord.size(), name));
        }
    }
    return result;
}

std::vector<const OsFileProductList*> COsInstallImpl::GetProductsOfBrand() const
{
    const std::string brand = OsGetConfiguredBrandName();
    std::vector<const OsFileProductList*> products;
    for (const OsFileProductList* product = m_products;
         product != nullptr && product->brand[0] != '\0'; ++product) {
        if (OsEqualsIgnoringCase(product->brand, brand) && OsIsSafeFileName(product->folder)) {
            products.push_back(product);
        }
    }
    return products;
}

EOSSTS COsInstallImpl::UpdateDriverInfo(bool a_ignoreLogFolders)
{
    m_drivers.clear();
    m_locations = OsReplaceMorvaWithBrand(s_locations);
    if (m_locations.empty()) {
        return OS_STS_FAILED;
    }
    if (a_ignoreLogFolders) {
        std::erase_if(m_locations,
                      [](const std::string& a_path) { return a_path.starts_with("/var/"); });
    }
    std::vector<OsFileAndProcess> users;
    if (!OsFindProcessesWithOpenFiles(m_locations, false, SIZE_MAX, &users)) {
        OS_LOG_ERROR("nobody can tell which programs use the drivers...");
    }
    const std::vector<std::string> usbDevices = ReadConnectedHardwareIds();

    // If several of the following checks apply to a driver, the last of them sets the status. For
    // example, "online" (a scanner is connected) replaces "folder" (the driver's folder exists).
    for (const OsFileProductList* product : GetProductsOfBrand()) {
        OsInstallDriverItem item = CreateDriverItem(*product);
        const std::string folder = OsGetDriversFolder() + '/' + item.name;
        const bool hasFolder = COsFile::Exists(folder.c_str());
        if (hasFolder) {
            item.status = "folder";
        }
        item.hasLegacyLog =
            !a_ignoreLogFolders && COsFile::Exists(GetLegacyLogFolder(item.name).c_str());
        if (item.hasLegacyLog) {
            item.status = "legacylog";
        }
        AddProcessesUsingDriver(users, &item);
        if (hasFolder) {
            ReadDriverFolder(folder, &item);
        }
        item.isOnline = IsScannerConnected(item, usbDevices);
        if (item.isOnline) {
            item.status = "online";
        }
        if (item.status.empty() && IsFlatbedWithMissingModelDriver(item)) {
            item.status = "flatbed";
        }
        if (!item.status.empty()) {
            m_drivers.push_back(std::move(item));
        }
    }
    return OS_STS_SUCCESS;
}

bool COsInstallImpl::IsFlatbedWithMissingModelDriver(const OsInstallDriverItem& a_driver)
{
    return OsEqualsIgnoringCase(a_driver.kind, "flatbed") &&
           std::any_of(a_driver.models.begin(), a_driver.models.end(),
                       [this](const std::string& a_model) {
                           return FindDriver(a_model.c_str()) == nullptr;
                       });
}

OsInstallDriverItem* COsInstallImpl::FindDriver(const char* a_name)
{
    if (a_name == nullptr || *a_name == '\0') {
        return nullptr;
    }
    const auto hasName = [a_name](const std::string& a_text) {
        return OsEqualsIgnoringCase(a_text, a_name);
    };
    const auto found =
        std::find_if(m_drivers.begin(), m_drivers.end(), [&](const OsInstallDriverItem& a_item) {
            return hasName(a_item.name) || hasName(a_item.dialog) ||
                   std::any_of(a_item.deviceNames.begin(), a_item.deviceNames.end(), hasName);
        });
    return found == m_drivers.end() ? nullptr : &*found;
}
