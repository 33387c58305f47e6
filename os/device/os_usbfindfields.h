// The fields that COsDeviceList::Update copies, in the order of OsUsbFind.

#pragma once

#include <cstring>
#include <string_view>
#include <tuple>

#include "os/base/text/os_strgive.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_usbfind.h"

inline constexpr std::tuple g_osUsbFindFields = {
    &OsUsbFind::eosusbwire,
    &OsUsbFind::group,
    &OsUsbFind::model,
    &OsUsbFind::serialnumber,
    &OsUsbFind::sizetMaxChunkSize,
    &OsUsbFind::usbinfo,
    &OsUsbFind::speed,
    &OsUsbFind::vid,
    &OsUsbFind::pid,
    &OsUsbFind::inquiry,
    &OsUsbFind::eosusbconnection,
    &OsUsbFind::address,
    &OsUsbFind::devicefilename,
    &OsUsbFind::devicetype,
    &OsUsbFind::flatbedintegrated,
    &OsUsbFind::findflags,
    &OsUsbFind::simdefault,
    &OsUsbFind::pnp,
    &OsUsbFind::cached,
    &OsUsbFind::devicefriendlyname,
    &OsUsbFind::folder,
    &OsUsbFind::mfg,
    &OsUsbFind::mdl,
    &OsUsbFind::complete,
    &OsUsbFind::found,
    &OsUsbFind::directory,
    &OsUsbFind::resourcemodelname,
    &OsUsbFind::resourcedevicetype,
    &OsUsbFind::resourcedevicefilename,
    &OsUsbFind::adapterindex,
    &OsUsbFind::suffix,
    &OsUsbFind::nicdescription,
    &OsUsbFind::nicfriendlyname,
    &OsUsbFind::nicguid,
    &OsUsbFind::ssid,
    &OsUsbFind::ssidadhoc,
    &OsUsbFind::mtu,
    &OsUsbFind::ipdns,
    &OsUsbFind::ipv4,
    &OsUsbFind::ipv6,
    &OsUsbFind::ipv4raw,
    &OsUsbFind::ipv6raw,
    &OsUsbFind::lockportin,
    &OsUsbFind::lockportout,
    &OsUsbFind::eventportin,
    &OsUsbFind::service,
    &OsUsbFind::ttl,
    &OsUsbFind::hostname,
    &OsUsbFind::mdnsname,
    &OsUsbFind::priority,
    &OsUsbFind::weight,
    &OsUsbFind::netserialnumber,
    &OsUsbFind::txt,
    &OsUsbFind::online,
    &OsUsbFind::tls,
    &OsUsbFind::mdnsneeded,
    &OsUsbFind::revision,
    &OsUsbFind::usbserialnumber,
    &OsUsbFind::minimumserialnumber,
    &OsUsbFind::maximumserialnumber,
    &OsUsbFind::lastseen,
};

// Sets a field of OsUsbFind. If the field is a char array, a_value can be any type of string. A
// null pointer counts as an empty string, and strings that don't fit are truncated.
template <class Field, class Value>
void OsAssignOrCopyToField(Field& a_field, const Value& a_value)
{
    if constexpr (!std::is_array_v<Field>) {
        a_field = a_value;
    } else if constexpr (std::is_same_v<Field, Value>) {
        std::memcpy(a_field, a_value, sizeof a_field);
    } else if constexpr (std::is_convertible_v<const Value&, const char*>) {
        std::strncpy(a_field, OsStrOrDefault(a_value), sizeof a_field - 1);
    } else {
        const std::string_view text = a_value;
        text.copy(a_field, sizeof a_field - 1);
    }
}

template <class... Values>
requires(sizeof...(Values) > 1) bool COsDeviceList::Update(OsUsbFind* a_target,
                                                           const Values&... a_values)
{
    OsUsbFind source = {};
    std::apply([&](auto... a_fields) { (OsAssignOrCopyToField(source.*a_fields, a_values), ...); },
               g_osUsbFindFields);
    return Update(a_target, &source);
}
