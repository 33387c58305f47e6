#include "simulator/scan.h"

#include <algorithm>
#include <unistd.h>
#include <utility>

#include "simulator/xml.h"

using Clock = std::chrono::steady_clock;

static constexpr std::string_view s_togglePatch = "patchtype4";

void Scan::Begin(Order a_order, std::chrono::milliseconds a_pace)
{
    End();
    m_nextSheet = Clock::now() + a_pace;
    m_order = std::move(a_order);
    m_isFeeding = true;
    m_isStopping = m_isToggled = m_isParked = m_isAsking = false;
}

void Scan::End()
{
    for (const Output& output : m_outputs) {
        if (!output.file.empty()) {
            unlink(output.file.c_str());
        }
    }
    for (const std::string& file : m_delivered) {
        unlink(file.c_str());
    }
    m_outputs.clear();
    m_delivered.clear();
    m_held = 0;
    m_counts = {};
    m_isFeeding = m_isWaiting = m_isInside = false;
    ++m_scan;
}

// A camera that detects color delivers the bitonal image of blank pages, and the color image of all
// others. If the driver hasn't requested this image type, the camera delivers the other one.
bool Scan::IsOtherKind(const Window& a_window) const
{
    const bool isBlank = m_sheet.blankSides.contains(a_window.camera);
    // The ID without its last digit, which stands for the camera: "window_02" for "window_025".
    const auto number = [](const Window& a_each) {
        return std::string_view(a_each.id).substr(0, a_each.id.size() - !a_each.id.empty());
    };
    const auto isPartner = [&](const Window& a_other) {
        return a_other.camera == a_window.camera && number(a_other) == number(a_window) &&
               (a_other.format == "bw") != (a_window.format == "bw");
    };
    return a_window.isFindingColor && isBlank != (a_window.format == "bw") &&
           std::ranges::any_of(m_order.windows, isPartner);
}

bool Scan::TakeSheet(Feeder* a_feeder)
{
    if (m_isAsking && !m_isStopping) {
        return false;
    }
    const bool isEnough = (m_order.sheets > 0 && m_counts.sheets >= m_order.sheets) ||
                          (m_order.images > 0 && m_counts.images >= m_order.images);
    if (m_isStopping || isEnough || a_feeder->sheets == 0) {
        m_isFeeding = false;
        return false;
    }
    if (m_isParked || Clock::now() < m_nextSheet) {
        return false;
    }
    const auto next = a_feeder->special.find(a_feeder->number);
    if (next != a_feeder->special.end() && std::exchange(next->second.isJammed, false)) {
        m_outputs.push_back({"paperjam", {}, {}});
        m_isFeeding = false; // the next scan feeds the sheet again
        return false;
    }
    m_nextSheet = Clock::now() + a_feeder->pace;
    m_number = a_feeder->number++;
    --a_feeder->sheets;
    ++m_counts.sheets;
    const auto special = a_feeder->special.find(m_number);
    m_sheet = special == a_feeder->special.end() ? Sheet() : special->second;
    m_isParked = m_sheet.Said("paperdestination") == "parked";
    m_counts.multifeeds += m_sheet.Said("multifeed") == "true";
    m_counts.patches += m_sheet.Said("patchdetected") == "true";

    LookAtSheet();
    m_isToggled ^= m_sheet.Said("patchtype") == s_togglePatch;
    return true;
}

void Scan::LookAtSheet()
{
    m_isInside = true;
    m_windows.clear();
    for (const Window& window : m_order.windows) {
        const bool isAwake = window.toggle == "alwayson" || (window.toggle == "on") != m_isToggled;
        if ((!m_order.isToggled || isAwake) && !IsOtherKind(window)) {
            m_windows.push_back(window);
        }
    }
}

// If there is a question about a sheet, its first images are only for the assistant. If the user's
// answer is "keep", the images are created again for the front end.
void Scan::TakeAnswer(std::string_view a_answer)
{
    if (!std::exchange(m_isAsking, false)) {
        return;
    }
    m_isStopping = m_isStopping || a_answer == "stop";
    if (a_answer == "keep") {
        m_sheet.question.clear();
        m_sheet.elements.erase("useraction");
        LookAtSheet();
    }
}

bool Scan::Next(Feeder* a_feeder, Shot* a_shot)
{
    while (m_isFeeding && (m_isInside || TakeSheet(a_feeder))) {
        const bool isEnough = m_order.images > 0 && m_counts.images >= m_order.images;
        if (m_windows.empty() || isEnough) {
            m_outputs.push_back({"endofsheet", {}, {}});
            m_isInside = false;
            if (!m_sheet.question.empty()) {
                m_outputs.push_back({"useraction", Tag("useraction", m_sheet.question), {}});
                m_isAsking = true;
            }
        } else if (m_held >= m_order.buffer) {
            return false;
        } else {
            *a_shot = {m_scan, m_number, m_windows.front(), m_sheet};
            m_windows.pop_front();
            ++m_counts.images;
            ++m_held;
            return true;
        }
    }
    return false;
}

Clock::time_point Scan::Due() const
{
    const bool isPaced = m_isFeeding && !m_isInside && !m_isParked && !m_isAsking;
    return isPaced ? m_nextSheet : Clock::time_point::max();
}

void Scan::Add(const Shot& a_shot, Output a_output)
{
    if (a_shot.scan == m_scan) {
        if (a_shot.sheet.isUnlearnable) {
            a_output.status = "ecdocustomlearnfail";
        }
        m_outputs.push_back(std::move(a_output));
    } else {
        unlink(a_output.file.c_str());
    }
}

bool Scan::HasOutput() const
{
    return m_delivered.size() < m_order.buffer && (!m_outputs.empty() || !m_isFeeding);
}

Output Scan::Take()
{
    if (!HasOutput()) {
        m_isWaiting = true;
        return {"noimageready", {}, {}};
    }
    if (m_outputs.empty()) {
        return {"endofoutput", {}, {}};
    }
    Output output = std::move(m_outputs.front());
    m_outputs.pop_front();
    if (!output.file.empty()) {
        m_delivered.insert(output.file);
    }
    return output;
}

bool Scan::Release(const std::string& a_file)
{
    if (m_delivered.erase(a_file) == 0) {
        return false;
    }
    --m_held;
    unlink(a_file.c_str()); // fails if the driver has moved the file
    return true;
}

bool Scan::ShallCall(bool a_isLost)
{
    const bool shallCall = m_isWaiting && (a_isLost || HasOutput());
    m_isWaiting &= !shallCall;
    return shallCall;
}
