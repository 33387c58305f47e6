// DrvPnpFilter: hides the flatbed that belongs to the open scanner from the front end's device
// lists. The driver already uses this flatbed as a part of the scanner.

#pragma once

#include <string>

class CDatabase;

class DrvPnpFilter {
public:
    explicit DrvPnpFilter(CDatabase& a_database) : m_database(a_database) {}

    // Removes the flatbed that belongs to the open scanner from a_deviceListXml, a <pnpchange>
    // element, and returns the rest. Returns "" if no device remains. If this flatbed isn't built
    // into the scanner, but connected as an accessory, all other devices are removed, too.
    //
    // When the flatbed is disconnected or connected again, it isn't removed from the list, so that
    // the front end learns of the change. The function then also updates the name of the flatbed's
    // device file in the configuration.
    std::string RemoveUsedFlatbed(const std::string& a_deviceListXml);

private:
    bool IsReportedToFrontEnd(const std::string& a_deviceXml);

    CDatabase& m_database;
    bool m_isFlatbedReleased = false; // the flatbed has been disconnected
};
