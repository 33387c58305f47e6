// Tests that the output of the system's tools is converted to a list of wireless networks. Scripts
// take the place of the tools.

#include <gtest/gtest.h>

#include <sys/stat.h>

#include "os/device/os_ssidscan.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"
#include "tests/support/running_services.h"

namespace {

class SsidScanTest : public testing::Test, public RunningServices {
protected:
    void InstallFakeTool(const char* a_tool, const std::string& a_output)
    {
        const std::string path = Tree().Path(a_tool);
        TemporaryRoot::Write(path, "#!/bin/sh\ntest \"$1\" = wlan0 || exit\ncat <<'END'\n" +
                                       a_output + "END\nexec sleep 9\n");
        chmod(path.c_str(), 0755);
    }
    std::string ScanNetworks(const char* a_nic = "wlan0")
    {
        COsXmlTask document(nullptr, 65536);
        document.StartNonTask("niclist", 0);
        document.StartCommand("nic", 1);
        LinuxIwlistSsidScan(a_nic, &document, 1, Tree().RootPath());
        document.FinalizeCommand("nic");
        document.FinalizeNonTask("niclist");
        return document.GetTaskBuffer();
    }
};

TEST_F(SsidScanTest, ReportsNamesWithSpecialCharacters)
{
    InstallFakeTool("iwgetid", "wlan0     ESSID:\"The \"office\"\"\n");
    const std::string nothing = ScanNetworks();
    EXPECT_EQ(std::string::npos, nothing.find("ssid"));
    InstallFakeTool("iwlist", "wlan0  Scan completed :\n"
                              "          Cell 01 - Address: 00:11:22:33:44:55\n"
                              "                    ESSID:\"The \"office\"\"\n"
                              "                    ESSID:\"caf\xE9]]>\"\n"
                              "                    ESSID:\"B\\xC3\\xBCro\\x5Cxy\"\n"
                              "                    ESSID:\"\"\n");
    std::string told;
    const std::string text = ScanNetworks();
    for (OsXmlElementIterator networks(text, "ssid"); networks.Next();) {
        for (const char* const name : {"ssidname", "ssidnamehex", "connected"}) {
            told += OsXmlReadElement(networks.Content(), name) + "|";
        }
    }
    EXPECT_EQ("The \"office\"|54686520226f666669636522|true|"
              "caf\xE9]] >|636166e95d5d3e|false|"
              "Büro\\xy|42c3bc726f5c7879|false|"
              "||false|",
              told);
    EXPECT_EQ(nothing, ScanNetworks("wlan1"));
}

} // namespace
