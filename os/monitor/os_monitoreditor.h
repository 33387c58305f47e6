// OsMonitorEditor: the monitor of the program with which users choose their scanners.

#pragma once

#include "os/monitor/os_cosmonitor.h"

class OsMonitorEditor final : public COsMonitor {
public:
    explicit OsMonitorEditor(const char* a_filter); // a <devicelist>

    std::optional<std::string> NicsGet() override;
    bool NicsRevert(const char* a_file, const char* a_text) override;
    bool NicsScanSsid(const char* a_file, const char* a_text) override;
};
