#include "dev/dev_cimgqueue.h"

#include <algorithm>
#include <utility>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

EDEVSTS CImgQueue::Push(const DevRecord& a_record)
{
    const OsGuard guard(m_lock);
    if (m_count == m_records.size() && !m_isLimited) {
        const auto first = m_records.begin() + static_cast<std::ptrdiff_t>(m_first);
        std::rotate(m_records.begin(), first, m_records.end());
        m_first = 0;
        m_records.resize(2 * m_count);
    }
    if (m_count == m_records.size()) {
        OS_LOG_SEVERE("imgqueue: is full...%zu", m_count);
        return DEV_STS_LOWMEMORY;
    }
    m_records[(m_first + m_count) % m_records.size()] = a_record;
    ++m_count;
    m_pushed.NotifyAll();
    return DEV_STS_SUCCESS;
}

bool CImgQueue::Pop(DevRecord* a_record)
{
    const OsGuard guard(m_lock);
    if (m_count == 0) {
        return false;
    }
    std::swap(*a_record, m_records[m_first]);
    m_first = (m_first + 1) % m_records.size();
    --m_count;
    return true;
}

bool CImgQueue::Await(std::chrono::milliseconds a_limit)
{
    const auto end = std::chrono::steady_clock::now() + a_limit;
    const OsGuard guard(m_lock);
    while (m_count == 0 && m_pushed.WaitUntil(m_lock, end)) {
    }
    return m_count != 0;
}

void CImgQueue::ResetAll()
{
    const OsGuard guard(m_lock);
    m_count = 0;
}

size_t CImgQueue::Count()
{
    const OsGuard guard(m_lock);
    return m_count;
}

size_t CImgQueue::Count(bool (*a_isWanted)(const DevRecord& a_record))
{
    const OsGuard guard(m_lock);
    size_t count = 0;
    for (size_t i = 0; i < m_count; ++i) {
        count += a_isWanted(At(i)) ? 1 : 0;
    }
    return count;
}

std::string CImgQueue::FirstText()
{
    const OsGuard guard(m_lock);
    return m_count == 0 ? "" : At(0).text;
}

DevSheet CImgQueue::CheckEndOfSheet(bool a_isFeederAsked, bool a_isFlatbedAsked)
{
    const auto isOfSheet = [](const DevRecord& a_record) {
        return a_record.text.find("<endofsheet>") != a_record.text.npos;
    };
    const OsGuard guard(m_lock);
    if (m_count == 0) {
        return DevSheet::EMPTY;
    }
    const std::string& text = At(0).text;
    const bool isFlatbed = OsXmlElement(text, "cameratype").find("flatbed") != text.npos;
    if (!(isFlatbed ? a_isFlatbedAsked : a_isFeederAsked) || !isOfSheet(At(0)) ||
        OsXmlElement(text, "endofsheet") == "true") {
        return DevSheet::GOESON;
    }
    for (size_t i = 1; i < m_count; ++i) {
        if (isOfSheet(At(i))) {
            return DevSheet::GOESON;
        }
        const EDEVSTS status = At(i).status;
        if (status == DEV_STS_ENDOFSHEET || status == DEV_STS_ENDOFJOB ||
            status == DEV_STS_ENDOFOUTPUT) {
            return DevSheet::ENDS;
        }
    }
    return DevSheet::UNDECIDED;
}
