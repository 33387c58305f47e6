// The flatbed that belongs to a scanner comes and goes with it: lists of devices for the front end
// leave it out while it is in use.

#pragma once

#include <string>

class CDatabase;

class DrvPnpFilter {
public:
    explicit DrvPnpFilter(CDatabase& a_database) : m_database(a_database) {}

    // What is left of a <pnpchange> list; empty when nothing is.
    std::string Filter(const std::string& a_list);

private:
    bool IsShown(const std::string& a_device);

    CDatabase& m_database;
    bool m_isFlatbedReleased = false; // it was removed, and hasn't come back
};
