#include "simulator/order.h"

#include <algorithm>

namespace {

// A command, and the states (Part::begun) on which it depends: those that it needs, those that bar
// it, those that it begins, and those that it ends.
struct Order {
    std::string_view task;
    unsigned needs;
    unsigned bars = 0;
    unsigned begins = 0;
    unsigned ends = 0;
};

} // namespace

static constexpr Order s_orders[] = {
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

static const Order* Find(std::string_view a_task)
{
    const auto* const order = std::ranges::find(s_orders, a_task, &Order::task);
    return order == std::end(s_orders) ? nullptr : order;
}

// Commands that aren't in the table are allowed while the interface is open. While the lamps are
// warming up, the driver may send <scanbegin> again.
bool IsInOrder(const Part& a_part, std::string_view a_task)
{
    const Order* const order = Find(a_task);
    if (order == nullptr) {
        return a_part.Has(OPEN);
    }
    const unsigned bars = a_part.Has(WARMUP) ? order->bars & ~SCAN : order->bars;
    return a_part.Has(order->needs) && (a_part.begun & bars) == 0;
}

void NoteTask(Part* a_part, std::string_view a_task, std::string_view a_status)
{
    const Order* const order = Find(a_task);
    if (order == nullptr || a_status == "invalidstate") {
        return;
    }
    a_part->begun &= ~order->ends;
    if (a_status == "success" || a_status == "notcomplete") {
        a_part->begun = (a_part->begun | order->begins) & ~(order->begins != 0 ? WARMUP : 0U);
    } else if (a_status == "lampswarming") {
        a_part->begun |= order->begins | WARMUP;
    }
}
