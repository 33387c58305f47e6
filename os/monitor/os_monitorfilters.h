// Functions for filters. A filter is the list of the scanners that users have chosen for one model.
// It is stored as a <devicelist> in the file "<model>.filter" of the scanner service.

#pragma once

#include <set>
#include <string>

#include "os/device/os_cosdevicelist.h"

// Returns the folder of the filters. Returns an empty string if the environment variable
// TAV_MONITORFOLDER is set, which turns the filters off.
std::string OsFilterFolderPath();

// Adds the scanners of a <devicelist> to a_chosenDevices. Returns false if the list can't be read.
bool OsAddToChosenDevices(COsDeviceList& a_chosenDevices, const std::string& a_deviceListXml);
// Removes the scanners of a <devicelist> from a_chosenDevices. If a_deviceListXml is null, removes
// all scanners.
void OsRemoveFromChosenDevices(COsDeviceList& a_chosenDevices, const char* a_deviceListXml);
// Returns the folder names of the models to which the scanners in a_chosenDevices belong.
std::set<std::string> OsGetChosenModelFolders(COsDeviceList& a_chosenDevices);
// Reads the filters of all models into a_chosenDevices, and deletes the filters of models that the
// scanner service doesn't support. If a_ignoresFilters is true, does neither, and a_chosenDevices
// is empty afterwards.
//
// Returns false if no installed model uses the service. *a_statusReport receives a <reportstatus>
// element. a_statusReport may be null.
//
// Earlier versions stored the filters of all users in the folder a_legacyFolder. An empty string
// stands for the default path. If each user now has a separate folder (see COsCfg::UseUsersFolder),
// the function first moves the old filters to the folder of the current user. If this user already
// has filters, the old filters are deleted instead.
bool OsLoadFilters(COsDeviceList& a_chosenDevices, bool a_ignoresFilters,
                   std::string* a_statusReport, std::string a_legacyFolder = {});

// Restores the previous filter if a program was killed while it was setting up a scanner.
// a_pathWithoutExtension is the path of the filter file without ".filter".
void OsRestoreFilterAfterCrash(const std::string& a_pathWithoutExtension);
// Returns the filter of this driver's model, or an empty string if there is none.
std::string OsReadFilterOfOwnModel();

// A change of the filter, for OsChangeFilter.
struct OsFilterChange {
    // The new filter as a <devicelist>, or "usb" to set up a USB scanner.
    std::string deviceListXml;
    // Names or addresses of a network scanner, separated by spaces. Addresses have dots or consist
    // of 8 hexadecimal digits.
    std::string pairingId;
    // Only for setting up a USB scanner. If true, OsChangeFilter doesn't wait until the scanner
    // service has found the scanner. The filter is then valid for any USB scanner of this driver's
    // model.
    bool skipsWaiting = false;
    // The image file and the text that the scanner's panel shows for the user of this process.
    std::string displayImage;
    std::string displayText;
};
// Changes the filter of this driver's model:
// - To delete the filter, leave a_change.deviceListXml and a_change.pairingId empty.
// - To replace the filter, set a_change.deviceListXml to the new <devicelist>, and pass null for
//   a_addedScannersXml.
// - To set up a network scanner, set a_change.pairingId, and pass a_addedScannersXml.
// - To set up a USB scanner, set a_change.deviceListXml to "usb", and pass a_addedScannersXml.
//
// *a_addedScannersXml receives the <devicelist> of the added scanners. For a_supportedDevices, pass
// the result of COsMonitor::GetSupportedDevices.
//
// Waits until the scanner service has found a scanner of the new filter, unless
// a_change.skipsWaiting is true.
//
// Returns OS_STS_BUSY if the scanner is in use, or if another program is setting up a scanner.
// Returns OS_STS_NOTOWNER if the scanner serves another computer.
EOSSTS OsChangeFilter(COsDeviceList& a_supportedDevices, const OsFilterChange& a_change,
                      std::string* a_addedScannersXml = nullptr);
