// What the simulated scanner is and has. The library has one; whoever holds its lock may use it.

#pragma once

#include <deque>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/colors.h"
#include "simulator/part.h"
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

struct Device : Part {
    std::string model;
    bool isOpen = false;
    std::string folder; // for images and logs, while it is open
    bool isOnline = true;
    std::chrono::steady_clock::time_point back = std::chrono::steady_clock::time_point::max();
    std::chrono::steady_clock::time_point takenUntil; // by another program
    bool hasFlatbed = false;
    int locks = 0;
    int button = 0; // pressed, and nobody asked yet
    std::map<std::string, std::string, std::less<>> config;
    std::string inquiry;

    std::set<std::string, std::less<>> colorFinders; // cameras; each decides what its page is
    Colors colors;
    std::string activity;                                  // a log of its work
    int diagnostics = 0;                                   // how deep it is in that mode
    std::map<std::string, std::string, std::less<>> parts; // where they were moved

    std::vector<Window> windows;
    Feeder feeder;
    Scan scan;
    std::chrono::seconds warmup{0};
    std::chrono::steady_clock::time_point warm;

    std::map<std::string, Callback, std::less<>> callbacks;
    std::deque<Call> calls;                            // that the library's thread makes
    std::multiset<std::string, std::less<>> lostCalls; // which it forgets once
    std::vector<std::string> afterlife;                // that it makes once it has been closed

    // The flatbed has a library of its own, which is this one in another folder.
    bool IsFlatbed() const { return model.ends_with("flatbed"); }
    // Calls the driver back, when it asked for that.
    void Notify(std::string_view a_name, std::string_view a_elements);

    bool DoLine(std::string_view a_word, std::string_view a_rest) override;
    bool Counts(std::string_view a_task) const override;
    std::string State() const override { return "locks=" + std::to_string(locks) + " "; }
};
