// Tests that the numbers in the generated header db_def.h match those that lower layers use.

#include "db_def.h"

#include "os/base/text/os_coslocale.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

constexpr int DB_ID_LANGUAGE_ENUM_NONE = 0;
constexpr int DB_ID_LANGUAGE_ENUM_LAST = DB_ID_LANGUAGE_ENUM_VI_VNM + 1;
#define OS_LANGUAGEROW(a_name, ...)                                                                \
    static_assert(int(DB_ID_LANGUAGE_ENUM_##a_name) == int(OS_LANGUAGE_##a_name));
#include "os/base/text/os_coslanguages.inc"
#undef OS_LANGUAGEROW

TEST(DbDef, TheRegistryContainsEachSettingOnce)
{
    std::multiset<int> ids;
#define DB_CAPABILITY(a_scope, a_base, a_name) ids.insert(DB_ID_##a_name);
#include "db_registry.inc"
#undef DB_CAPABILITY
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        const bool isHole = id == 157 || id == 158;
        EXPECT_EQ(ids.count(id), isHole ? 0 : 1) << id;
    }
}
