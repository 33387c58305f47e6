// Scan: simulates how sheets move through the scanner, and provides their images to the driver.

#pragma once

#include <chrono>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/picture.h"

// A sheet in the feeder, with everything that the scanner reports about it.
struct Sheet {
    int width = Page().width;
    int height = Page().height;
    std::set<std::string, std::less<>> blankSides;
    // If the scanner asks what to do with the sheet: the answer that it proposes to the user, such
    // as "keep". Otherwise empty.
    std::string userAction;
    bool isJammed = false;
    bool isUnlearnable = false; // no color can be taught from this sheet
    std::string barcodeType;
    std::string barcode;
    // Elements that the reports of the sheet's images contain in addition to the usual ones. The
    // key is the name of the element.
    std::map<std::string, std::string, std::less<>> elements;

    // Returns the content of the element a_element in `elements`, or an empty string if there is
    // none.
    std::string GetElement(std::string_view a_element) const
    {
        const auto element = elements.find(a_element);
        return element == elements.end() ? std::string() : element->second;
    }
};

// The sheets in the feeder. Sheets are numbered from the first one that was loaded, and not from
// the start of a scan.
struct Feeder {
    int sheets = 3;                    // the number of sheets that remain
    int number = 1;                    // the number of the next sheet
    std::map<int, Sheet> special;      // sheets with special properties, by their number
    std::chrono::milliseconds pace{0}; // the time for one sheet
};

// The driver's settings for a scan.
struct ScanSettings {
    std::vector<Window> windows;
    bool isToggled = false; // patch sheets turn windows on and off for the sheets that follow
    int sheets = 0;         // the maximum number of sheets; 0: no limit
    int images = 0;         // the maximum number of images; 0: no limit
    size_t buffer = 1;      // the maximum number of images that the driver hasn't released
};

// Describes an image to create. Contains all data that is needed, so that the image can be created
// without holding Library::m_lock.
struct ImageRequest {
    int scan = 0;   // identifies the scan
    int number = 0; // the number of the sheet
    Window window;
    Sheet sheet;
};

// A result for the driver: an image, or only a status.
struct Output {
    std::string status;
    std::string report;
    std::string file;
};

class Scan {
public:
    // Starts a scan. The first sheet arrives after the time a_firstSheetDelay, and the next ones
    // after Feeder::pace.
    void Begin(ScanSettings a_settings, std::chrono::milliseconds a_firstSheetDelay);
    void StopFeeding() { m_isStopping = true; }
    bool IsFeeding() const { return m_isFeeding; }
    void End(); // ends the scan and deletes all images that the driver hasn't released

    // Feeds the next sheet if necessary. Returns true if an image must be created, and describes
    // the image in a_request.
    bool Next(Feeder* a_feeder, ImageRequest* a_request);
    // Returns when to call Next again, or time_point::max() if the driver must first do something,
    // such as releasing an image.
    std::chrono::steady_clock::time_point GetNextSheetTime() const;
    // Adds an image that has been created for a_request. Deletes the image if its scan has ended.
    void Add(const ImageRequest& a_request, Output a_output);
    void EjectParkedSheet() { m_isParked = false; }
    // Continues the scan after the user has decided what to do with a doubtful sheet. If a_answer
    // is "keep", the images of this sheet are created again, because the first ones were only for
    // the assistant. If a_answer is "stop", no more sheets are fed.
    void ContinueAfterUserAnswer(std::string_view a_answer);

    // Returns true if PopOutput returns a result other than "noimageready".
    bool HasOutput() const;
    // Returns the next result. If there is none yet, the status is "noimageready", and the driver
    // waits for a callback.
    Output PopOutput();
    // Deletes an image that the driver doesn't need any more. Returns false if the file is unknown.
    bool DeleteImageFile(const std::string& a_file);
    // Returns true if the driver is waiting for a callback, and PopOutput has a result or the
    // connection is lost (a_isConnectionLost). In this case, call the callback: the function
    // returns true only once for each wait.
    bool ShouldCallWaitingDriver(bool a_isConnectionLost);

    struct Counts {
        int sheets = 0;
        int images = 0;
        int multifeeds = 0;
        int patches = 0;
    };
    const Counts& GetSheetAndImageCounts() const { return m_counts; }

private:
    // Returns true if the window delivers no image of the current sheet, because the scanner has
    // chosen the other image type.
    bool IsImageOmittedByColorDetection(const Window& a_window) const;
    bool FeedSheet(Feeder* a_feeder);
    void SelectWindowsForSheet();

    ScanSettings m_settings;
    int m_scan = 0; // the number of the current scan, to detect images of earlier scans
    bool m_isFeeding = false;
    bool m_isStopping = false;
    bool m_isDriverWaiting = false; // the driver waits for a callback
    bool m_isToggled = false;
    // True while the sheet waits in the scanner until the driver selects its destination.
    bool m_isParked = false;
    bool m_isWaitingForAnswer = false; // no sheet is fed until the user has answered a question
    std::chrono::steady_clock::time_point m_nextSheet;
    Counts m_counts;

    Sheet m_sheet;
    int m_number = 0;             // of the current sheet
    std::deque<Window> m_windows; // the windows whose images of the current sheet are still missing
    bool m_isSheetInScanner = false; // a sheet is being scanned

    std::deque<Output> m_outputs;
    std::set<std::string> m_delivered; // files of images that the driver hasn't released
    size_t m_unreleasedImages = 0;     // the number of images that were started and not released
};
