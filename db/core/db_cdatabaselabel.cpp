// CDatabase: the labels of settings and values, and other texts for users.

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdblabel.h"
#include "os/base/text/os_strgive.h"

// Sets the labels of the values in a_records, which the device has reported. The values below the
// constant firstOfDevice are the same on all devices, and keep their built-in labels.
template <class Record>
static void SetDeviceLabels(CDbLookup& a_lookup, EDBID a_id, const std::vector<Record>& a_records)
{
    constexpr int firstOfDevice = 3;
    DbLookup2* const lookup = a_lookup.FindEdbid(a_id);
    for (const Record& record : a_records) {
        DbValueNames* const value = record.value < firstOfDevice || lookup == nullptr
                                        ? nullptr
                                        : CDbLookup::FindDbEnum(lookup, record.value);
        if (value != nullptr) {
            value->label = a_lookup.StoreString(record.label);
        }
    }
}

void CDatabase::UpdateLabels()
{
    const OsGuard guard(g_dbLock);
    std::ignore = m_labels->Open(); // errors have been logged
    m_labels->CopyLabelsTo(*m_lookup);
    SetDeviceLabels(*m_lookup, DB_ID_COLORTABLE, m_colorTables);
    SetDeviceLabels(*m_lookup, DB_ID_ECDO, m_ecdo);
    SetDeviceLabels(*m_lookup, DB_ID_ECDOCUSTOM, m_ecdoCustom);
}

std::string CDatabase::LabelGet(const char* a_name, const char* a_fallback, int a_index)
{
    const OsGuard guard(g_dbLock);
    if (a_index < 0) {
        return OsStrOrDefault(m_labels->Get(OsStrOrDefault(a_name)), OsStrOrDefault(a_fallback));
    }
    const DbLabel* const label = m_labels->FindByIndex(static_cast<size_t>(a_index));
    return label == nullptr ? OsStrOrDefault(a_fallback)
                            : std::string(label->name) + '\0' + label->text;
}
