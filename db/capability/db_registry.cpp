// Creates all settings in the order of the catalog.

#include "db/capability/db_registry.h"

#include "db/values/db_cdbtable.h"

// Declares the functions that create the setting objects. The files in this folder define them with
// the macros in db_rules.h.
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

// Each setting has an extra object for DB_BIN_SEARCH, so that CDatabase::FindFromName can find the
// setting by its name.
static constexpr EDBBIN s_machineBins[] = {DB_BIN_SEARCH, DB_BIN_MACHINE};
static constexpr EDBBIN s_cameraBins[] = {DB_BIN_SEARCH, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                          DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

// a_settings owns the objects. Each object gets its place in a_settings before it is entered into
// the table of setting objects, so that the table never contains an object without an owner.
void DbCreateSettings(std::vector<OsPtr<CDbDatum>>* a_settings)
{
    for (const auto& capability : s_capabilities) {
        const bool isMachine = capability.scope == DbScope::MACHINE;
        for (const EDBBIN bin : isMachine ? std::span<const EDBBIN>(s_machineBins) : s_cameraBins) {
            a_settings->push_back(OsThrowIfNull(capability.make()));
            a_settings->back()->RegisterInSettingTable(capability.id, bin, capability.name);
        }
    }
    for (const auto& capability : s_capabilities) {
        for (int window = 1; window < g_dbWindows && capability.scope == DbScope::WINDOW;
             ++window) {
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                if (CDbDatum* const twin = g_dbSettingTable.Get(0, capability.id, bin)) {
                    a_settings->emplace_back();
                    a_settings->back() =
                        OS_NEED(CDbDatum, static_cast<EDBID_WINDOW>(window), *twin);
                }
            }
        }
    }
}
