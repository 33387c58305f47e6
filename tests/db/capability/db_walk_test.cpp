// Tests that change random settings, and check all settings after each step. To run the tests for
// longer, with other steps each time: --gtest_filter='*Walk*' --gtest_shuffle --gtest_repeat=1000

#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/loaded_database.h"
#include "tests/support/random_seed.h"

#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

class RandomWalk : public testing::TestWithParam<const char*>, public LoadedDatabase {
protected:
    RandomWalk() : LoadedDatabase(GetParam()), m_random(GetRandomSeed())
    {
        for (const char* key : {"inquiryflatbed", "modeldirectoryflatbed"}) {
            db.Config().Add(key);
        }
        db.ResetForNewSession();
        db.FixDefaultAll();
        for (int window : {0, 1, 10}) {
            for (int id = 1; id < DB_ID_LAST; ++id) {
                for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
                    if (CDbDatum* const datum = g_dbSettingTable.Get(window, id, bin)) {
                        m_settings.push_back(datum);
                    }
                }
            }
        }
    }

    int PickNumber(int a_min, int a_max)
    {
        return std::uniform_int_distribution(a_min, a_max)(m_random);
    }

    // Returns a random value for a setting. A few of the values aren't allowed at the moment.
    int PickValue(const DbSetting& a_setting)
    {
        const std::span<const int> values =
            a_setting.GetValueList(PickNumber(0, 9) ? DbValueKind::CURRENT : DbValueKind::DEFAULT);
        if (!values.empty()) {
            return values[PickNumber(0, static_cast<int>(values.size()) - 1)];
        }
        const DbLimits limits = a_setting.GetLimits();
        return PickNumber(0, 1)   ? PickNumber(limits.min, limits.max)
               : PickNumber(0, 1) ? limits.min
                                  : limits.max;
    }

    // Returns an error message if the value of the setting isn't in its list or within its limits.
    static std::string FindValueOutsideLimits(CDbDatum& a_datum)
    {
        const int value = a_datum.GetCurrentLongNoCallback();
        const DbSetting setting(&a_datum);
        const DbLimits limits = setting.GetLimits();
        const std::span<const int> values = setting.GetValueList();
        const bool isRight = !setting || a_datum.GetDataType() == DB_DATATYPE_STRING ||
                             (values.empty() ? value >= limits.min && value <= limits.max
                                             : setting.ListContains(value));
        return isRight
                   ? ""
                   : std::string(a_datum.GetName()) + " of " + std::to_string(a_datum.GetBin()) +
                         " in " + std::to_string(a_datum.GetWindow()) + " is " +
                         std::to_string(value) + ", not up to " + std::to_string(limits.max);
    }

    // Updates the setting again, and returns an error message if this changes it. In that case, the
    // setting hasn't reacted to an earlier change that it depends on.
    static std::string FindMissedUpdate(CDbDatum& a_datum)
    {
        const auto state = [&] {
            return std::to_string(a_datum.GetAccess()) + " " +
                   std::to_string(a_datum.GetCurrentLongNoCallback()) + " from " +
                   std::to_string(DbSetting(&a_datum).GetLimits().min);
        };
        // These settings don't react to every change that they depend on. BLANKPAGECONTENT reacts
        // only to BLANKPAGEMODE. PAGECOUNT and XFERCOUNT can be too large for a flatbed until the
        // paper source changes. ORIENTATION doesn't react if only the left side of a frame changes.
        // PAGESIZELIMIT reacts only to frames, but also depends on the cameras of the selected
        // window.
        const auto exceptions = {DB_ID_BLANKPAGECONTENT, DB_ID_ORIENTATION, DB_ID_PAGECOUNT,
                                 DB_ID_PAGESIZELIMIT, DB_ID_XFERCOUNT};
        if (a_datum.GetWindow() != 0 || !a_datum.IsSupported() ||
            std::ranges::count(exceptions, a_datum.GetId()) != 0) {
            return "";
        }
        const std::string before = state();
        a_datum.FixAccess();
        return state() == before ? ""
                                 : a_datum.GetName() + (" was " + before) + ", and is " + state();
    }

    static EOSSTS LoadSetupTask()
    {
        OsXmlDocument document;
        const std::string text = DbGetDatabase().GetDbMakeXml()->GetTaskBuffer();
        EXPECT_EQ(document.Load(text.data(), text.size()), OS_STS_SUCCESS) << text;
        return OS_STS_SUCCESS;
    }

    std::minstd_rand m_random;
    std::vector<CDbDatum*> m_settings;
};

TEST_P(RandomWalk, KeepsEverySettingWithinItsLimits)
{
    std::string way;
    for (int step = 0; step < 2000 && !HasFailure(); ++step) {
        const OsGuard guard(g_dbLock);
        const DbSetting setting =
            m_settings[PickNumber(0, static_cast<int>(m_settings.size()) - 1)];
        if (!setting || setting->GetDataType() == DB_DATATYPE_STRING ||
            setting->GetId() == DB_ID_LANGUAGE) {
            continue;
        }
        const int before = setting->GetCurrentLongNoCallback();
        const bool isShut = !setting->GetBaseWindowObject().IsModifiable();
        const int value = PickValue(setting);
        const EDBSTS status = setting.Set(value);
        way = std::string(setting->GetName()) + " " + std::to_string(setting->GetBin()) + " " +
              std::to_string(before) + " -> " + std::to_string(value) + "; " + way.substr(0, 600);
        if (isShut) {
            EXPECT_EQ(setting->GetCurrentLongNoCallback(), before) << way;
        }
        if (status != DB_STS_SUCCESS) {
            continue;
        }
        for (CDbDatum* const datum : m_settings) {
            EXPECT_EQ(FindValueOutsideLimits(*datum) + FindMissedUpdate(*datum), "")
                << "step " << step << ": " << way;
        }
        if (step % 50 == 0) {
            std::ignore = db.MakeXmlAll(LoadSetupTask, LoadSetupTask); // fails if no camera is on
        }
    }
}

// When the sides may no longer differ, each setting gets the same state on both sides. This
// includes settings that were different before, and settings that are disabled now.
TEST_P(RandomWalk, BothSidesAreEqualOnceTheyMustNotDiffer)
{
    const auto state = [](EDBID a_id, int a_bin) {
        const OsGuard guard(g_dbLock);
        const DbSetting setting = DbGetSetting(a_id, a_bin, 0);
        const std::span<const int> list = setting.GetValueList();
        const DbLimits limits = setting.GetLimits();
        std::string text = std::to_string(setting.GetAccess()) + ": " +
                           std::to_string(setting.GetNumber()) + " of " +
                           std::to_string(limits.min) + "-" + std::to_string(limits.max);
        for (const int value : list) {
            text += " " + std::to_string(value);
        }
        return text;
    };
    for (int round = 0; round < 20 && !HasFailure(); ++round) {
        std::ignore = DbGetSetting(DB_ID_SIDESDIFFERENT).Set(DB_ID_SIDESDIFFERENT_ENUM_TRUE);
        for (int step = 0; step < 60; ++step) {
            const OsGuard guard(g_dbLock);
            const DbSetting setting =
                m_settings[PickNumber(0, static_cast<int>(m_settings.size()) - 1)];
            if (setting && setting->GetDataType() != DB_DATATYPE_STRING &&
                setting->GetBin() != DB_BIN_MACHINE) {
                std::ignore = setting.Set(PickValue(setting));
            }
        }
        std::ignore = DbGetSetting(DB_ID_SIDESDIFFERENT).Set(DB_ID_SIDESDIFFERENT_ENUM_FALSE);
        db.CopySidesDifferent();
        for (int id = 1; id < DB_ID_LAST; ++id) {
            for (const EDBBIN front : {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT}) {
                // PIXELFLAVOR and CAMERAENABLE can differ between the cameras. BLANKPAGECONTENT
                // reacts only to BLANKPAGEMODE.
                const auto exceptions = {DB_ID_PIXELFLAVOR, DB_ID_CAMERAENABLE,
                                         DB_ID_BLANKPAGECONTENT};
                if (std::ranges::count(exceptions, id) == 0) {
                    EXPECT_EQ(state(EDBID(id), front),
                              state(EDBID(id), DbGetCameraOnOtherSide(front)))
                        << "round " << round << ": " << DbGetSetting(id, front, 0)->GetName();
                }
            }
        }
    }
}
INSTANTIATE_TEST_SUITE_P(Models, RandomWalk, testing::Values("tav100", "tav900"));
