// ScriptedDriver: a driver whose settings are changed by short texts, and that returns the image
// settings that the scanner has received.

#pragma once

#include <map>
#include <sstream>

#include "os/document/os_xmlelement.h"
#include "tests/support/running_driver.h"

class ScriptedDriver : public RunningDriver {
public:
    using RunningDriver::RunningDriver;

    // Executes one step and returns its status. A step is one of:
    // "contrast=5" sets a setting.
    // "on fb rc2" turns on these cameras only: front bitonal, and rear color in window 2.
    // "region 0 0 1200 600 50000" sets the cropping region: offsets, width, height and skew angle.
    // Any other text is a line for the simulator.
    std::string ExecuteStep(const std::string& a_step)
    {
        std::istringstream words(a_step);
        std::string word;
        words >> word;
        if (const size_t sign = word.find('='); sign != word.npos) {
            return Set(word.substr(0, sign), a_step.substr(sign + 1)).Status();
        }
        if (word == "on") {
            std::string tags;
            while (words >> word) {
                tags += (tags.empty() ? "" : ",") + GetWindowTag(word);
            }
            return SelectImages(tags).Status();
        }
        if (word == "region") {
            std::string region;
            for (const std::string name :
                 {"imageoffsetx", "imageoffsety", "imagewidth", "imageheight", "imageskewangle"}) {
                word = "0";
                words >> word;
                region += "<" + name + ">" + word + "</" + name + ">";
            }
            return SendCommands("<set><id>imagecroppingregion</id><region>" + region +
                                "</region></set>")
                .Status();
        }
        ControlSimulator(a_step);
        return "success";
    }

    // Begins a scan and returns the status. Stores the <windowadd> commands that the scanner has
    // received. Their keys, such as "023", consist of the numbers of the window and the camera.
    std::string BeginScan(std::map<std::string, std::string>* a_windowCommands)
    {
        a_windowCommands->clear();
        const size_t before = Log().size();
        const std::string status = SendCommands("<scanbegin/>").Status();
        std::istringstream log(Log().substr(before));
        for (std::string line; std::getline(log, line);) {
            if (line.find(" windowadd ") != line.npos) {
                (*a_windowCommands)[GetWindowKey(OsXmlReadElement(line, "windowid"))] = line;
            }
        }
        return status;
    }
    static std::string GetWindowKey(const std::string& a_windowId) { return a_windowId.substr(7); }

    // Begins a scan, ends it, and returns the values of the given elements that the scanner has
    // received. For "imagewidth imageheight", this is "002: 10200 13200; 003: ...". If the scan
    // can't begin, returns the status.
    std::string GetSentWindowValues(const std::string& a_elementNames)
    {
        std::map<std::string, std::string> windows;
        if (const std::string status = BeginScan(&windows); status != "success") {
            return status;
        }
        SendCommands("<scanend/>");
        std::string told;
        for (const auto& [window, line] : windows) {
            told += window + ":";
            std::istringstream elements(a_elementNames);
            for (std::string element; elements >> element;) {
                told += " " + OsXmlReadElement(line, element);
            }
            told += "; ";
        }
        return told;
    }

    static std::string GetWindowTag(const std::string& a_shortTag) // "rc2" returns "rearcolor_02"
    {
        const std::string window = "0" + a_shortTag.substr(2);
        return (a_shortTag[0] == 'f' ? "front" : "rear") +
               std::string(a_shortTag[1] == 'b' ? "bitonal_" : "color_") +
               (a_shortTag.size() == 2 ? "0" + window : window);
    }
};
