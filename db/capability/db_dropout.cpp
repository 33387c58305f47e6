// Settings for dropout colors, which the scanner removes from images. The scanner offers a list of
// fixed colors, and a list of colors that it has learned. For each camera, users select one entry
// of these lists. An entry can stand for several colors.

#include <algorithm>

#include "db/capability/db_rules.h"
#include "db/model/db_cdblookup.h"

enum : int { NONE = DB_ID_ECDO_ENUM_NONE };
static_assert(NONE == int{DB_ID_ECDOCUSTOM_ENUM_NONE});

// ---- The scanner's lists

static bool HasColors()
{
    constexpr const char* key = "gotecdovalues";
    return Db().Config().Exists(key) && Db().Config().GetNumber(key) == 1;
}

static const DbEcdo* FindColor(const std::vector<DbEcdo>& a_colors, int a_value)
{
    const auto place = std::ranges::find(a_colors, a_value, &DbEcdo::value);
    return place == a_colors.end() || a_value == 0 ? nullptr : &*place;
}

static bool IsDropped(const CDbDatum& a_camera, bool (*a_isWanted)(const DbEcdo& a_color))
{
    const int value = DbAt(DB_ID_ECDO, a_camera.GetBin(), 0).Number();
    const DbEcdo* const color = FindColor(Db().DeviceGetEcdoHeader(), value);
    return color != nullptr && a_isWanted(*color);
}

static bool IsMultiple(const DbEcdo& a_color) { return a_color.algorithm == "mmcdo"; }

// A setting that selects a dropout color. Its list contains the colors that the scanner offers now.
// The first entry stands for no color.
class CDbColors : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    void FixDefault() override
    {
        if (!HasColors()) {
            SetAccess(DB_ACCESS_UNDEFINED);
            return;
        }
        DeleteAllDefaultItems();
        int next = NONE;
        for (DbEcdo& color : Colors()) {
            DbLookupEnum* const word = CDbLookup::FindDbEnum(GetLookup(), next);
            color.value = word == nullptr ? 0 : next++;
            if (word != nullptr) {
                Name(*word, color);
                AddDefaultItem(color.value);
            }
        }
        SetDefaultLong(NONE);
        FixDefaultReset();
        CDbRuled::FixDefault();
    }

    // Chosen returns the name of the selected color, and Choose selects a color by its name. They
    // restore a selection after the colors were loaded again, because the numbers of the colors can
    // change.
    std::string Chosen() const
    {
        const DbEcdo* const color = FindColor(Colors(), GetCurrentLongNoCallback());
        return color == nullptr ? "" : color->name;
    }
    void Choose(const std::string& a_name)
    {
        const auto color = std::ranges::find(Colors(), a_name, &DbEcdo::name);
        Put(color == Colors().end() || !HasCurrentItem(color->value) ? int{NONE} : color->value);
    }

protected:
    virtual std::vector<DbEcdo>& Colors() const = 0;
    virtual void Name(DbLookupEnum& a_word, const DbEcdo& a_color) const
    {
        a_word.label = Db().GetDbLookup()->Keep(a_color.label);
    }
};

// The learned colors, sorted by their labels.
class CECDOCUSTOM final : public CDbColors {
public:
    using CDbColors::CDbColors;
    void FixDefault() override
    {
        std::ranges::stable_sort(Colors().begin() + !Colors().empty(), Colors().end(), {},
                                 &DbEcdo::label);
        CDbColors::FixDefault();
    }

protected:
    std::vector<DbEcdo>& Colors() const override { return Db().DeviceGetEcdoCustomHeader(); }
};

class CECDO final : public CDbColors {
public:
    using CDbColors::CDbColors;

    void React(const CDbDatum& a_changed) override
    {
        const bool isFirst = this == g_dbTable.NextSupported(GetId(), DB_BIN_MACHINE);
        if (a_changed.GetId() != DB_ID_LANGUAGE) {
            CDbColors::React(a_changed);
        } else if (isFirst && HasColors() && !TestDbState(DB_STATE_PROFILE)) {
            Reload();
        }
    }

    // Only bitonal images can drop several colors at once. For other images, an entry that stands
    // for several colors means the same as no color, so the two don't count as different.
    bool Compare(int a_value, int a_other) const override
    {
        const auto isNone = [this](int a_which) {
            return a_which == NONE || Db().IsEcdoMultipleColor(a_which);
        };
        const bool isWithoutColor = a_value == NONE || a_other == NONE;
        return a_value != a_other && !(isWithoutColor && isNone(a_value) && isNone(a_other));
    }
    void Copy(int a_value) override
    {
        const bool isTooMuch = DbIsColorBin(GetBin()) && Db().IsEcdoMultipleColor(a_value);
        CopyCurrentLong(isTooMuch ? int{NONE} : a_value);
    }

    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        if (TestDbState(DB_STATE_ECDOLEARNING)) {
            MakeXmlText(Db().GetEcdoCustomSettings()->name.c_str(), a_mask);
            return;
        }
        const DbOverride& instead = *Db().GetOverride();
        const int custom = instead.ecdoCustom != 0 ? instead.ecdoCustom
                           : instead.ecdo != 0 || a_value != NONE
                               ? 0
                               : DbAt(DB_ID_ECDOCUSTOM, GetBin(), 0).Number();
        const bool isCustom = custom > NONE;
        const DbEcdo* const color =
            isCustom ? FindColor(Db().DeviceGetEcdoCustomHeader(), custom)
                     : FindColor(Colors(), instead.ecdo != 0 ? instead.ecdo : a_value);
        if (color != nullptr) {
            const bool isFlatbed = !isCustom && Db().NeedScanFromFlatbed(false);
            MakeXmlText((isFlatbed ? color->flatbedName : color->name).c_str(), a_mask);
        }
    }

protected:
    std::vector<DbEcdo>& Colors() const override { return Db().DeviceGetEcdoHeader(); }

    // Tasks use the scanner's name for a color.
    void Name(DbLookupEnum& a_word, const DbEcdo& a_color) const override
    {
        CDbColors::Name(a_word, a_color);
        a_word.lexicon = Db().GetDbLookup()->Keep(a_color.name);
    }

private:
    // Loads both lists again, with labels in another language or with a new color. All cameras keep
    // their selections.
    static void Reload()
    {
        std::vector<std::pair<CDbColors*, std::string>> choices;
        for (const EDBID id : {DB_ID_ECDO, DB_ID_ECDOCUSTOM}) {
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                if (const DbSetting list = DbAt(id, bin, 0)) {
                    auto* const colors = static_cast<CDbColors*>(list.Datum());
                    choices.emplace_back(colors, colors->Chosen());
                }
            }
        }
        // Loads both lists, for all cameras.
        DbDatumFindQuick(0, DB_ID_ECDO, DB_BIN_BITONAL_FRONT).Load();
        for (const auto& [colors, name] : choices) {
            colors->FixDefault();
            colors->Choose(name);
        }
    }
};

// Only bitonal and gray images can drop colors. If users select a color in one list, the other list
// is set to no color.
static constexpr DbStep s_colored =
    Unless(Is(DB_ID_IMAGEFORMAT_ENUM_BW, DB_ID_IMAGEFORMAT_ENUM_GRAY_8));
DB_CLASS(ECDO, {.steps = {s_colored},
                .triggers = {DB_ID_LANGUAGE},
                .follows = {{Not(DB_ID_ECDOCUSTOM_ENUM_NONE), NONE}},
                .isResting = true})
DB_CLASS(ECDOCUSTOM, {.steps = {s_colored}, .follows = {{Not(DB_ID_ECDO_ENUM_NONE), NONE}}})

// ---- Options that only apply to some dropout colors

static bool IsOfSeveral(const CDbDatum& a_camera) { return IsDropped(a_camera, IsMultiple); }
static bool HasSeveral(const CDbDatum&)
{
    return std::ranges::any_of(Db().DeviceGetEcdoHeader(), IsMultiple);
}
static constexpr DbStep s_hidden = Unless(s_colored.when, DB_ACCESS_READWRITEHIDDEN);
static constexpr DbStep s_nothing = {Is(DB_ID_ECDO_ENUM_NONE), DB_ACCESS_READWRITEHIDDEN};

template <class Base>
class CDbColorOption final : public CDbRuled<Base> {
public:
    using CDbRuled<Base>::CDbRuled;
    void FixDefault() override
    {
        if (HasColors()) {
            CDbRuled<Base>::FixDefault();
        } else {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        }
    }
};
using CECDOAGGRESSIVENESS = CDbColorOption<CDbRange>;
using CECDOINCLUDENONDROPPED = CDbColorOption<CDbEnum>;
using CECDOTREATASCOLOR = CDbColorOption<CDbEnum>;
DB_CLASS(ECDOAGGRESSIVENESS, {.steps = {s_hidden,
                                        s_nothing,
                                        {If(IsOfSeveral), DB_ACCESS_READWRITE},
                                        {If(HasSeveral), DB_ACCESS_DISABLED},
                                        {{}, DB_ACCESS_READWRITEHIDDEN}},
                              .closed = g_dbNothing})
DB_CLASS(ECDOINCLUDENONDROPPED, {.needs = {"ecdoincludenondropped_adf"},
                                 .steps = {s_hidden, s_nothing},
                                 .preview = DB_ID_ECDOINCLUDENONDROPPED_ENUM_FALSE,
                                 .closed = g_dbNothing})

// Returns true if the current camera drops a color for form data. ECDOTREATASCOLOR can then be
// changed for all cameras.
static bool IsFormData(const CDbDatum&)
{
    return IsDropped(*DbAt(DB_ID_ECDO),
                     [](const DbEcdo& a_color) { return a_color.algorithm == "normalformdata"; });
}
DB_CLASS(ECDOTREATASCOLOR, {.needs = {"ecdocustom"},
                            .steps = {{If(IsFormData), DB_ACCESS_READWRITE}, {DbWhen{}}},
                            .triggers = {DB_ID_ECDO, DB_ID_WINDOWBIN},
                            .closed = g_dbNothing})
