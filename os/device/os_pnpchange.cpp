#include "os/device/os_pnpchange.h"

#include <algorithm>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

static constexpr std::string_view s_start = "<device>";
static constexpr std::string_view s_end = "</device>";
static constexpr std::string_view s_events = "<events>";

bool OsIsPnpEntry(const std::string& a_text)
{
    return a_text.starts_with(s_start) && a_text.ends_with(s_end);
}

std::string OsGetDeviceXmlBeforeEvents(const std::string& a_deviceXml)
{
    return a_deviceXml.substr(0, std::min(a_deviceXml.rfind(s_events), a_deviceXml.rfind(s_end)));
}

namespace {

// The entry in a slot of pnp.list (see OsSlotFile), and the values that identify its device.
struct Entry {
    explicit Entry(const std::string& a_text = "")
        : text(OsIsPnpEntry(a_text) ? a_text : ""), model(OsXmlReadElement(text, "model"))
    {
        for (const char* const element : {"devicefilename", "mdnsname", "ipdns"}) {
            if (name.empty()) {
                name = OsXmlReadElement(text, element);
                kind = element;
            }
        }
    }

    bool IsPresent() const { return !text.empty(); }
    bool HasDeviceName() const
    {
        if (model.empty() || name.empty()) {
            OS_LOG_ERROR("usbpnp>>> missing modelname or (devicefilename and mdnsname and "
                         "ipdns)...<%s>",
                         text.c_str());
        }
        return !model.empty() && !name.empty();
    }
    bool IsSameDevice(const Entry& a_other) const
    {
        return model == a_other.model && name == OsXmlReadElement(a_other.text, kind);
    }

    std::string text; // empty if the slot has no entry
    std::string model;
    std::string name;
    std::string_view kind; // the element that contains the name
};

class PnpListComparison {
public:
    PnpListComparison(const std::vector<std::string>& a_before,
                      const std::vector<std::string>& a_now, std::vector<bool>* a_reported)
        : m_before(a_before.begin(), a_before.end()), m_now(a_now.begin(), a_now.end()),
          m_isReported(*a_reported), m_count(std::max(a_before.size(), a_now.size()))
    {
        m_before.resize(m_count);
        m_now.resize(m_count);
        m_isReported.resize(m_count);
    }

    std::vector<const Entry*> GetRemovedDevices();
    std::vector<const Entry*> GetAddedDevices(bool a_includesFeeders);
    std::vector<const Entry*> GetDevicesWithNewEvents() const;

private:
    bool IsSlotUnchanged(size_t a_slot) const
    {
        return m_before[a_slot].text == m_now[a_slot].text;
    }
    // Returns true if the pnp.list entry in a_slot has changed, but only its <events>.
    bool HaveOnlyEventsChanged(size_t a_slot) const
    {
        return !IsSlotUnchanged(a_slot) && m_before[a_slot].IsPresent() &&
               m_now[a_slot].IsPresent() &&
               OsGetDeviceXmlBeforeEvents(m_before[a_slot].text) ==
                   OsGetDeviceXmlBeforeEvents(m_now[a_slot].text);
    }
    // Returns true if the device of a_entry has an entry that is the same in m_before and m_now.
    // The device is then neither removed nor new.
    bool HasUnchangedEntry(const Entry& a_entry) const
    {
        for (size_t slot = 0; slot < m_count; ++slot) {
            if (m_now[slot].IsPresent() && IsSlotUnchanged(slot) &&
                a_entry.IsSameDevice(m_now[slot])) {
                return true;
            }
        }
        return false;
    }
    static void AddIfNewDevice(const Entry& a_entry, std::vector<const Entry*>* a_entries)
    {
        if (std::ranges::none_of(*a_entries, [&a_entry](const Entry* a_other) {
                return a_entry.IsSameDevice(*a_other);
            })) {
            a_entries->push_back(&a_entry);
        }
    }

    std::vector<Entry> m_before; // by slot, like m_now
    std::vector<Entry> m_now;
    std::vector<bool>& m_isReported;
    const size_t m_count;
};

std::vector<const Entry*> PnpListComparison::GetRemovedDevices()
{
    std::vector<const Entry*> removed;
    for (size_t slot = 0; slot < m_count; ++slot) {
        const Entry& entry = m_before[slot];
        if (entry.IsPresent() && !IsSlotUnchanged(slot) && !HaveOnlyEventsChanged(slot) &&
            entry.HasDeviceName()) {
            m_isReported[slot] = false;
            if (!HasUnchangedEntry(entry)) {
                AddIfNewDevice(entry, &removed);
            }
        }
    }
    return removed;
}

std::vector<const Entry*> PnpListComparison::GetAddedDevices(bool a_includesFeeders)
{
    std::vector<const Entry*> added;
    for (size_t slot = 0; slot < m_count; ++slot) {
        const Entry& entry = m_now[slot];
        const bool isKnown = IsSlotUnchanged(slot) && m_isReported[slot];
        if (entry.IsPresent() && !isKnown && !HaveOnlyEventsChanged(slot) &&
            (a_includesFeeders || !HasUnchangedEntry(entry))) {
            m_isReported[slot] = true;
            if (entry.HasDeviceName()) {
                AddIfNewDevice(entry, &added);
            }
        }
    }
    return added;
}

std::vector<const Entry*> PnpListComparison::GetDevicesWithNewEvents() const
{
    std::vector<const Entry*> events;
    for (size_t slot = 0; slot < m_count; ++slot) {
        if (HaveOnlyEventsChanged(slot) && m_now[slot].text.find(s_events) != std::string::npos) {
            events.push_back(&m_now[slot]);
        }
    }
    return events;
}

} // namespace

static std::string CreateChangeElements(const char* a_change,
                                        const std::vector<const Entry*>& a_entries,
                                        bool a_includesFeeders)
{
    std::string text;
    for (const Entry* const entry : a_entries) {
        const std::string inside =
            entry->text.substr(s_start.size(), entry->text.size() - s_start.size() - s_end.size());
        const std::string start = std::string("<device><pnp>") + a_change + "</pnp>";
        if (a_includesFeeders) {
            text += start + inside + "</device>";
        } else if (inside.find("<devicetype>flatbed") != inside.npos) {
            text += start + "<resource>" + inside + "</resource></device>";
        }
    }
    return text;
}

std::string OsCreatePnpChangeXml(const std::vector<std::string>& a_entriesBefore,
                                 const std::vector<std::string>& a_entriesNow,
                                 std::vector<bool>* a_reportedSlots, bool a_includesFeeders)
{
    PnpListComparison comparison(a_entriesBefore, a_entriesNow, a_reportedSlots);
    std::string changes =
        CreateChangeElements("removed", comparison.GetRemovedDevices(), a_includesFeeders);
    changes += CreateChangeElements("added", comparison.GetAddedDevices(a_includesFeeders),
                                    a_includesFeeders);
    changes += CreateChangeElements("events", comparison.GetDevicesWithNewEvents(), true);
    if (changes.empty()) {
        return {};
    }
    const std::string text = "<pnpchange>\n" + changes + "</pnpchange>";
    OS_LOG_DEBUG("usbpnp>>> pnpchange: %s", text.c_str());
    return text;
}
