#include "dev/dev_cimgqueue.h"

#include <algorithm>
#include <utility>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

EDEVSTS CImgQueue::Push(const DevScanRecord& a_record)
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
    m_recordPushed.NotifyAll();
    return DEV_STS_SUCCESS;
}

bool CImgQueue::Pop(DevScanRecord* a_record)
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

bool CImgQueue::WaitForRecord(std::chrono::milliseconds a_timeout)
{
    const auto end = std::chrono::steady_clock::now() + a_timeout;
    const OsGuard guard(m_lock);
    while (m_count == 0 && m_recordPushed.WaitUntil(m_lock, end)) {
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

size_t CImgQueue::Count(bool (*a_isCounted)(const DevScanRecord& a_record))
{
    const OsGuard guard(m_lock);
    size_t count = 0;
    for (size_t i = 0; i < m_count; ++i) {
        count += a_isCounted(GetRecord(i)) ? 1 : 0;
    }
    return count;
}

std::string CImgQueue::GetFirstRecordText()
{
    const OsGuard guard(m_lock);
    return m_count == 0 ? "" : GetRecord(0).text;
}

DevSheetEnd CImgQueue::CheckIfNextImageEndsSheet(bool a_checksFeederImages,
                                                 bool a_checksFlatbedImages)
{
    const auto isOfSheet = [](const DevScanRecord& a_record) {
        return a_record.text.find("<endofsheet>") != a_record.text.npos;
    };
    const OsGuard guard(m_lock);
    if (m_count == 0) {
        return DevSheetEnd::EMPTY;
    }
    const std::string& text = GetRecord(0).text;
    const bool isFlatbed = OsXmlReadElement(text, "cameratype").find("flatbed") != text.npos;
    if (!(isFlatbed ? a_checksFlatbedImages : a_checksFeederImages) || !isOfSheet(GetRecord(0)) ||
        OsXmlReadElement(text, "endofsheet") == "true") {
        return DevSheetEnd::NOTHINGTOMARK;
    }
    for (size_t i = 1; i < m_count; ++i) {
        if (isOfSheet(GetRecord(i))) {
            return DevSheetEnd::NOTHINGTOMARK;
        }
        const EDEVSTS status = GetRecord(i).status;
        if (status == DEV_STS_ENDOFSHEET || status == DEV_STS_ENDOFJOB ||
            status == DEV_STS_ENDOFOUTPUT) {
            return DevSheetEnd::ENDS;
        }
    }
    return DevSheetEnd::UNDECIDED;
}
