// OsMonitorEditor: the monitor of a program in which users choose their scanners.

#pragma once

#include "os/monitor/os_cosmonitor.h"

class OsMonitorEditor final : public COsMonitor {
public:
    // a_filter is the <devicelist> of the scanners that users have chosen so far.
    explicit OsMonitorEditor(const char* a_filter);

    std::optional<std::string> NicsGet() override;
    bool NicsRevert(const char* a_file, const char* a_text) override;
    bool NicsScanSsid(const char* a_file, const char* a_text) override;
};
