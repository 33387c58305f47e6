// Tests of the function by which setup programs query the scanner at an address that a user has
// entered.

#include <filesystem>
#include <gmock/gmock.h>

#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"
#include "os/usb/os_cosusb.h"
#include "tests/support/net_scanner.h"
#include "tests/support/running_services.h"

namespace {

using testing::HasSubstr;

class Discovery : public testing::Test {
protected:
    void InstallModel(const std::string& a_model, const char* a_wire, const char* a_pid) const
    {
        std::string config =
            "<devdevicelist><devicelist><device><group>models</group><devicetype>adf</devicetype>"
            "<model>" +
            a_model + "</model><folder>" + a_model +
            "</folder><vuscannerservice>true</vuscannerservice><" + a_wire +
            "><vid>0x1209</vid><pid>" + a_pid + "</pid><lockportin>1</lockportin><lockportout>1" +
            "</lockportout><eventportin>5002</eventportin></" + a_wire +
            "></device></devicelist></devdevicelist>";
        const std::string library = services.Tree().Path("opt/morva/" + a_model + "/lib/device.so");
        std::filesystem::create_directories(std::filesystem::path(library).parent_path());
        TemporaryRoot::Write(library, "library");
        ASSERT_EQ(OS_STS_SUCCESS,
                  COsResource::Update(library.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                      config.size(), config.data(), false, nullptr));
    }
    std::string DiscoverModel(unsigned a_size = 4096)
    {
        const OsUsbFind place = scanner.GetDeviceRecord();
        std::string text(a_size, 'x');
        usb.DiscoverStaticipModel("127.0.0.1", place.lockportout, place.lockportin, "0",
                                  text.data(), a_size);
        return text.c_str();
    }

    const RunningServices services;
    FakeNetScanner scanner;
    COsUsb usb;
};

TEST_F(Discovery, FindsTheModelOfAScanner)
{
    InstallModel("cable", "usb", "0x0001");
    EXPECT_EQ("", DiscoverModel());
    EXPECT_EQ(0, scanner.acceptedConnectionCount) << "no model could be there";

    InstallModel("other", "staticip", "0x0009");
    EXPECT_EQ("", DiscoverModel()) << "it is none of these";

    InstallModel("right", "staticip", "0x0001");
    for (const char* mood : {"success", "notowner"}) {
        scanner.SetLockReplies({mood});
        const std::string device = DiscoverModel();
        EXPECT_EQ("right", OsXmlReadElement(device, "model"));
        EXPECT_EQ("127.0.0.1", OsXmlReadElement(device, "ipdns"));
        EXPECT_EQ(scanner.GetDeviceRecord().lockportin, OsXmlReadElement(device, "lockportin"));
        EXPECT_EQ("5002", OsXmlReadElement(device, "eventportin"));
    }
    EXPECT_EQ("", DiscoverModel(100)) << "there is no room for it";
}

} // namespace
