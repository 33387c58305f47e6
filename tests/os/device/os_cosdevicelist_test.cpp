#include "os/device/os_cosdevicelist.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "os/config/os_coscfg.h"
#include "os/device/os_usbfindfields.h"
#include "tests/support/running_services.h"

namespace {

template <size_t N>
void CopyToField(char (&a_field)[N], const char* a_text)
{
    strncpy(a_field, a_text, N - 1);
}

OsUsbFind CreateUsbDevice(const char* a_serialNumber = "")
{
    OsUsbFind device = {};
    device.eosusbwire = OS_USBWIRE_USB;
    device.vid = 0x1209;
    device.pid = 1;
    CopyToField(device.serialnumber, a_serialNumber);
    return device;
}

class DeviceList : public testing::Test {
protected:
    bool IsFound(const OsUsbFind& a_device, bool a_identityOnly = false, bool a_idOnly = false)
    {
        const OsUsbFind* const found =
            m_list.FindAndLock(__func__, __FILE__, __LINE__, &a_device, a_identityOnly, a_idOnly);
        m_list.LinkUnlock();
        return found != nullptr;
    }
    int CountDevices()
    {
        int count = 0;
        for ([[maybe_unused]] const OsUsbFind& device : m_list.Walk()) {
            count++;
        }
        return count;
    }

    RunningServices m_services;
    COsDeviceList m_list;
};

TEST_F(DeviceList, ComparesOnlyFieldsThatBothRecordsContain)
{
    using Change = std::function<void(OsUsbFind & a_known, OsUsbFind & a_device)>;
    struct Case {
        const char* name;
        bool matches;
        Change change;
    };
    const auto range = [](const char* a_minimum, const char* a_maximum, const char* a_number) {
        return [=](OsUsbFind& a_known, OsUsbFind& a_device) {
            CopyToField(a_known.minimumserialnumber, a_minimum);
            CopyToField(a_known.maximumserialnumber, a_maximum);
            CopyToField(a_device.serialnumber, a_number);
        };
    };
    const Case cases[] = {
        {"ids alone", true, [](OsUsbFind&, OsUsbFind&) {}},
        {"another product", false, [](OsUsbFind&, OsUsbFind& d) { d.pid = 2; }},
        {"another wire", false, [](OsUsbFind&, OsUsbFind& d) { d.eosusbwire = OS_USBWIRE_ETHER; }},
        {"any wire", true, [](OsUsbFind&, OsUsbFind& d) { d.eosusbwire = OS_USBWIRE_UNDEFINED; }},
        {"one adapter known", true, [](OsUsbFind& k, OsUsbFind&) { k.adapterindex = 1; }},
        {"another adapter", false,
         [](OsUsbFind& k, OsUsbFind& d) {
             k.adapterindex = 1;
             d.adapterindex = 2;
         }},
        {"another serial number", false,
         [](OsUsbFind& k, OsUsbFind& d) {
             CopyToField(k.serialnumber, "1324");
             CopyToField(d.serialnumber, "1423");
         }},
        {"a range and no number", true, range("100", "200", "")},
        {"in the range", true, range("100", "200", "150")},
        {"below the range", false, range("201", "300", "150")},
        {"a minimum alone", true, range("100", "", "99999999999")},
        {"not ad hoc", false, [](OsUsbFind&, OsUsbFind& d) { CopyToField(d.ssidadhoc, "false"); }},
        {"another Wi-Fi network", false,
         [](OsUsbFind& k, OsUsbFind& d) {
             CopyToField(d.ssidadhoc, "true");
             CopyToField(k.ssid.hex, "41");
         }},
        {"one device file known", true,
         [](OsUsbFind& k, OsUsbFind&) { CopyToField(k.devicefilename, "scanner0"); }},
        {"another device file", false,
         [](OsUsbFind& k, OsUsbFind& d) {
             CopyToField(k.devicefilename, "scanner0");
             CopyToField(d.devicefilename, "scanner1");
         }},
    };
    EXPECT_FALSE(IsFound(CreateUsbDevice())) << "in an empty list";
    for (const Case& row : cases) {
        OsUsbFind known = CreateUsbDevice(), device = CreateUsbDevice();
        row.change(known, device);
        m_list.LinkRemoveAll();
        ASSERT_TRUE(m_list.LinkCreate(&known));
        EXPECT_EQ(row.matches, IsFound(device)) << row.name;
    }
}

TEST_F(DeviceList, DistinguishesDevicesBySerialNumber)
{
    const OsUsbFind known = CreateUsbDevice("1324");
    m_list.LinkCreate(&known);
    EXPECT_TRUE(IsFound(CreateUsbDevice("1324"), true));
    EXPECT_FALSE(IsFound(CreateUsbDevice("1423"), true));
    EXPECT_TRUE(IsFound(CreateUsbDevice("1423"), true, true)) << "by ids alone";
    EXPECT_TRUE(IsFound(CreateUsbDevice("0000"), true)) << "a device without a number of its own";

    const OsUsbFind other = CreateUsbDevice("1423");
    m_list.LinkRemove(&other, true);
    EXPECT_EQ(1, CountDevices());
    m_list.LinkRemove(&known, true);
    EXPECT_TRUE(m_list.LinkIsEmpty());

    m_list.LinkCreate(&known);
    std::ignore =
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_USB_SKIP_SERIAL_NUMBER_LOCK, "1");
    EXPECT_TRUE(IsFound(CreateUsbDevice("1423"), true));
    EXPECT_TRUE(m_list.Change(
        known, [](OsUsbFind& a_known) { CopyToField(a_known.maximumserialnumber, "1400"); }));
    EXPECT_FALSE(IsFound(CreateUsbDevice("1423"), true)) << "a model that has ended";
}

TEST_F(DeviceList, MergesTwoRecordsOfADevice)
{
    OsUsbFind target = CreateUsbDevice("1324"), source = {};
    CopyToField(target.mfg, "a maker with a long name");
    target.cached = true;
    target.surprisecountdown = 2;
    CopyToField(source.mfg, "Maker");
    source.speed = OS_USBVERSION_30;
    source.inquiry.data[255] = 7;
    CopyToField(source.ssid.name, "a name without its octets");
    EXPECT_TRUE(COsDeviceList::Update(&target, &source));
    EXPECT_STREQ("1324", target.serialnumber);
    EXPECT_STREQ("Maker", target.mfg);
    EXPECT_EQ(0x1209, target.vid);
    EXPECT_EQ(OS_USBVERSION_30, target.speed);
    EXPECT_EQ(7, target.inquiry.data[255]);
    EXPECT_STREQ("", target.ssid.name);
    EXPECT_TRUE(target.cached);
    EXPECT_EQ(2, target.surprisecountdown);

    CopyToField(source.usbserialnumber, "777");
    EXPECT_TRUE(COsDeviceList::Update(&target, &source));
    EXPECT_STREQ("777", target.usbserialnumber);
    EXPECT_STREQ("777", target.serialnumber);
    EXPECT_FALSE(COsDeviceList::Update(nullptr, &source));

    // Update also accepts all fields as separate arguments. Callers pass null for strings that they
    // don't know.
    OsUsbFind other = CreateUsbDevice("1324");
    const auto value = [](const auto& a_field) -> decltype(auto) {
        if constexpr (std::is_convertible_v<decltype(a_field), const char*>) {
            return *a_field == '\0' ? nullptr : static_cast<const char*>(a_field);
        } else {
            return (a_field);
        }
    };
    std::apply(
        [&](auto... a_fields) {
            EXPECT_TRUE(COsDeviceList::Update(&other, value(target.*a_fields)...));
        },
        g_osUsbFindFields);
    other.surprisecountdown = 2; // the only field that Update doesn't copy
    EXPECT_EQ(0, memcmp(&target, &other, sizeof target));
}

TEST_F(DeviceList, RemovesDevicesThatWereNotFoundAgain)
{
    OsUsbFind seen = CreateUsbDevice("1"), gone = CreateUsbDevice("2"),
              address = CreateUsbDevice("3");
    address.eosusbwire = OS_USBWIRE_STATICIP;
    seen.found = gone.found = address.found = true;
    for (const OsUsbFind* const device : {&seen, &gone, &address}) {
        m_list.LinkCreate(device);
    }
    m_list.DeviceFoundClearAll();
    m_list.FindAndLock(__func__, __FILE__, __LINE__, &seen)->found = true;
    m_list.LinkUnlock();

    struct Removed {
        COsDeviceList& list;
        std::string serialNumbers;
    } removed{m_list, ""};
    m_list.DeviceFoundRemoveIfNotFound(
        [](OsUsbFind* a_device, void* a_removed) {
            auto& self = *static_cast<Removed*>(a_removed);
            EXPECT_TRUE(a_device->complete);
            EXPECT_EQ(OS_USBMONITORACTION_REMOVED, a_device->pnp);
            EXPECT_FALSE(self.list.LinkIsEmpty()) << "the list is free while we are called";
            self.serialNumbers += a_device->serialnumber;
        },
        &removed);
    EXPECT_EQ("2", removed.serialNumbers);
    EXPECT_EQ(2, CountDevices());

    OsUsbFind filter = {};
    filter.eosusbwire = OS_USBWIRE_WIFI;
    EXPECT_EQ(nullptr, m_list.GetSnapshot(&filter));
    filter.eosusbwire = OS_USBWIRE_STATICIP;
    const auto snapshot = m_list.GetSnapshot(&filter);
    ASSERT_NE(nullptr, snapshot);
    m_list.LinkRemoveAll();
    for (const OsUsbFind& device : snapshot->Walk()) {
        EXPECT_STREQ("3", device.serialnumber);
    }
}

TEST_F(DeviceList, IgnoresTheFirstSurpriseRemovals)
{
    std::ignore =
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_SURPRISE_COUNTDOWN, "2");
    OsUsbFind device = CreateUsbDevice();
    COsDeviceList::SetSurpriseRemoval(&device, false);
    bool isForgiven = true;
    EXPECT_FALSE(COsDeviceList::GetSurpriseRemoval(&device, &isForgiven));
    EXPECT_FALSE(isForgiven) << "nothing was reported";
    for (const bool forgives : {true, true, false}) {
        COsDeviceList::SetSurpriseRemoval(&device, true);
        EXPECT_EQ(!forgives, COsDeviceList::GetSurpriseRemoval(&device, &isForgiven));
        EXPECT_EQ(forgives, isForgiven);
    }
    OsUsbFind address = CreateUsbDevice();
    address.eosusbwire = OS_USBWIRE_STATICIP;
    COsDeviceList::SetSurpriseRemoval(&address, true);
    EXPECT_FALSE(address.surpriseremoval);
}

} // namespace
