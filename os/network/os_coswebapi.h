// What a network scanner tells of itself through its web API, and the device records that follow.

#pragma once

#include <string>
#include <vector>

#include "os/device/os_cosdevicelist.h"

// The names in the scanner's own words stand in the table of os_coswebapi.cpp.
struct WebApiData {
    int usbHostConnected = 0;
    int eth0CarrierDetected = 0;
    std::string eth0IpAddress;
    std::string wifiIpAddress;
    std::string eth0Netmask;
    std::string wifiNetmask;
    std::string eth0MacAddress;
    std::string wifiMacAddress;
    int wifiSignalStrength = 0;
    int wifiLinkQuality = 0;
    std::string wifiBitrate;
    std::string wifiEssid;
    int lowPowerMode = 0;
    int flatbedConnected = 0;
    std::string swUpdateStatus;
    std::string wifiMode;
    std::string eth0IpMode;
    std::string wifiStaIpMode;
    int vid = 0;
    int pid = 0;
    std::string mfg;
    std::string mdl;
    std::string displayName;
    std::string hostName;
    std::string serialNumber;
    std::string platformVersion;
    std::string ocpGraphicFormat;
    std::string ocpGraphicWidth;
    std::string ocpGraphicHeight;
    std::string userMode;  // "MULTI": several computers share the scanner; else "SINGLE"
    std::string enableSsl; // "on" when the scanner wants TLS
};

// It has no state: every function works on what it is given.
class COsWebApi {
public:
    // Reads a status text. What it doesn't tell stays, unless the record is to be a new one. False,
    // with a line in the log, for what is no JSON; an empty text changes nothing.
    static bool GetWebApiData(const std::string& a_text, WebApiData* a_data, bool a_isNew);
    // The same as a text that GetWebApiData reads, for the model's .inquiry file.
    static std::string GetText(const WebApiData& a_data);

    // One record for each connection on which the scanner can be reached: USB first, then ether,
    // wifi and staticip as far as it has them. a_known completes them; a_address is the name or
    // address that somebody gave for the scanner, or empty.
    static std::vector<OsUsbFind> BuildOsUsbFindArray(const WebApiData& a_data,
                                                      COsDeviceList& a_known,
                                                      const std::string& a_address);
    // The <devicelist> of a model's filter: the USB devices that a_known has of this model, then
    // the network connections among a_devices.
    static std::string CreateDeviceList(const WebApiData& a_data,
                                        const std::vector<OsUsbFind>& a_devices,
                                        COsDeviceList& a_known);
};
