// Settings for paper sizes, the dimensions of the sheets that the scanner accepts, and units.

#include <strings.h>

#include "db/capability/db_rules.h"
#include "db/model/db_cfgtags.h"
#include "db/paper/db_sizes.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"

// ---- The paper size of all images

// The paper size of all images. It is "none" if the images have different sizes.
class CSUPPORTEDSIZES final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override { DbAdaptPaperSizesToModel(*this); }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        switch (a_changed.GetId()) {
        case DB_ID_CROPPINGMODE:
        case DB_ID_WINDOWBIN:
            break;
        case DB_ID_PHYSICALHEIGHTADJUST:
            DbGetDatabase().FixImagePresetFromPhysicalHeightAdjust(this);
            break;
        case DB_ID_WINDOWSIZE: {
            const int size = a_changed.GetCurrentLongNoCallback();
            StoreValue(IsSizeOfAllWindows(size) && HasCurrentItem(size)
                           ? size
                           : int{DB_ID_SUPPORTEDSIZES_ENUM_NONE});
            break;
        }
        default: {
            const int size = DbGetDatabase().ConvertSupportedSizesFromCurrentFrame();
            if (HasCurrentItem(size)) {
                StoreValue(size);
            }
            break;
        }
        }
        CDbRuleBased::ReactToChange(a_changed);
    }

private:
    static bool IsSizeOfAllWindows(int a_paperSize)
    {
        for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
            if (!DbIsWindowUsed(window)) {
                continue;
            }
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                const DbSetting size = DbGetSetting(DB_ID_WINDOWSIZE, bin, window);
                if (size && size.GetNumber() != a_paperSize) {
                    return false;
                }
            }
        }
        return true;
    }
};
DB_CLASS(SUPPORTEDSIZES,
         {.accessRules = {Unless(If([](const CDbDatum&) {
                                     return g_dbIsFramed.MatchesIdAndValueOf(
                                         *DbGetSetting(DB_ID_CROPPINGMODE));
                                 }),
                                 DB_ACCESS_READWRITEDISABLED)},
          .triggers = {DB_ID_CROPPINGMODE, DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_FRAMEXOFFSET,
                       DB_ID_FRAMEYOFFSET, DB_ID_IMAGESKEWANGLE, DB_ID_PHYSICALHEIGHTADJUST,
                       DB_ID_WINDOWBIN, DB_ID_WINDOWSIZE}})

// ---- Snapping: an image gets the most similar of the paper sizes that the user has selected

class CSNAPTOSIZE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        if (!DbAdaptAccessAndCheckSupport(*this, {.requiredKeys = {"snaptosize"}})) {
            return;
        }
        SetSelectionList(true);
        DbGetDatabase().EnumSizeConstrainDefaultList(this);
        FixDefaultReset();
        CDbRuleBased::FixDefault();
        SelectUsualSizes();
        NewProfileContainer() = CurrentList();
    }

    void Reset() override
    {
        CDbRuleBased::Reset();
        SelectUsualSizes();
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (&a_changed == this && !TestDbState(DB_STATE_PROFILE)) {
            if (GetCurrentItemCount() == 0) {
                SelectUsualSizes();
            }
            UpdateProfileMark();
        }
        CDbRuleBased::ReactToChange(a_changed);
    }

    // The device gets a separate element with the selected paper sizes. The element is empty if
    // SNAPTOSIZEENABLED is off.
    void MakeXml(int, EDBDEVICEDATA) override
    {
        constexpr const char* command = "snaptosizelist";
        COsXmlTask& task = *g_dbSettingTable.document;
        task.StartCommand(command, 2);
        if (Is(DB_ID_SNAPTOSIZEENABLED_ENUM_TRUE).IsTrueFor(*this)) {
            for (const int size : CurrentList()) {
                const DbValueNames* const value = CDbLookup::FindDbEnum(GetLookupRecord(), size);
                if (value != nullptr) {
                    task.AddArgument("snaptosize", value->lexicon);
                }
            }
        }
        task.FinalizeCommand(command);
    }

private:
    // Selects the usual large and small paper size of the user's country. If the list contains
    // neither, selects all sizes.
    void SelectUsualSizes()
    {
        std::vector<int> sizes = {DB_ID_SNAPTOSIZE_ENUM_USLEDGER, DB_ID_SNAPTOSIZE_ENUM_USLETTER};
        if (DbUsesMetricUnits()) {
            sizes = {DB_ID_SNAPTOSIZE_ENUM_A3, DB_ID_SNAPTOSIZE_ENUM_A4};
        }
        std::erase_if(sizes, [this](int a_paperSize) { return !HasDefaultItem(a_paperSize); });
        if (sizes.empty()) {
            sizes = DefaultList();
        }
        if (!sizes.empty()) {
            SetDefaultLong(sizes[0]);
        }
        SetCurrentList(sizes);
    }
};
DB_RULES(SNAPTOSIZEENABLED, {.requiredKeys = {"snaptosize"}})
DB_CLASS(SNAPTOSIZE, {.requiredKeys = {"snaptosize"},
                      .hasExcludableValues = true,
                      .accessRules = {Unless(AndChangeable(Is(DB_ID_SNAPTOSIZEENABLED_ENUM_TRUE)))},
                      .triggers = {DB_ID_SNAPTOSIZE}})

// ---- The dimensions of the sheets that the scanner accepts

// The width of the widest sheet that the scanner accepts. Users can't change this value.
class CPHYSICALWIDTH final : public CDbRange {
public:
    void FixDefault() override
    {
        const auto width = static_cast<int>(DbGetDatabase().Config().RangeGetMax("sheetwidth"));
        SetDefault(width, width, width, 0);
        FixDefaultReset();
    }
};
DB_CLASS(PHYSICALWIDTH)
DB_PLAIN(MINIMUMHEIGHT)
DB_PLAIN(MINIMUMWIDTH)
DB_PLAIN(PHYSICALHEIGHTADJUST)

// ---- Units, for front ends

class CUNITS final : public CDbEnum {
public:
    void FixDefault() override
    {
        const char* const forced = COsCfg::GetText(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_UNITS);
        const bool isMetric = strcasecmp(forced, "centimeters") == 0 ||
                              (strcasecmp(forced, "inches") != 0 && DbUsesMetricUnits());
        SetDefaultLong(isMetric ? DB_ID_UNITS_ENUM_CENTIMETERS : DB_ID_UNITS_ENUM_INCHES);
        FixDefaultReset();
    }
};
DB_CLASS(UNITS)
