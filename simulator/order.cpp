#include "simulator/order.h"

#include <algorithm>

namespace {

// A command, the states that it requires, the states in which it is refused, and the states that it
// begins and ends. ComponentState::startedStates contains the current states.
struct CommandRule {
    std::string_view task;
    unsigned requiredStates;
    unsigned forbiddenStates = 0;
    unsigned begunStates = 0;
    unsigned endedStates = 0;
};

} // namespace

static constexpr CommandRule s_commandRules[] = {
    {"interfaceopen", 0, 0, OPEN},
    {"interfaceclose", OPEN, 0, 0, ~0U},
    {"sessionbegin", OPEN, SESSION, SESSION},
    {"sessionend", SESSION, SCAN, 0, SESSION | RESOURCE | SETUP | CALIBRATION | COLORS},
    {"resourcebegin", SESSION, RESOURCE, RESOURCE},
    {"resourceend", RESOURCE, SCAN, 0, RESOURCE},
    {"setupbegin", SESSION, SCAN, SETUP}, // replaces a scan setup that hasn't ended
    {"createcamera", SETUP},
    {"windowadd", SETUP},
    {"setwindoworder", SETUP},
    {"setupend", SETUP, 0, 0, SETUP},
    {"scanbegin", SESSION | RESOURCE, SETUP | SCAN, SCAN},
    {"setinput", SCAN},
    {"settoggle", SCAN},
    {"setbaffle", SCAN},
    {"getoutput", SCAN},
    {"imageend", SCAN},
    {"scanend", SCAN, 0, 0, SCAN | WARMUP},
    {"calibratebegin", SESSION | RESOURCE, SCAN | CALIBRATION, CALIBRATION},
    {"calibraterun", CALIBRATION},
    {"calibrateend", CALIBRATION, 0, 0, CALIBRATION | WARMUP},
    {"ecdocustombegin", SESSION, SCAN | COLORS, COLORS},
    {"ecdocustomend", COLORS, 0, 0, COLORS},
    {"getecdocustom", COLORS},
    {"ecdocustomnew", COLORS},
    {"ecdocustomrename", COLORS},
    {"ecdocustomdelete", COLORS},
};

static const CommandRule* Find(std::string_view a_task)
{
    const auto* const order = std::ranges::find(s_commandRules, a_task, &CommandRule::task);
    return order == std::end(s_commandRules) ? nullptr : order;
}

// Returns true if s_commandRules allows the command now. A command without a rule is allowed
// between <interfaceopen> and <interfaceclose>.
bool IsCommandAllowed(const ComponentState& a_state, std::string_view a_command)
{
    const CommandRule* const order = Find(a_command);
    if (order == nullptr) {
        return a_state.HasStartedAllStates(OPEN);
    }
    // While the lamps are warming up, the driver may send <scanbegin> again.
    const unsigned bars = a_state.HasStartedAllStates(WARMUP) ? order->forbiddenStates & ~SCAN
                                                              : order->forbiddenStates;
    return a_state.HasStartedAllStates(order->requiredStates) &&
           (a_state.startedStates & bars) == 0;
}

void UpdateStartedStates(ComponentState* a_state, std::string_view a_command,
                         std::string_view a_replyStatus)
{
    const CommandRule* const order = Find(a_command);
    if (order == nullptr || a_replyStatus == "invalidstate") {
        return;
    }
    a_state->startedStates &= ~order->endedStates;
    if (a_replyStatus == "success" || a_replyStatus == "notcomplete") {
        a_state->startedStates = (a_state->startedStates | order->begunStates) &
                                 ~(order->begunStates != 0 ? WARMUP : 0U);
    } else if (a_replyStatus == "lampswarming") {
        a_state->startedStates |= order->begunStates | WARMUP;
    }
}
