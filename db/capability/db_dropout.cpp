// Settings for dropout colors, which the scanner removes from images. For each camera, users select
// a fixed color or one that the scanner has learned. Some list entries stand for several colors.

#include <algorithm>

#include "db/capability/db_changinglist.h"
#include "db/model/db_cdblookup.h"

enum : int { NONE = DB_ID_ECDO_ENUM_NONE };
static_assert(NONE == int{DB_ID_ECDOCUSTOM_ENUM_NONE});

// ---- The scanner's lists

static bool HasDropoutColors()
{
    constexpr const char* key = "gotecdovalues";
    return DbGetDatabase().Config().Exists(key) && DbGetDatabase().Config().GetNumber(key) == 1;
}

static const DbEcdo* FindDropoutColor(const std::vector<DbEcdo>& a_colors, int a_value)
{
    const auto place = std::ranges::find(a_colors, a_value, &DbEcdo::value);
    return place == a_colors.end() || a_value == 0 ? nullptr : &*place;
}

static bool MatchesSelectedColor(const CDbDatum& a_camera,
                                 bool (*a_condition)(const DbEcdo& a_color))
{
    const int value = DbGetSetting(DB_ID_ECDO, a_camera.GetBin(), 0).GetNumber();
    const DbEcdo* const color = FindDropoutColor(DbGetDatabase().DeviceGetEcdoHeader(), value);
    return color != nullptr && a_condition(*color);
}

static bool IsForSeveralColors(const DbEcdo& a_color) { return a_color.algorithm == "mmcdo"; }

// A setting that selects a dropout color. Its list contains the colors that the scanner offers now.
// The first entry stands for no color.
class CDbDropoutColorList : public CDbChangingList {
public:
    using CDbChangingList::CDbChangingList;

    void FixDefault() override
    {
        if (!HasDropoutColors()) {
            SetAccess(DB_ACCESS_UNDEFINED);
            return;
        }
        DeleteAllDefaultItems();
        int next = NONE;
        for (DbEcdo& color : GetAvailableColors()) {
            DbValueNames* const word = CDbLookup::FindDbEnum(GetLookupRecord(), next);
            color.value = word == nullptr ? 0 : next++;
            if (word != nullptr) {
                SetValueNames(*word, color);
                AddDefaultItem(color.value);
            }
        }
        SetDefaultLong(NONE);
        FixDefaultReset();
        CDbRuleBased::FixDefault();
    }

    std::string GetSelectedName() const override
    {
        const DbEcdo* const color =
            FindDropoutColor(GetAvailableColors(), GetCurrentLongNoCallback());
        return color == nullptr ? "" : color->name;
    }
    void SelectByName(const std::string& a_name) override
    {
        const auto color = std::ranges::find(GetAvailableColors(), a_name, &DbEcdo::name);
        StoreValue(color == GetAvailableColors().end() || !HasCurrentItem(color->value)
                       ? int{NONE}
                       : color->value);
    }

protected:
    virtual std::vector<DbEcdo>& GetAvailableColors() const = 0;
    virtual void SetValueNames(DbValueNames& a_names, const DbEcdo& a_color) const
    {
        a_names.label = DbGetDatabase().GetSettingLookup()->StoreString(a_color.label);
    }
};

// The learned colors, sorted by their labels.
class CECDOCUSTOM final : public CDbDropoutColorList {
public:
    using CDbDropoutColorList::CDbDropoutColorList;
    void FixDefault() override
    {
        std::ranges::stable_sort(GetAvailableColors().begin() + !GetAvailableColors().empty(),
                                 GetAvailableColors().end(), {}, &DbEcdo::label);
        CDbDropoutColorList::FixDefault();
    }

protected:
    std::vector<DbEcdo>& GetAvailableColors() const override
    {
        return DbGetDatabase().DeviceGetEcdoCustomHeader();
    }
};

class CECDO final : public CDbDropoutColorList {
public:
    using CDbDropoutColorList::CDbDropoutColorList;

    void ReactToChange(const CDbDatum& a_changed) override
    {
        const bool isFirst =
            this == g_dbSettingTable.FindFirstSupportedFrom(GetId(), DB_BIN_MACHINE);
        if (a_changed.GetId() != DB_ID_LANGUAGE) {
            CDbDropoutColorList::ReactToChange(a_changed);
        } else if (isFirst && HasDropoutColors() && !TestDbState(DB_STATE_PROFILE)) {
            ReloadColors();
        }
    }

    // Only bitonal images can drop several colors at once. For other images, an entry that stands
    // for several colors means the same as no color, so the two don't count as different.
    bool Compare(int a_value, int a_other) const override
    {
        const auto isNone = [this](int a_which) {
            return a_which == NONE || DbGetDatabase().IsEcdoMultipleColor(a_which);
        };
        const bool isWithoutColor = a_value == NONE || a_other == NONE;
        return a_value != a_other && !(isWithoutColor && isNone(a_value) && isNone(a_other));
    }
    void Copy(int a_value) override
    {
        const bool isTooMuch =
            DbIsColorBin(GetBin()) && DbGetDatabase().IsEcdoMultipleColor(a_value);
        CopyCurrentLong(isTooMuch ? int{NONE} : a_value);
    }

    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        if (TestDbState(DB_STATE_ECDOLEARNING)) {
            AddElementToSetupTask(DbGetDatabase().GetEcdoCustomSettings()->name.c_str(), a_devices);
            return;
        }
        const DbOverride& instead = *DbGetDatabase().GetOverride();
        const int custom = instead.ecdoCustom != 0 ? instead.ecdoCustom
                           : instead.ecdo != 0 || a_value != NONE
                               ? 0
                               : DbGetSetting(DB_ID_ECDOCUSTOM, GetBin(), 0).GetNumber();
        const bool isCustom = custom != 0;
        const DbEcdo* const color =
            isCustom ? FindDropoutColor(DbGetDatabase().DeviceGetEcdoCustomHeader(), custom)
                     : FindDropoutColor(GetAvailableColors(),
                                        instead.ecdo != 0 ? instead.ecdo : a_value);
        if (color != nullptr) {
            const bool isFlatbed = !isCustom && DbGetDatabase().NeedScanFromFlatbed(false);
            AddElementToSetupTask((isFlatbed ? color->flatbedName : color->name).c_str(),
                                  a_devices);
        }
    }

protected:
    std::vector<DbEcdo>& GetAvailableColors() const override
    {
        return DbGetDatabase().DeviceGetEcdoHeader();
    }

    // In tasks, colors have the names that the feeder uses for them.
    void SetValueNames(DbValueNames& a_names, const DbEcdo& a_color) const override
    {
        CDbDropoutColorList::SetValueNames(a_names, a_color);
        a_names.lexicon = DbGetDatabase().GetSettingLookup()->StoreString(a_color.name);
    }

private:
    // Loads the colors of ECDO and ECDOCUSTOM again, after the language has changed or the scanner
    // has learned a color. All cameras keep their selections.
    static void ReloadColors()
    {
        std::vector<std::pair<CDbDropoutColorList*, std::string>> choices;
        for (const EDBID id : {DB_ID_ECDO, DB_ID_ECDOCUSTOM}) {
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                if (const DbSetting list = DbGetSetting(id, bin, 0)) {
                    auto* const colors = static_cast<CDbDropoutColorList*>(list.GetSettingObject());
                    choices.emplace_back(colors, colors->GetSelectedName());
                }
            }
        }
        // This call loads the colors of ECDO and of ECDOCUSTOM, for all cameras.
        DbDatumFindQuick(0, DB_ID_ECDO, DB_BIN_BITONAL_FRONT).Load();
        for (const auto& [colors, name] : choices) {
            colors->FixDefault();
            colors->SelectByName(name);
        }
    }
};

// Only bitonal and gray images can drop colors. ECDO selects a fixed color, and ECDOCUSTOM a
// learned one. If users select a color in one of these settings, the other setting changes to NONE.
static constexpr DbAccessRule s_colored =
    Unless(Is(DB_ID_IMAGEFORMAT_ENUM_BW, DB_ID_IMAGEFORMAT_ENUM_GRAY_8));
DB_CLASS(ECDO, {.accessRules = {s_colored},
                .triggers = {DB_ID_LANGUAGE},
                .valueRules = {{Not(DB_ID_ECDOCUSTOM_ENUM_NONE), NONE}},
                .isInactiveInProfiles = true})
DB_CLASS(ECDOCUSTOM,
         {.accessRules = {s_colored}, .valueRules = {{Not(DB_ID_ECDO_ENUM_NONE), NONE}}})

// ---- Options that only apply to some dropout colors

static bool IsDroppingSeveralColors(const CDbDatum& a_camera)
{
    return MatchesSelectedColor(a_camera, IsForSeveralColors);
}
static bool CanDropSeveralColors(const CDbDatum&)
{
    return std::ranges::any_of(DbGetDatabase().DeviceGetEcdoHeader(), IsForSeveralColors);
}
static constexpr DbAccessRule s_hidden = Unless(s_colored.when, DB_ACCESS_READWRITEHIDDEN);
static constexpr DbAccessRule s_nothing = {Is(DB_ID_ECDO_ENUM_NONE), DB_ACCESS_READWRITEHIDDEN};

template <class Base>
class CDbDropoutColorOption final : public CDbRuleBased<Base> {
public:
    using CDbRuleBased<Base>::CDbRuleBased;
    void FixDefault() override
    {
        if (HasDropoutColors()) {
            CDbRuleBased<Base>::FixDefault();
        } else {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        }
    }
};
using CECDOAGGRESSIVENESS = CDbDropoutColorOption<CDbRange>;
using CECDOINCLUDENONDROPPED = CDbDropoutColorOption<CDbEnum>;
using CECDOTREATASCOLOR = CDbDropoutColorOption<CDbEnum>;
DB_CLASS(ECDOAGGRESSIVENESS, {.accessRules = {s_hidden,
                                              s_nothing,
                                              {If(IsDroppingSeveralColors), DB_ACCESS_READWRITE},
                                              {If(CanDropSeveralColors), DB_ACCESS_DISABLED},
                                              {{}, DB_ACCESS_READWRITEHIDDEN}},
                              .unchangeableValue = g_dbNotSent})
DB_CLASS(ECDOINCLUDENONDROPPED, {.requiredKeys = {"ecdoincludenondropped_adf"},
                                 .accessRules = {s_hidden, s_nothing},
                                 .previewValue = DB_ID_ECDOINCLUDENONDROPPED_ENUM_FALSE,
                                 .unchangeableValue = g_dbNotSent})

// Returns true if the current camera removes a printed form, but not what was written into it. This
// decides for all cameras whether ECDOTREATASCOLOR can be changed.
static bool IsDroppingFormDataColor(const CDbDatum&)
{
    return MatchesSelectedColor(*DbGetSetting(DB_ID_ECDO), [](const DbEcdo& a_color) {
        return a_color.algorithm == "normalformdata";
    });
}
DB_CLASS(ECDOTREATASCOLOR,
         {.requiredKeys = {"ecdocustom"},
          .accessRules = {{If(IsDroppingFormDataColor), DB_ACCESS_READWRITE}, {DbCondition{}}},
          .triggers = {DB_ID_ECDO, DB_ID_WINDOWBIN},
          .unchangeableValue = g_dbNotSent})
