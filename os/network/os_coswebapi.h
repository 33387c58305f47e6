// COsWebApi: reads the status that a network scanner sends through its web API, and creates device
// records from it.

#pragma once

#include <string>
#include <vector>

#include "os/device/os_cosdevicelist.h"

// The status of a scanner. The names of these values in JSON are in os_coswebapi.cpp (s_members).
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
    std::string userMode;  // "MULTI" if several computers can use the scanner, else "SINGLE"
    std::string enableSsl; // "on" if the scanner requires TLS
};

class COsWebApi {
public:
    // Reads a JSON text into a_data. Values that the text doesn't contain remain unchanged, or are
    // cleared if a_clearsData is true. Returns false if the text isn't valid JSON. An empty text is
    // accepted.
    static bool GetWebApiData(const std::string& a_json, WebApiData* a_data, bool a_clearsData);
    // Returns the data as a text for the model's .inquiry file. GetWebApiData can read it.
    static std::string CreateInquiryJson(const WebApiData& a_data);

    // Returns device records for these connections of a scanner, completed with the data in
    // a_supportedDevices:
    // - OS_USBWIRE_USB
    // - OS_USBWIRE_ETHER and OS_USBWIRE_WIFI, if a_data contains a host name
    // - OS_USBWIRE_STATICIP, if a_data also contains an IP address, vid and pid
    //
    // a_enteredAddress is the host name or address that a user has entered for the scanner, or
    // empty.
    static std::vector<OsUsbFind> BuildOsUsbFindArray(const WebApiData& a_data,
                                                      COsDeviceList& a_supportedDevices,
                                                      const std::string& a_enteredAddress);
    // Returns the <devicelist> to save as the filter of this driver's model. It contains the
    // model's USB devices from a_supportedDevices, and the network connections from a_devices.
    static std::string CreateDeviceList(const WebApiData& a_data,
                                        const std::vector<OsUsbFind>& a_devices,
                                        COsDeviceList& a_supportedDevices);
};
