// CDbString: settings whose value is a string.

#include "db/values/db_cdbstring.h"

#include <cstring>

#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

void CDbString::InitString(EDBACCESS a_access, EDBDEVICEDATA a_devices, size_t a_maxLength,
                           const char* a_text)
{
    constexpr size_t most = DbStringValues::ms_maxBytes + 1;
    if (a_maxLength > most) {
        OS_LOG_ERROR("String request is too large (id=%d)...%zu > %zu", GetId(), a_maxLength, most);
        a_maxLength = most;
    }
    Init(a_access, a_devices, 0);
    m_ownStrings = {};
    m_ownStrings.maxLength = a_maxLength;
    if (SetDefaultString(a_text) == DB_STS_SUCCESS) {
        FixDefaultReset();
    }
}

EDBSTS CDbString::Validate(EDBID_WINDOW, const char* a_text)
{
    if (!IsModifiable()) {
        return DB_STS_NOTMODIFIABLE;
    }
    const bool fits = a_text != nullptr && std::strlen(a_text) <= DbStringValues::ms_maxBytes &&
                      static_cast<size_t>(DbCountCharacters(a_text)) <= GetSizetMaxString();
    return fits ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}

void CDbString::Reset()
{
    FixDefaultReset();
    SetChangeMarks(DB_NOTIFY_VALUE);
    MarkIfProfileDiffers();
}

void CDbString::FixDefaultReset() { m_ownStrings.current = m_ownStrings.defaultValue; }

void CDbString::MakeXml(const char* a_text, EDBDEVICEDATA a_devices)
{
    if (GetLookupRecord() == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL...");
    } else if (IsUsedByAnyDevice(a_devices)) {
        g_dbSettingTable.document->AddArgumentSafe(GetLookupRecord()->lexicon, a_text);
    }
}
