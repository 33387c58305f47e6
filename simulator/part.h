// What every part of the simulated scanner's software has: a name, a log, and the lines that a
// script wants done at its tasks.

#pragma once

#include <atomic>
#include <chrono>
#include <string>
#include <string_view>
#include <vector>

struct Reply {
    std::string status = "success";
    std::string reports;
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
    bool isHanging = false; // until the script releases it
    bool isMute = false;    // it does its work, and gives no reply
    int faults = 0;         // that the reply has: which random ones, 0 for none
};

// What has begun and hasn't ended, a bit set. OPEN is the interface.
enum : unsigned {
    OPEN = 1,
    SESSION = 2,
    RESOURCE = 4,
    SETUP = 8,
    SCAN = 16,
    WARMUP = 32,
    CALIBRATION = 64,
    COLORS = 128, // are learned
};

struct Part {
    Part() = default;
    virtual ~Part() = default;
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

    std::string name; // in the log
    unsigned begun = 0;
    std::vector<Rule> rules;
    Wish* wish = nullptr; // only while the lines of a task are done
    std::atomic<bool> isReleased = false;
    int log = -1;

    bool Has(unsigned a_states) const { return (begun & a_states) == a_states; }
    void Log(std::string_view a_line) const;

    // A line that only this part knows. False when it doesn't, or can't do it.
    virtual bool DoLine(std::string_view a_word, std::string_view a_rest) = 0;
    // Whether a task counts for the script.
    virtual bool Counts(std::string_view) const { return true; }
    // What the log says beside the task.
    virtual std::string State() const { return {}; }
};
