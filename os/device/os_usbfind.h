// OsUsbFind: a device record, which describes one device on one connection.

#pragma once

#include <cstdint>
#include <type_traits>

#include "os/channel/os_cossocket.h"

// The types of connections. Each is a separate bit, so that masks can combine them.
enum EOSUSBWIRE : int {
    OS_USBWIRE_UNDEFINED = 0,
    OS_USBWIRE_USB = 1,
    OS_USBWIRE_ETHER = 2,
    OS_USBWIRE_WIFI = 4,
    OS_USBWIRE_1394 = 8,
    OS_USBWIRE_STATICIP = 16, // a network scanner at a configured host name or address
};
const char* OsGetConnectionName(EOSUSBWIRE a_connection); // returns the name for the log

enum EOSUSBMONITORACTION : int {
    OS_USBMONITORACTION_NONE = 0,
    OS_USBMONITORACTION_ADDED = 1,
    OS_USBMONITORACTION_REMOVED = 2,
};

enum EOSUSBCONNECTION : int {
    OS_USBCONNECTION_UNDEFINED = 0,
    OS_USBCONNECTION_CONNECTED = 1,
    OS_USBCONNECTION_DISCONNECTED = 2,
};

enum EOSMDNSNEEDED : int {
    OS_MDNSNEEDED_UNDEFINED = 0,
    OS_MDNSNEEDED_FALSE = 1,
    OS_MDNSNEEDED_TRUE = 2,
};

enum EOSUSBVERSION : int {
    OS_USBVERSION_UNDEFINED = 0,
    OS_USBVERSION_10 = 0x0100,
    OS_USBVERSION_11 = 0x0101,
    OS_USBVERSION_20 = 0x0200,
    OS_USBVERSION_30 = 0x0300,
};

enum EOSUSBFINDFLAGS : unsigned {
    OS_USBFINDFLAGS_NONE = 0,
    OS_USBFINDFLAGS_VALID = 1, // not used by this library
};

struct OsScsiInquiry {
    uint8_t data[256];
};

// The name of a Wi-Fi network, which consists of up to 32 arbitrary bytes. They are stored as text
// (name), as bytes (octets) and as hexadecimal digits (hex).
struct OsUsbSsidName {
    char name[33];
    uint8_t octets[32];
    uint8_t length;
    char hex[65];
};

struct OsUsbInfo;

// Describes one device on one connection. Other programs use this record, too, so its layout must
// not change. Records are copied as a whole and compared byte by byte: always start with a zeroed
// record (OsUsbFind device = {}).
struct OsUsbFind {
    EOSUSBWIRE eosusbwire;
    char group[16]; // "models" for a scanner, "flatbed" for a flatbed accessory
    char model[32];
    char serialnumber[256]; // the serial number for comparisons, on any connection
    uint32_t sizetMaxChunkSize;
    OsUsbInfo* usbinfo; // owned by the transport that has set it
    EOSUSBVERSION speed;
    int32_t vid;
    int32_t pid;
    OsScsiInquiry inquiry;
    EOSUSBCONNECTION eosusbconnection;
    char address[256]; // the IPv4 address of a network scanner; empty for USB
    char devicefilename[32];
    char devicetype[32]; // "adf", "flatbedaccessory" or "flatbedintegrated"
    char flatbedintegrated[32];
    EOSUSBFINDFLAGS findflags;
    bool simdefault;
    EOSUSBMONITORACTION pnp; // whether the device was connected or disconnected last
    bool cached;             // not used by this library
    char devicefriendlyname[64];
    char folder[32]; // the name of the model's folder, and of its list files
    char mfg[256];
    char mdl[256];
    bool complete; // false: the record isn't written to lists
    bool found;    // cleared before a search, and set if the device was found
    char directory[512];
    char resourcemodelname[32]; // this and the next two fields: the attached flatbed accessory
    char resourcedevicetype[32];
    char resourcedevicefilename[32];

    // The fields from here to mdnsneeded describe the network connection.
    uint32_t adapterindex;
    char suffix[256];
    char nicdescription[128];
    char nicfriendlyname[128];
    char nicguid[64];
    OsUsbSsidName ssid;
    char ssidadhoc[16];
    uint32_t mtu;
    char ipdns[256]; // the configured host name or address
    char ipv4[32];
    char ipv6[64];
    uint8_t ipv4raw[4]; // in network byte order, like ipv6raw
    uint8_t ipv6raw[16];
    char lockportin[16];
    char lockportout[16];
    char eventportin[16];
    char service[256];
    uint32_t ttl;
    char hostname[256];
    char mdnsname[256];
    uint16_t priority;
    uint16_t weight;
    char netserialnumber[256];
    char txt[1024]; // strings that end with a NUL; an empty string ends the list
    bool online;    // for a static address: the device has answered the last check
    EOSSOCKETTLS tls;
    EOSMDNSNEEDED mdnsneeded;

    int32_t revision;
    char usbserialnumber[256];
    char minimumserialnumber[256]; // decimal, like maximumserialnumber; empty: no limit
    char maximumserialnumber[256];
    bool surpriseremoval;      // a removal was reported, but may still be ignored
    int32_t surprisecountdown; // the number of such reports that are still ignored
    uint32_t lastseen;         // in seconds since 1970, like lastchange
    uint32_t lastchange;
};
static_assert(std::is_trivial_v<OsUsbFind>);
static_assert(sizeof(OsUsbFind) == (sizeof(void*) == 8 ? 6184 : 6180));
