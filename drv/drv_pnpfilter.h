// DrvPnpFilter: hides the flatbed that belongs to the open scanner from the front end's device
// lists. The driver already uses this flatbed as a part of the scanner.

#pragma once

#include <string>

class CDatabase;

class DrvPnpFilter {
public:
    explicit DrvPnpFilter(CDatabase& a_database) : m_database(a_database) {}

    // Returns a_deviceListXml, a <pnpchange> element, without the flatbed that belongs to the open
    // scanner. Returns "" if no device remains.
    //
    // If this flatbed isn't built into the scanner, but connected as an accessory, all other
    // devices are removed from the list, too.
    //
    // If the list reports that the flatbed has been disconnected, or connected again, the flatbed
    // isn't removed. The function then also updates the flatbed's device file in the configuration.
    std::string RemoveUsedFlatbed(const std::string& a_deviceListXml);

private:
    bool IsReportedToFrontEnd(const std::string& a_deviceXml);

    CDatabase& m_database;
    bool m_isFlatbedReleased = false; // the flatbed has been disconnected
};
