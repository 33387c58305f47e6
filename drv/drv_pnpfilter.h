// DrvPnpFilter: hides the flatbed that belongs to the open scanner from the front end's device
// lists. The driver already uses this flatbed as a part of the scanner.

#pragma once

#include <string>

class CDatabase;

class DrvPnpFilter {
public:
    explicit DrvPnpFilter(CDatabase& a_database) : m_database(a_database) {}

    // Removes the open scanner's flatbed from the <pnpchange> element a_deviceListXml. If this
    // flatbed is a separate accessory and is connected, also removes all other devices from the
    // element. Returns the rest of the element, or "" if no device remains.
    //
    // Exception: if the element reports that the flatbed has been disconnected, or connected again,
    // the flatbed stays in the element. The function then also stores the name of the flatbed's
    // device file in the configuration, or "" if the flatbed has been disconnected.
    std::string RemoveFlatbedOfOpenScanner(const std::string& a_deviceListXml);

private:
    bool IsReportedToFrontEnd(const std::string& a_deviceXml);

    CDatabase& m_database;
    bool m_isFlatbedReleased = false; // the flatbed has been disconnected
};
