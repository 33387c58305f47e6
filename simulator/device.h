// Device: the state of the simulated scanner. The simulated device library has one object of this
// class. Library::m_lock protects this object.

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

// A callback that the driver has registered.
struct Callback {
    void (*procedure)(void* a_text, void* a_record) = nullptr;
    std::string argument;
};

// A callback that must still be called, and the text that it gets.
struct PendingCall {
    Callback callback;
    std::string text;
};

struct Device : ComponentState {
    std::string model;
    bool isOpen = false;
    std::string folder; // for images and logs; exists while the interface is open
    bool isOnline = true;
    // When the scanner goes online again after the script line "blink".
    std::chrono::steady_clock::time_point onlineAgainTime =
        std::chrono::steady_clock::time_point::max();
    // Until this time, <resourcelock> fails as if another program used the scanner.
    std::chrono::steady_clock::time_point busyUntil;
    bool hasFlatbed = false;
    int locks = 0;
    int button = 0; // the number of a button that was pressed since the last query, or 0
    std::map<std::string, std::string, std::less<>> config;
    std::string inquiry;

    // The sides, such as "front", on which the scanner detects whether a page has color. See
    // Window::isDetectingColor.
    std::set<std::string, std::less<>> colorDetectingSides;
    Colors colors;
    std::string activity;    // the text of the activity log
    int diagnosticDepth = 0; // how often the diagnostic mode was started and not ended
    // The positions to which diagnostic commands have moved mechanical parts, by the name of the
    // part.
    std::map<std::string, std::string, std::less<>> partPositions;

    std::vector<Window> windows;
    Feeder feeder;
    Scan scan;
    std::chrono::seconds warmup{0};
    std::chrono::steady_clock::time_point warmTime; // when the lamps are warm

    std::map<std::string, Callback, std::less<>> callbacks;
    std::deque<PendingCall> pendingCalls; // calls that the library's thread has to make
    // The names of callbacks whose next call is omitted.
    std::multiset<std::string, std::less<>> suppressedCallbacks;
    // Callbacks that the simulator still calls after <interfaceclose>, to test how the driver
    // handles late calls.
    std::vector<std::string> callbacksAfterClose;

    // Returns true if this is the simulated device library of a flatbed. The flatbed uses a copy of
    // this library in another folder.
    bool IsFlatbed() const { return model.ends_with("flatbed"); }
    // Queues a call of the driver's callback a_name. Does nothing if the driver hasn't registered
    // this callback, or if the simulator's script suppresses the call. a_contentXml is added to the
    // callback's XML text.
    void QueueCallbackToDriver(std::string_view a_name, std::string_view a_contentXml);

    bool ExecuteScriptLineIfKnown(std::string_view a_keyword,
                                  std::string_view a_arguments) override;
    bool CanTriggerScriptLines(std::string_view a_command) const override;
    std::string DescribeState() const override { return "locks=" + std::to_string(locks) + " "; }
};
