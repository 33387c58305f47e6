// ComponentState: the common state of the simulated device library and imaging component, such as
// the log and the lines of the script.

#pragma once

#include <atomic>
#include <chrono>
#include <string>
#include <string_view>
#include <vector>

// The result of a command.
struct Reply {
    std::string status = "success";
    std::string reports; // the report elements as XML
};

// A line of the simulator's script that is executed when the driver sends a certain command.
struct ScriptRule {
    std::string task; // the name of the command
    int count = 0;    // execute the line only for the count-th command of this name; 0: for each
    std::string line;
    int commandCount = 0; // the number of commands of this name so far
};

// What the simulator's script changes about the current command.
struct ScriptEffects {
    std::string status; // if not empty: returned without executing the command
    std::string reply;  // if not empty: the complete reply
    std::chrono::milliseconds delay{0};
    bool isHanging = false;      // the command doesn't end until the script line "release"
    bool isWithoutReply = false; // the command is executed, but there is no reply
    int faultSeed = 0; // if not 0: damages the reply; each number causes other random faults
};

// Bits for everything that the driver has started and not ended. OPEN: the interface is open.
enum : unsigned {
    OPEN = 1,
    SESSION = 2,
    RESOURCE = 4,
    SETUP = 8,
    SCAN = 16,
    WARMUP = 32,
    CALIBRATION = 64,
    COLORS = 128, // colors are being taught
};

struct ComponentState {
    ComponentState() = default;
    virtual ~ComponentState() = default;
    ComponentState(const ComponentState&) = delete;
    ComponentState& operator=(const ComponentState&) = delete;

    std::string name;           // the name in the log
    unsigned startedStates = 0; // bits such as OPEN, for everything that was started and not ended
    std::vector<ScriptRule> rules;
    ScriptEffects* scriptEffects = nullptr; // only set while the lines for a command are executed
    std::atomic<bool> isReleased = false;   // the script line "release" was executed
    int log = -1;                           // the file descriptor of the log, or -1

    bool HasStartedAllStates(unsigned a_states) const
    {
        return (startedStates & a_states) == a_states;
    }
    void Log(std::string_view a_line) const;

    // Executes a script line that only the derived class supports. a_keyword is the first word of
    // the line, and a_arguments contains the rest. Returns false if the line is unknown or fails.
    virtual bool ExecuteScriptLineIfKnown(std::string_view a_keyword,
                                          std::string_view a_arguments) = 0;
    // Returns false if the simulator's script ignores a command with this name at the moment. An
    // ignored command triggers no script lines, and isn't counted in ScriptRule::commandCount.
    virtual bool CanTriggerScriptLines(std::string_view) const { return true; }
    // Returns additional text for the log line of a command.
    virtual std::string DescribeState() const { return {}; }
};
