// Which scanners the users of this computer have chosen: for each model a <devicelist> in the
// scanner service's folder, its filter.

#pragma once

#include <set>
#include <string>

#include "os/device/os_cosdevicelist.h"

std::string OsFilterFolder(); // empty: nowhere

// What a monitor goes by. False when the text is no <devicelist>.
bool OsFilterAdd(COsDeviceList& a_chosen, const std::string& a_devices);
void OsFilterRemove(COsDeviceList& a_chosen, const char* a_devices); // null: all
std::set<std::string> OsFilterModels(COsDeviceList& a_chosen);       // their folders' names
// Reads all filters when the service starts, and deletes those of models that have gone. False when
// no installed model uses the service; a_report takes a <reportstatus>.
// a_legacyFolder: where everybody's filters were before each user got his own; empty: as usual.
bool OsFilterLoad(COsDeviceList& a_chosen, bool a_skipsStaleFilters, std::string* a_report,
                  std::string a_legacyFolder = {});

// What follows is for the program that connects scanners, and concerns this library's own model.
// Who was killed while he connected one has left the scanners before beside the filter: they count
// again. a_path: of the filter, without its ending.
void OsFilterPutBack(const std::string& a_path);
std::string OsFilterGet(); // empty: nothing is chosen

struct OsFilterChange {
    std::string devices;      // a <devicelist>; without it and a pairing id the filter is deleted
    std::string pairingId;    // of a network scanner: names, and addresses with dots or in hex
    bool isOnlyList = false;  // gives the devices of the model, and doesn't wait for the service
    std::string displayImage; // a file, and a text: what a scanner's panel shows of this user
    std::string displayText;
};
// Waits until the scanner service has followed. With a_result this pairs with a scanner: it gives
// the <devicelist> by which the scanner is found. OS_STS_BUSY and OS_STS_NOTOWNER: others have it;
// who comes while another program connects scanners hears OS_STS_BUSY, too.
EOSSTS OsFilterSet(COsDeviceList& a_known, const OsFilterChange& a_change,
                   std::string* a_result = nullptr);
