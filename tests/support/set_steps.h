// A driver whose settings are changed in short steps, and what its scanner is told of each image.

#pragma once

#include <map>
#include <sstream>

#include "os/document/os_xmlelement.h"
#include "tests/support/running_driver.h"

class SetSteps : public RunningDriver {
public:
    using RunningDriver::RunningDriver;

    // "contrast=5"; "on fb rc2": only these cameras, here the rear color one in window 2;
    // "region 0 0 1200 600 50000": a frame, which may be turned; or else a line for the scanner.
    // Gives the status.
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

    // Begins a scan. By window and camera, "023": what the scanner is told of their images.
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

    // "002: 10200 13200; 003: ..." for "imagewidth imageheight"; or why no scan begins.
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

    static std::string Tag(const std::string& a_camera) // "rc2" is rearcolor_02
    {
        const std::string window = "0" + a_camera.substr(2);
        return (a_camera[0] == 'f' ? "front" : "rear") +
               std::string(a_camera[1] == 'b' ? "bitonal_" : "color_") +
               (a_camera.size() == 2 ? "0" + window : window);
    }
};
