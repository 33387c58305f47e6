// Component: the state of the simulated imaging component, which has one object of this class.
// Library::m_lock protects the object.

#pragma once

#include <deque>
#include <set>
#include <string>
#include <string_view>

#include "simulator/colors.h"
#include "simulator/part.h"

// An image that the component has received from the driver.
struct ReceivedImage {
    std::string report; // the content of the scanner's <reportimage>
    std::string file;
};

struct Component : ComponentState {
    std::string folder;     // for its images; exists while the interface is open
    int images = 0;         // the number of files that were created
    int partCount = 1;      // into how many parts each uncompressed image is split
    bool isMerging = false; // merge the uncompressed images of both sides of a sheet
    bool isPassing = false; // return the scanner's files instead of creating copies
    int blankCount = 0;     // how many of the next images are reported as blank
    ReceivedImage front;    // the front image, until the rear image arrives

    Colors colors;
    std::deque<std::string> outputs; // the reports of finished images
    std::set<std::string> files;     // the component's files that the driver hasn't released

    bool ExecuteScriptLineIfKnown(std::string_view a_keyword,
                                  std::string_view a_arguments) override;
    std::string DescribeState() const override;
    // Deletes all images.
    void DeleteImages();
};
