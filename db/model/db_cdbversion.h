// CDbVersion: the versions of the scanner's and the driver's components, for logs and messages.

#pragma once

#include <array>
#include <cstddef>
#include <string>

#include "os/base/os_mutex.h"

// One row for each version. The names end with Adf for the feeder and with Flatbed for the flatbed.
// The second column is the program that contains the version, for use if no version was set.
// clang-format off
#define DB_VERSIONS(a_row)                                                                         \
    a_row(NumberAdf,          "")                                                                  \
    a_row(TextAdf,            "")                                                                  \
    a_row(NumberFlatbed,      "")                                                                  \
    a_row(TextFlatbed,        "")                                                                  \
    a_row(NumberMirelAdf,     "")                                                                  \
    a_row(TextMirelAdf,       "")                                                                  \
    a_row(NumberMirelFlatbed, "")                                                                  \
    a_row(TextMirelFlatbed,   "")                                                                  \
    a_row(TesselinAdf,        "")                                                                  \
    a_row(TesselinFlatbed,    "")                                                                  \
    a_row(FirmwareAdf,        "")                                                                  \
    a_row(FirmwareFlatbed,    "")                                                                  \
    a_row(FirmwareTcmAdf,     "")                                                                  \
    a_row(FirmwareTcmFlatbed, "")                                                                  \
    a_row(MirelAdf,           "")                                                                  \
    a_row(MirelFlatbed,       "")                                                                  \
    a_row(DeviceAdf,          "")                                                                  \
    a_row(DeviceFlatbed,      "")                                                                  \
    a_row(Ui,                 "pellogui")                                                          \
    a_row(TollmerenUi,        "tollmerenui")                                                       \
    a_row(Driver,             "")                                                                  \
    a_row(DriverRavexe,       "driverravexe")                                                      \
    a_row(Caller,             "")
// clang-format on

// Stores versions, such as those of the scanner's firmware and of the driver. Each row of
// DB_VERSIONS defines two functions, such as SetVersionNumberAdf and GetVersionNumberAdf. Any
// thread may call them.
class CDbVersion {
public:
#define DB_VERSION(a_name, a_program)                                                              \
    void SetVersion##a_name(const char* a_text) { Set(a_name, a_text); }                           \
    std::string GetVersion##a_name() { return Get(a_name, a_program); }
    DB_VERSIONS(DB_VERSION)
#undef DB_VERSION

private:
    enum VersionIndex : size_t {
#define DB_VERSION(a_name, a_program) a_name,
        DB_VERSIONS(DB_VERSION)
#undef DB_VERSION
            Count
    };

    void Set(VersionIndex a_slot, const char* a_text);
    std::string Get(VersionIndex a_slot, const char* a_program);

    OsMutex m_lock;
    std::array<std::string, Count> m_texts OS_GUARDED_BY(m_lock);
};
