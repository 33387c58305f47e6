// DrvPnpFilter: hides the flatbed that belongs to the open scanner from the front end's device
// lists. The driver already uses this flatbed as a part of the scanner.

#pragma once

#include <string>

class CDatabase;

class DrvPnpFilter {
public:
    explicit DrvPnpFilter(CDatabase& a_database) : m_database(a_database) {}

    // Removes the flatbed that belongs to the open scanner from a_deviceListXml, a <pnpchange>
    // element. Returns the rest, or "" if no device remains. If this flatbed is a separate
    // accessory, the function also removes all other scanners while the flatbed is connected.
    //
    // Exception: the flatbed isn't removed if the element reports that the flatbed has been
    // disconnected, or connected again. The function then stores the name of the flatbed's device
    // file in the configuration. The name is empty while the flatbed is disconnected.
    std::string RemoveFlatbedOfOpenScanner(const std::string& a_deviceListXml);

private:
    bool IsReportedToFrontEnd(const std::string& a_deviceXml);

    CDatabase& m_database;
    bool m_isFlatbedReleased = false; // the flatbed has been disconnected
};
