// SetSteps: a driver whose settings are changed by short texts, and that returns the image settings
// that the scanner has received.

#pragma once

#include <map>
#include <sstream>

#include "os/document/os_xmlelement.h"
#include "tests/support/running_driver.h"

class SetSteps : public RunningDriver {
public:
    using RunningDriver::RunningDriver;

    // Executes one step and returns its status. A step is one of:
    // "contrast=5" sets a setting.
    // "on fb rc2" turns on these cameras only: front bitonal, and rear color in window 2.
    // "region 0 0 1200 600 50000" sets the cropping region: offsets, width, height and skew angle.
    // Any other text is a line for the simulator.
    std::string Step(const std::string& a_step)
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
                tags += (tags.empty() ? "" : ",") + Tag(word);
            }
            return SetImages(tags).Status();
        }
        if (word == "region") {
            std::string region;
            for (const std::string name :
                 {"imageoffsetx", "imageoffsety", "imagewidth", "imageheight", "imageskewangle"}) {
                word = "0";
                words >> word;
                region += "<" + name + ">" + word + "</" + name + ">";
            }
            return Do("<set><id>imagecroppingregion</id><region>" + region + "</region></set>")
                .Status();
        }
        Control(a_step);
        return "success";
    }

    // Begins a scan and returns the status. Stores in a_windows the <windowadd> command that the
    // scanner has received for each image. The key of an image, such as "023", consists of the
    // numbers of its window and its camera.
    std::string Begin(std::map<std::string, std::string>* a_windows)
    {
        a_windows->clear();
        const size_t before = Log().size();
        const std::string status = Do("<scanbegin/>").Status();
        std::istringstream log(Log().substr(before));
        for (std::string line; std::getline(log, line);) {
            if (line.find(" windowadd ") != line.npos) {
                (*a_windows)[Number(OsXmlElement(line, "windowid"))] = line;
            }
        }
        return status;
    }
    static std::string Number(const std::string& a_window) { return a_window.substr(7); }

    // Begins a scan, ends it, and returns the values that the scanner has received for the given
    // elements. For "imagewidth imageheight" this is "002: 10200 13200; 003: ...". If the scan
    // can't begin, returns the status instead.
    std::string Told(const std::string& a_elements)
    {
        std::map<std::string, std::string> windows;
        if (const std::string status = Begin(&windows); status != "success") {
            return status;
        }
        Do("<scanend/>");
        std::string told;
        for (const auto& [window, line] : windows) {
            told += window + ":";
            std::istringstream elements(a_elements);
            for (std::string element; elements >> element;) {
                told += " " + OsXmlElement(line, element);
            }
            told += "; ";
        }
        return told;
    }

    static std::string Tag(const std::string& a_camera) // "rc2" returns "rearcolor_02"
    {
        const std::string window = "0" + a_camera.substr(2);
        return (a_camera[0] == 'f' ? "front" : "rear") +
               std::string(a_camera[1] == 'b' ? "bitonal_" : "color_") +
               (a_camera.size() == 2 ? "0" + window : window);
    }
};
