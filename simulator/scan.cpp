#include "simulator/scan.h"

#include <algorithm>
#include <unistd.h>
#include <utility>

#include "simulator/xml.h"

using Clock = std::chrono::steady_clock;

static constexpr std::string_view s_togglePatch = "patchtype4";

void Scan::Begin(ScanSettings a_settings, std::chrono::milliseconds a_firstSheetDelay)
{
    End();
    m_nextSheet = Clock::now() + a_firstSheetDelay;
    m_settings = std::move(a_settings);
    m_isFeeding = true;
    m_isStopping = m_isToggled = m_isParked = m_isWaitingForAnswer = false;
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
    m_unreleasedImages = 0;
    m_counts = {};
    m_isFeeding = m_isDriverWaiting = m_isSheetInScanner = false;
    ++m_scan;
}

// Returns true if the scanner omits the image of a_window because of color detection. If the driver
// has requested a color and a bitonal image of a page, the scanner delivers only one of them: the
// bitonal image if the page is blank, and otherwise the color image.
bool Scan::IsImageOmittedByColorDetection(const Window& a_window) const
{
    const bool isBlank = m_sheet.blankSides.contains(a_window.camera);
    // The window number, such as "window_02" for "window_025". The last digit stands for the side
    // and the image type.
    const auto number = [](const Window& a_each) {
        return std::string_view(a_each.id).substr(0, a_each.id.size() - !a_each.id.empty());
    };
    const auto isPartner = [&](const Window& a_other) {
        return a_other.camera == a_window.camera && number(a_other) == number(a_window) &&
               (a_other.format == "bw") != (a_window.format == "bw");
    };
    return a_window.isDetectingColor && isBlank != (a_window.format == "bw") &&
           std::ranges::any_of(m_settings.windows, isPartner);
}

bool Scan::FeedSheet(Feeder* a_feeder)
{
    if (m_isWaitingForAnswer && !m_isStopping) {
        return false;
    }
    const bool isEnough = (m_settings.sheets > 0 && m_counts.sheets >= m_settings.sheets) ||
                          (m_settings.images > 0 && m_counts.images >= m_settings.images);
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
    m_isParked = m_sheet.GetElement("paperdestination") == "parked";
    m_counts.multifeeds += m_sheet.GetElement("multifeed") == "true";
    m_counts.patches += m_sheet.GetElement("patchdetected") == "true";

    SelectWindowsForSheet();
    m_isToggled ^= m_sheet.GetElement("patchtype") == s_togglePatch;
    return true;
}

void Scan::SelectWindowsForSheet()
{
    m_isSheetInScanner = true;
    m_windows.clear();
    for (const Window& window : m_settings.windows) {
        const bool isAwake = window.toggle == "alwayson" || (window.toggle == "on") != m_isToggled;
        if ((!m_settings.isToggled || isAwake) && !IsImageOmittedByColorDetection(window)) {
            m_windows.push_back(window);
        }
    }
}

// If the scanner asks a question about a sheet, the images of the sheet are first created for the
// assistant. If the user's answer is "keep", they are created a second time, for the front end.
void Scan::ContinueAfterUserAnswer(std::string_view a_answer)
{
    if (!std::exchange(m_isWaitingForAnswer, false)) {
        return;
    }
    m_isStopping = m_isStopping || a_answer == "stop";
    if (a_answer == "keep") {
        m_sheet.userAction.clear();
        m_sheet.elements.erase("useraction");
        SelectWindowsForSheet();
    }
}

bool Scan::Next(Feeder* a_feeder, ImageRequest* a_request)
{
    while (m_isFeeding && (m_isSheetInScanner || FeedSheet(a_feeder))) {
        const bool isEnough = m_settings.images > 0 && m_counts.images >= m_settings.images;
        if (m_windows.empty() || isEnough) {
            m_outputs.push_back({"endofsheet", {}, {}});
            m_isSheetInScanner = false;
            if (!m_sheet.userAction.empty()) {
                m_outputs.push_back(
                    {"useraction", CreateElement("useraction", m_sheet.userAction), {}});
                m_isWaitingForAnswer = true;
            }
        } else if (m_unreleasedImages >= m_settings.buffer) {
            return false;
        } else {
            *a_request = {m_scan, m_number, m_windows.front(), m_sheet};
            m_windows.pop_front();
            ++m_counts.images;
            ++m_unreleasedImages;
            return true;
        }
    }
    return false;
}

Clock::time_point Scan::GetNextSheetTime() const
{
    const bool isPaced = m_isFeeding && !m_isSheetInScanner && !m_isParked && !m_isWaitingForAnswer;
    return isPaced ? m_nextSheet : Clock::time_point::max();
}

void Scan::Add(const ImageRequest& a_request, Output a_output)
{
    if (a_request.scan == m_scan) {
        if (a_request.sheet.isUnlearnable) {
            a_output.status = "ecdocustomlearnfail";
        }
        m_outputs.push_back(std::move(a_output));
    } else {
        unlink(a_output.file.c_str());
    }
}

bool Scan::HasOutput() const
{
    return m_delivered.size() < m_settings.buffer && (!m_outputs.empty() || !m_isFeeding);
}

Output Scan::PopOutput()
{
    if (!HasOutput()) {
        m_isDriverWaiting = true;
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

bool Scan::DeleteImageFile(const std::string& a_file)
{
    if (m_delivered.erase(a_file) == 0) {
        return false;
    }
    --m_unreleasedImages;
    unlink(a_file.c_str()); // fails if the driver has moved the file
    return true;
}

bool Scan::ShouldCallWaitingDriver(bool a_isConnectionLost)
{
    const bool shallCall = m_isDriverWaiting && (a_isConnectionLost || HasOutput());
    m_isDriverWaiting &= !shallCall;
    return shallCall;
}
