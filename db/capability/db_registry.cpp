// One capability after the other, from the catalogue's list.

#include "db/capability/db_registry.h"

#include "db/values/db_cdbtable.h"

// Each is defined once, by a row or a class in this folder: a forgotten one doesn't link.
#define DB_CAPABILITY(a_scope, a_base, a_name) OsPtr<CDbDatum> DbNew##a_name();
#include "db_registry.inc"
#undef DB_CAPABILITY

enum class DbScope { MACHINE, CAMERA, WINDOW };

static constexpr struct {
    DbScope scope;
    EDBID id;
    const char* name;
    OsPtr<CDbDatum> (*make)();
} s_capabilities[] = {
#define DB_CAPABILITY(a_scope, a_base, a_name)                                                     \
    {DbScope::a_scope, DB_ID_##a_name, #a_name, DbNew##a_name},
#include "db_registry.inc"
#undef DB_CAPABILITY
};

// Searches have objects of their own.
static constexpr EDBBIN s_machineBins[] = {DB_BIN_SEARCH, DB_BIN_MACHINE};
static constexpr EDBBIN s_cameraBins[] = {DB_BIN_SEARCH, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                          DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

// Each has its owner before it stands in the table.
void DbMakeCapabilities(std::vector<OsPtr<CDbDatum>>* a_datums)
{
    for (const auto& capability : s_capabilities) {
        const bool isMachine = capability.scope == DbScope::MACHINE;
        for (const EDBBIN bin : isMachine ? std::span<const EDBBIN>(s_machineBins) : s_cameraBins) {
            a_datums->push_back(OsNeed(capability.make()));
            a_datums->back()->Identify(capability.id, bin, capability.name);
        }
    }
    for (const auto& capability : s_capabilities) {
        for (int window = 1; window < g_dbWindows && capability.scope == DbScope::WINDOW;
             ++window) {
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                if (CDbDatum* const twin = g_dbTable.Get(0, capability.id, bin)) {
                    a_datums->emplace_back();
                    a_datums->back() = OS_NEED(CDbDatum, static_cast<EDBID_WINDOW>(window), *twin);
                }
            }
        }
    }
}
