// OsUsbFind: one scanner as it is seen on one connection.

#pragma once

#include <cstdint>
#include <type_traits>

#include "os/channel/os_cossocket.h"

// A bit for each kind of connection, so that masks can combine them.
enum EOSUSBWIRE : int {
    OS_USBWIRE_UNDEFINED = 0,
    OS_USBWIRE_USB = 1,
    OS_USBWIRE_ETHER = 2,
    OS_USBWIRE_WIFI = 4,
    OS_USBWIRE_1394 = 8,
    OS_USBWIRE_STATICIP = 16, // a network scanner at a configured name or address
};
const char* OsUsbWireName(EOSUSBWIRE a_wire); // for the log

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
    OS_USBFINDFLAGS_VALID = 1, // the transport has validated the record
};

struct OsScsiInquiry {
    uint8_t data[256];
};

// The name of a Wi-Fi network is up to 32 octets of any kind; the text is what can be shown.
struct OsUsbSsidName {
    char name[33];
    uint8_t octets[32];
    uint8_t length;
    char hex[65];
};

struct OsUsbInfo;

// Other programs use this record as well, so its layout is fixed. It is copied whole, and records
// are compared by their bytes: start from a zeroed one (OsUsbFind device = {}).
struct OsUsbFind {
    EOSUSBWIRE eosusbwire;
    char group[16]; // "models", or "flatbed" for a flatbed accessory
    char model[32];
    char serialnumber[256]; // for matching; also filled from the two below
    uint32_t sizetMaxChunkSize;
    OsUsbInfo* usbinfo; // of the transport that set it; not owned
    EOSUSBVERSION speed;
    int32_t vid;
    int32_t pid;
    OsScsiInquiry inquiry;
    EOSUSBCONNECTION eosusbconnection;
    char address[256]; // where the transport connects to; empty for USB
    char devicefilename[32];
    char devicetype[32]; // "adf", "flatbedaccessory" or "flatbedintegrated"
    char flatbedintegrated[32];
    EOSUSBFINDFLAGS findflags;
    bool simdefault;
    EOSUSBMONITORACTION pnp; // what happened to the device last
    bool cached;             // the device monitor keeps a cache for it
    char devicefriendlyname[64];
    char folder[32]; // names the model's folder and list files
    char mfg[256];
    char mdl[256];
    bool complete; // only complete records are written to lists
    bool found;    // by the last sweep
    char directory[512];
    char resourcemodelname[32]; // of the attached flatbed accessory, as the next two
    char resourcedevicetype[32];
    char resourcedevicefilename[32];

    // The network, and how the scanner is reached there.
    uint32_t adapterindex;
    char suffix[256];
    char nicdescription[128];
    char nicfriendlyname[128];
    char nicguid[64];
    OsUsbSsidName ssid;
    char ssidadhoc[16];
    uint32_t mtu;
    char ipdns[256]; // configured name or address
    char ipv4[32];
    char ipv6[64];
    uint8_t ipv4raw[4]; // network order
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
    char txt[1024]; // texts, each with its NUL; an empty one ends them
    bool online;    // the device at a static address answered the last poll
    EOSSOCKETTLS tls;
    EOSMDNSNEEDED mdnsneeded;

    int32_t revision;
    char usbserialnumber[256];
    char minimumserialnumber[256]; // decimal, as the next
    char maximumserialnumber[256];
    bool surpriseremoval;      // reported, not yet believed
    int32_t surprisecountdown; // so many reports are still ignored
    uint32_t lastseen;         // seconds since 1970, as the next
    uint32_t lastchange;
};
static_assert(std::is_trivial_v<OsUsbFind>);
static_assert(sizeof(OsUsbFind) == (sizeof(void*) == 8 ? 6184 : 6180));
