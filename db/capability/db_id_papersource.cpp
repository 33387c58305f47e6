// PAPERSOURCE: the paper sources of the feeder, each with and without the flatbed.

#include "db/capability/db_rules.h"
#include "db/paper/db_sizes.h"
#include "os/base/os_coslog.h"

enum : int {
    ADF = DB_ID_PAPERSOURCE_ENUM_ADF,
    FLATBED = DB_ID_PAPERSOURCE_ENUM_FLATBED,
    BOTH = DB_ID_PAPERSOURCE_ENUM_ADFFLATBED
};

static int GetSourceWithoutFlatbed(int a_paperSource)
{
    return a_paperSource == FLATBED ? int{ADF} : DbGetFeederOfPaperSource(a_paperSource);
}

class CPAPERSOURCE final : public CDbEnum {
public:
    void FixDefault() override
    {
        const bool isPaired = DbGetDatabase().Config().Exists("modeldirectoryflatbed");
        const bool hasFlatbed = isPaired || DbGetDatabase().Config().Exists("inquiryflatbed") ||
                                DbGetDatabase().Config().EnumGetFirst("flatbedtype");
        int wanted = FindModelDefault(isPaired);
        int before = GetDefaultLong();
        if (!hasFlatbed) {
            DbGetDatabase().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_COMMON);
            RemoveFlatbedSources();
            wanted = GetSourceWithoutFlatbed(wanted);
            before = GetSourceWithoutFlatbed(before);
        } else if (DbGetDatabase().Config().EnumExists("papersource", "adf")) {
            DbGetDatabase().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_COMMON);
            AddFlatbedSources();
        } else {
            RemoveFeederSources();
        }
        FixDefaultReset();
        SetDefaultToFirstSupported({wanted, before, GetCurrentItem(0)});
        if (GetDefaultItemCount() < 2) {
            SetAccess(DB_ACCESS_READWRITEDISABLED);
        }
    }

    std::vector<EDBID> GetTriggerSettings() const override
    {
        return {DB_ID_CROPPINGMODE, DB_ID_TOGGLEPATCH, DB_ID_CAMERAENABLE, DB_ID_PAPERSOURCE};
    }
    void ReactToChange(const CDbDatum& a_changed) override
    {
        constexpr DbCondition longPaper = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
        constexpr DbCondition toggling = Not(DB_ID_TOGGLEPATCH_ENUM_NONE);
        const int source = &a_changed == this ? GetPreviousLong() : GetCurrentLong();
        if (source == FLATBED && longPaper.MatchesIdAndValueOf(a_changed)) {
            StoreValue(ADF);
        } else if (source == FLATBED && toggling.MatchesIdAndValueOf(a_changed)) {
            SelectFirstAvailable({BOTH, ADF});
        } else if (source == BOTH && a_changed.GetId() == DB_ID_CAMERAENABLE &&
                   IsCameraOff(DB_BIN_COLOR_FRONT) && IsCameraOff(DB_BIN_BITONAL_FRONT)) {
            SelectFirstAvailable({ADF});
        }
        if (!TestDbState(DB_STATE_PROFILE)) { // don't move the frames of a profile
            DbAdaptFramesToPaperSource(source, GetCurrentLong());
            if (source == FLATBED && &a_changed != this && GetCurrentLong() != FLATBED) {
                DbGetSetting(DB_ID_INPUTDOCUMENT)
                    ->ReactToChange(*this); // the feeder can scan both sides
            }
        }
    }

    // The feeder and the flatbed are configured one after the other. Each gets a source that it
    // supports.
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        if (DbGetDatabase().Config().Exists("modeldirectoryflatbed")) {
            a_value = DbGetDatabase().NeedScanFromFlatbed(false) ? FLATBED
                      : a_value == FLATBED                       ? GetLargestElevator()
                                                                 : GetSourceWithoutFlatbed(a_value);
        }
        CDbEnum::MakeXml(a_value, a_devices);
    }

private:
    // Returns the default value of the model, or -1 if it has none.
    int FindModelDefault(bool a_hasSeparateFlatbed) const
    {
        if (GetLookupRecord() == nullptr) {
            OS_LOG_SEVERE("pdblookup2 is NULL (%d)", GetId());
            return -1;
        }
        const char* const word = DbGetDatabase().Config().EnumGetFirst(
            a_hasSeparateFlatbed ? "papersourcedefaultflatbed" : "papersourcedefault");
        const DbValueNames* const value =
            word == nullptr ? nullptr : CDbLookup::FindLexiconEnum(GetLookupRecord(), word);
        return value == nullptr ? -1 : value->value;
    }

    void RemoveFlatbedSources()
    {
        DeleteDefaultItem(FLATBED);
        for (const auto& twin : g_dbSourcePairs) {
            DeleteDefaultItem(twin.withFlatbed);
        }
    }

    void RemoveFeederSources()
    {
        DeleteDefaultItem(BOTH);
        for (const auto& twin : g_dbSourcePairs) {
            DeleteDefaultItem(twin.feeder);
        }
    }

    void AddFlatbedSources()
    {
        AddDefaultItem(FLATBED);
        for (const auto& [feeder, withFlatbed] : g_dbSourcePairs) {
            if (HasDefaultItem(feeder)) {
                AddDefaultItem(withFlatbed);
            }
        }
    }

    void SetDefaultToFirstSupported(std::initializer_list<int> a_candidates)
    {
        for (const int value : a_candidates) {
            if (HasDefaultItem(value)) {
                SetDefaultLong(value);
                StoreValue(value);
                return;
            }
        }
    }

    void SelectFirstAvailable(std::initializer_list<int> a_values)
    {
        for (const int value : a_values) {
            if (HasCurrentItem(value)) {
                StoreValue(value);
                return;
            }
        }
    }

    int GetLargestElevator() const
    {
        for (size_t i = std::size(g_dbSourcePairs); i-- > 1;) {
            if (HasCurrentItem(g_dbSourcePairs[i].feeder)) {
                return g_dbSourcePairs[i].feeder;
            }
        }
        return ADF;
    }

    static bool IsCameraOff(EDBBIN a_bin)
    {
        return DbGetSetting(DB_ID_CAMERAENABLE, a_bin, 0).GetNumber() ==
               DB_ID_CAMERAENABLE_ENUM_FALSE;
    }
};
DB_CLASS(PAPERSOURCE)
