// DrvPnpFilter: hides the flatbed that belongs to the open scanner from the front end's device
// lists. The driver already uses this flatbed as a part of the scanner.

#pragma once

#include <string>

class CDatabase;

class DrvPnpFilter {
public:
    explicit DrvPnpFilter(CDatabase& a_database) : m_database(a_database) {}

    // Returns the <pnpchange> element a_deviceListXml without the devices that are hidden from the
    // front end, such as the open scanner's flatbed. Returns "" if no device remains.
    //
    // If the flatbed has been disconnected or connected again, also stores this in the
    // configuration.
    std::string RemoveFlatbedOfOpenScanner(const std::string& a_deviceListXml);

private:
    bool IsReportedToFrontEnd(const std::string& a_deviceXml);

    CDatabase& m_database;
    bool m_isFlatbedReleased = false; // the flatbed has been disconnected
};
