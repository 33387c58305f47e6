// CDrvAssistant: the link to the program that helps a person at the scanner when it asks something.
// There is no such program yet: the driver itself gives the answer that the scanner proposes.

#pragma once

#include <atomic>

#include "dev/dev_types.h"

class CDev;

class CDrvAssistant {
public:
    explicit CDrvAssistant(CDev& a_device) : m_device(a_device) {}

    // Sees each record of a scan before the caller does; true takes it away. While a question is
    // open, what comes of its sheet belongs to it.
    bool Offer(EDEVSTS a_status, const char* a_text, const char* a_deviceText);
    void ScanBegin() { m_isAsked = false; }
    void ScanEnd() { m_isAsked = false; }
    void Bounce() { m_isAsked = false; } // the answer is on its way

private:
    CDev& m_device;
    std::atomic<bool> m_isAsked = false;
    bool m_isSheetOver = false; // that of the question; the scan thread's own
};
