// PAPERSOURCE: the paper sources of the feeder, each with and without the flatbed.

#include "db/capability/db_rules.h"
#include "db/paper/db_sizes.h"
#include "os/base/os_coslog.h"

enum : int {
    ADF = DB_ID_PAPERSOURCE_ENUM_ADF,
    FLATBED = DB_ID_PAPERSOURCE_ENUM_FLATBED,
    BOTH = DB_ID_PAPERSOURCE_ENUM_ADFFLATBED
};

// The paper sources of the feeder, each without and with the flatbed. The elevators are sorted by
// their capacity.
static constexpr struct {
    int feeder;
    int withFlatbed;
} s_twins[] = {
    {ADF, BOTH},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR100, DB_ID_PAPERSOURCE_ENUM_ELEVATOR100FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR250, DB_ID_PAPERSOURCE_ENUM_ELEVATOR250FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR300, DB_ID_PAPERSOURCE_ENUM_ELEVATOR300FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR500, DB_ID_PAPERSOURCE_ENUM_ELEVATOR500FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR750, DB_ID_PAPERSOURCE_ENUM_ELEVATOR750FLATBED},
};

static int WithoutFlatbed(int a_source)
{
    for (const auto& [feeder, withFlatbed] : s_twins) {
        if (withFlatbed == a_source) {
            return feeder;
        }
    }
    return a_source == FLATBED ? ADF : a_source;
}

class CPAPERSOURCE final : public CDbEnum {
public:
    void FixDefault() override
    {
        const bool isPaired = Db().Config().Exists("modeldirectoryflatbed");
        const bool hasFlatbed = isPaired || Db().Config().Exists("inquiryflatbed") ||
                                Db().Config().EnumGetFirst("flatbedtype");
        int wanted = WantedDefault(isPaired);
        int before = GetDefaultLong();
        if (!hasFlatbed) {
            Db().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_COMMON);
            RemoveFlatbed();
            wanted = WithoutFlatbed(wanted);
            before = WithoutFlatbed(before);
        } else if (Db().Config().EnumExists("papersource", "adf")) {
            Db().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_COMMON);
            AddFlatbed();
        } else {
            RemoveFeeder();
        }
        FixDefaultReset();
        ChooseDefault({wanted, before, GetCurrentItem(0)});
        if (GetDefaultItemCount() < 2) {
            SetAccess(DB_ACCESS_READWRITEDISABLED);
        }
    }

    std::vector<EDBID> Triggers() const override
    {
        return {DB_ID_CROPPINGMODE, DB_ID_TOGGLEPATCH, DB_ID_CAMERAENABLE, DB_ID_PAPERSOURCE};
    }
    void React(const CDbDatum& a_changed) override
    {
        constexpr DbWhen longPaper = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
        constexpr DbWhen toggling = Not(DB_ID_TOGGLEPATCH_ENUM_NONE);
        const int source = &a_changed == this ? GetPreviousLong() : GetCurrentLong();
        if (source == FLATBED && longPaper.IsMetBy(a_changed)) {
            Put(ADF);
        } else if (source == FLATBED && toggling.IsMetBy(a_changed)) {
            TakeFirst({BOTH, ADF});
        } else if (source == BOTH && a_changed.GetId() == DB_ID_CAMERAENABLE &&
                   IsOff(DB_BIN_COLOR_FRONT) && IsOff(DB_BIN_BITONAL_FRONT)) {
            TakeFirst({ADF});
        }
        if (!TestDbState(DB_STATE_PROFILE)) { // don't move the frames of a profile
            DbFollowPaperSource(source, GetCurrentLong());
            if (source == FLATBED && &a_changed != this && GetCurrentLong() != FLATBED) {
                DbAt(DB_ID_INPUTDOCUMENT)->React(*this); // the feeder can scan both sides
            }
        }
    }

    // The feeder and the flatbed are configured one after the other. Each gets a source that it
    // supports.
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        if (Db().Config().Exists("modeldirectoryflatbed")) {
            a_value = Db().NeedScanFromFlatbed(false) ? FLATBED
                      : a_value == FLATBED            ? LargestElevator()
                                                      : WithoutFlatbed(a_value);
        }
        CDbEnum::MakeXml(a_value, a_mask);
    }

private:
    // Returns the default value of the model, or -1 if it has none.
    int WantedDefault(bool a_isPaired) const
    {
        if (GetLookup() == nullptr) {
            OS_LOG_SEVERE("pdblookup2 is NULL (%d)", GetId());
            return -1;
        }
        const char* const word = Db().Config().EnumGetFirst(a_isPaired ? "papersourcedefaultflatbed"
                                                                       : "papersourcedefault");
        const DbLookupEnum* const value =
            word == nullptr ? nullptr : CDbLookup::FindLexiconEnum(GetLookup(), word);
        return value == nullptr ? -1 : value->value;
    }

    void RemoveFlatbed()
    {
        DeleteDefaultItem(FLATBED);
        for (const auto& twin : s_twins) {
            DeleteDefaultItem(twin.withFlatbed);
        }
    }

    void RemoveFeeder()
    {
        DeleteDefaultItem(BOTH);
        for (const auto& twin : s_twins) {
            DeleteDefaultItem(twin.feeder);
        }
    }

    void AddFlatbed()
    {
        AddDefaultItem(FLATBED);
        for (const auto& [feeder, withFlatbed] : s_twins) {
            if (HasDefaultItem(feeder)) {
                AddDefaultItem(withFlatbed);
            }
        }
    }

    void ChooseDefault(std::initializer_list<int> a_candidates)
    {
        for (const int value : a_candidates) {
            if (HasDefaultItem(value)) {
                SetDefaultLong(value);
                Put(value);
                return;
            }
        }
    }

    void TakeFirst(std::initializer_list<int> a_values)
    {
        for (const int value : a_values) {
            if (HasCurrentItem(value)) {
                Put(value);
                return;
            }
        }
    }

    int LargestElevator() const
    {
        for (size_t i = std::size(s_twins); i-- > 1;) {
            if (HasCurrentItem(s_twins[i].feeder)) {
                return s_twins[i].feeder;
            }
        }
        return ADF;
    }

    static bool IsOff(EDBBIN a_bin)
    {
        return DbAt(DB_ID_CAMERAENABLE, a_bin, 0).Number() == DB_ID_CAMERAENABLE_ENUM_FALSE;
    }
};
DB_CLASS(PAPERSOURCE)
