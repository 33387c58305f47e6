// One scan: sheets on their way through the scanner, and images on their way to the driver.

#pragma once

#include <chrono>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/picture.h"

struct Sheet {
    int width = Page().width;
    int height = Page().height;
    std::set<std::string, std::less<>> blankSides;
    std::string question; // that the scanner asks behind it
    bool isJammed = false;
    bool isUnlearnable = false; // the colors on it
    std::string barcodeType;
    std::string barcode;
    // What the reports of its images say beside.
    std::map<std::string, std::string, std::less<>> elements;

    std::string Said(std::string_view a_element) const
    {
        const auto element = elements.find(a_element);
        return element == elements.end() ? std::string() : element->second;
    }
};

// The paper. The sheets keep their numbers from one scan to the next.
struct Feeder {
    int sheets = 3;
    int number = 1; // of the next sheet
    std::map<int, Sheet> special;
    std::chrono::milliseconds pace{0};
};

// What the driver asks of a scan. 0: as many as there are.
struct Order {
    std::vector<Window> windows;
    bool isToggled = false; // patch sheets choose the windows that see the sheets behind them
    int sheets = 0;
    int images = 0;
    size_t buffer = 1; // images that the driver can leave with the scanner
};

// An image that is due. Making it takes time, but nothing else of the scanner.
struct Shot {
    int scan = 0;
    int number = 0;
    Window window;
    Sheet sheet;
};

// What the driver gets: an image, or only a status.
struct Output {
    std::string status;
    std::string report;
    std::string file;
};

class Scan {
public:
    void Begin(Order a_order, std::chrono::milliseconds a_pace); // also for the first sheet
    void StopFeeding() { m_isStopping = true; }
    bool IsFeeding() const { return m_isFeeding; }
    void End(); // drops what the driver didn't take

    // Moves the paper on. True with the next image, when one is due.
    bool Next(Feeder* a_feeder, Shot* a_shot);
    // When there is one at the latest; the end of time when it depends on the driver.
    std::chrono::steady_clock::time_point Due() const;
    void Add(const Shot& a_shot, Output a_output);
    void MoveParkedSheet() { m_isParked = false; }
    void TakeAnswer(std::string_view a_answer); // "keep", "drop", "stop". Others only go on

    bool HasOutput() const;
    Output Take(); // "noimageready" without one: the driver then waits for a call
    bool Release(const std::string& a_file);
    bool ShallCall(bool a_isLost); // once, when the waiting has an end

    struct Counts {
        int sheets = 0;
        int images = 0;
        int multifeeds = 0;
        int patches = 0;
    };
    const Counts& Counted() const { return m_counts; }

private:
    bool IsOtherKind(const Window& a_window) const; // than what it has found on the sheet
    bool TakeSheet(Feeder* a_feeder);
    void LookAtSheet();

    Order m_order;
    int m_scan = 0; // images of an older one come too late
    bool m_isFeeding = false;
    bool m_isStopping = false;
    bool m_isWaiting = false;
    bool m_isToggled = false;
    bool m_isParked = false; // the sheet waits inside until it is told where to go
    bool m_isAsking = false; // no sheet comes until somebody answers
    std::chrono::steady_clock::time_point m_nextSheet;
    Counts m_counts;

    Sheet m_sheet;
    int m_number = 0;
    std::deque<Window> m_windows; // that still have to see the sheet
    bool m_isInside = false;

    std::deque<Output> m_outputs;
    std::set<std::string> m_delivered;
    size_t m_held = 0; // images, from their making to their release
};
