#include "drv/drv_cdriveroverride.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "os/base/os_coslog.h"
#include "os/document/os_xmlwalk.h"

EOSSTS COverride::Process(const std::string& a_text, CDatabase* a_database)
{
    COverride reader(a_database);
    return OsXmlCallHandlers(&reader,
                             "<override enter='this.EnterOverride'>"
                             "<documenttype enter='this.EnterDocumenttype'/>"
                             "<ecdo enter='this.EnterEcdo'/></override>",
                             a_text);
}

EOSSTS COverride::EnterOverride(OsXmlCallback*)
{
    *m_database.GetOverride() = {};
    return OS_STS_SUCCESS;
}

EOSSTS COverride::EnterDocumenttype(OsXmlCallback* a_callback)
{
    const DbValueNames* const type =
        CDbLookup::FindLexiconEnum(m_database.LookupEdbid(DB_ID_DOCUMENTTYPE), a_callback->content);
    if (type == nullptr) {
        OS_LOG_ERROR("Unable to find LookupLexiconEnum for %s", a_callback->content);
        return OS_STS_FAILED;
    }
    m_database.GetOverride()->documentType = type->value;
    return OS_STS_SUCCESS;
}

// Handles <ecdo>, which contains the name of a color. A custom color takes precedence over a
// built-in color with the same name.
EOSSTS COverride::EnterEcdo(OsXmlCallback* a_callback)
{
    DbOverride& record = *m_database.GetOverride();
    for (const auto& [colors, value] :
         {std::pair{&m_database.DeviceGetEcdoCustomHeader(), &record.ecdoCustom},
          {&m_database.DeviceGetEcdoHeader(), &record.ecdo}}) {
        const auto color = std::ranges::find(*colors, a_callback->content, &DbEcdo::name);
        if (color != colors->end()) {
            *value = color->value;
            return OS_STS_SUCCESS;
        }
    }
    OS_LOG_ERROR("Unable to find ecdo for %s", a_callback->content);
    return OS_STS_FAILED;
}
