// What the simulated scanner is and has. The library has one; whoever holds its lock may use it.

#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/scan.h"

// A procedure of the driver, as it was registered.
struct Callback {
    void (*procedure)(void* a_text, void* a_record) = nullptr;
    std::string argument;
};

struct Call {
    Callback callback;
    std::string text;
};

// A line that the script wants done at a task: at the count-th one, or at each when that is 0.
struct Rule {
    std::string task;
    int count = 0;
    std::string line;
    int seen = 0;
};

// What the script makes of the task at hand.
struct Wish {
    std::string status; // instead of the task's work
    std::string reply;
    std::chrono::milliseconds delay{0};
};

struct Device {
    std::string model;
    bool isOpen = false;
    std::string folder; // for images and logs, while it is open
    bool isOnline = true;
    bool hasFlatbed = false;
    int locks = 0;
    int button = 0; // pressed, and nobody asked yet
    std::map<std::string, std::string, std::less<>> config;
    std::string inquiry;

    std::vector<Window> windows;
    Feeder feeder;
    Scan scan;
    std::chrono::seconds warmup{0};
    std::chrono::steady_clock::time_point warm;

    std::map<std::string, Callback, std::less<>> callbacks;
    std::deque<Call> calls; // that the library's thread makes
    std::vector<Rule> rules;
    Wish* wish = nullptr; // only while the lines of a task are done
    int log = -1;

    // The flatbed has a library of its own, which is this one in another folder.
    bool IsFlatbed() const { return model.ends_with("flatbed"); }
    // Calls the driver back, when it asked for that.
    void Notify(std::string_view a_name, std::string_view a_elements);
    void Log(std::string_view a_line) const;
};
