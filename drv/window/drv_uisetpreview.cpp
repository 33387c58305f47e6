/*
 * Decides, from a table of setting IDs, whether a setting that is about to change makes the
 * preview out of date, and whether the user is asked before the new scan. The function at the end
 * packs the old value, the new value and the current preview options into one object, looks up the
 * rule for the ID and runs the rule's conditions on that object. The outcome is merged into the
 * caller's pending update, so several changes can share one. The old value is read from the
 * setting itself, so the call must come before the new value is stored.
 */
#include "drv/window/drv_uisetpreview.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "drv/window/drv_cstamp.h"

namespace {

// A changed setting, and everything that determines whether the preview must be updated.
struct SettingChange {
    // The references are borrowed from the caller, so an object of this type must not outlive the
    // call that creates it.
    CDatabase& database;
    const CStamp& stamps;
    int previousValue;
    int value;
    bool isHighQuality;          // previews have the same quality as scans
    bool isUpdatedAutomatically; // previews are updated automatically; otherwise the user is asked
};
using Condition = bool (*)(const SettingChange&);

// A table entry that names only the ID gets both defaults: the preview is always out of date, and
// the user is asked only if automatic updates are off. The conditions capture nothing, so they
// convert to plain function pointers and the table can be constexpr.
struct Rule {
    EDBID id;
    // Returns true if the change makes the preview out of date.
    Condition needsScan = [](const SettingChange&) { return true; };
    // Returns true if the user is asked before a new preview is scanned.
    Condition asksUser = [](const SettingChange& a_change) {
        return !a_change.isUpdatedAutomatically;
    };
};

constexpr Condition s_always = [](const SettingChange&) { return true; };
constexpr Condition s_never = [](const SettingChange&) { return false; };
constexpr Condition s_isHighQuality = [](const SettingChange& a_change) {
    return a_change.isHighQuality;
};

// Looks only at the new value. The table pairs this with s_never, so if automatic updates are off,
// the change can't cause a scan by itself: the last check in DrvUiAddPreviewUpdateIfNeeded drops
// it unless an earlier change already asks the user.
constexpr Condition s_removesBlank = [](const SettingChange& a_change) {
    return a_change.value == DB_ID_BLANKPAGEMODE_ENUM_CONTENT;
};
// Compares what the two modes mean for the preview, not the modes themselves. Two different modes
// that give the same preview cropping need no new scan.
constexpr Condition s_changesCropping = [](const SettingChange& a_change) {
    return a_change.database.GetCroppingForPreview(a_change.previousValue) !=
           a_change.database.GetCroppingForPreview(a_change.value);
};
// The stamps are checked only for the value STAMP; ON forces a scan without looking at them, and
// other values never do.
constexpr Condition s_isForced = [](const SettingChange& a_change) {
    return a_change.value == DB_ID_FORCEPREVIEWRESCAN_ENUM_ON ||
           (a_change.value == DB_ID_FORCEPREVIEWRESCAN_ENUM_STAMP &&
            a_change.stamps.CheckIfValuesChanged());
};
// With automatic updates on, a low-quality preview is scanned without a question, but a
// high-quality one still asks.
constexpr Condition s_showsDetails = [](const SettingChange& a_change) {
    return !a_change.isUpdatedAutomatically || a_change.isHighQuality;
};
// The user selects another camera for the preview. Returns true if the user is asked before the
// scan.
constexpr Condition s_asksBeforeOtherCamera = [](const SettingChange& a_change) {
    // The new value identifies a camera, from which DbGetBin gets the bin. With automatic updates
    // on, the user is asked only if all three hold: the quality isn't high, the camera is on the
    // rear, and the scan source is the flatbed.
    return !a_change.isUpdatedAutomatically ||
           (!a_change.isHighQuality && DbIsRearBin(DbGetBin(a_change.value)) &&
            a_change.database.GetScanSource() == DB_SCANSOURCE_FLATBED);
};

// List each ID only once, because the search stops at the first match and a second entry would
// have no effect. A setting without an entry never requests a scan.
constexpr Rule s_rules[] = {
    {DB_ID_BACKGROUND, s_always, s_always},
    {DB_ID_DOCUMENTTYPE, s_always, s_always},
    {DB_ID_INPUTDOCUMENT, s_always, s_always},
    {DB_ID_MEDIATYPE, s_always, s_always},
    {DB_ID_PREVIEWQUALITY, s_always, s_always},
    {DB_ID_PREVIEWUPDATE, s_always, s_always},
    {DB_ID_STAMPBORDER, s_always, s_always},
    {DB_ID_STAMPGRAPHIC, s_always, s_always},
    {DB_ID_STAMPGRAPHICALIGNMENT, s_always, s_always},
    {DB_ID_STAMPGRAPHICFILENAME, s_always, s_always},
    {DB_ID_STAMPSIDE, s_always, s_always},
    {DB_ID_STAMPTEXT, s_always, s_always},
    {DB_ID_STAMPTEXTCOLORHEX, s_always, s_always},
    {DB_ID_STAMPTEXTSIZE, s_always, s_always},

    {DB_ID_AUTOMATICDESKEW},
    {DB_ID_BACKGROUNDADJUSTAGGRESSIVENESS},
    {DB_ID_BACKGROUNDADJUSTAPPLYTO},
    {DB_ID_BACKGROUNDADJUSTMODE},
    {DB_ID_BRIGHTNESS},
    {DB_ID_COLORBALANCEAUTOMATICAGGRESSIVENESS},
    {DB_ID_COLORBALANCEBLUE},
    {DB_ID_COLORBALANCEGREEN},
    {DB_ID_COLORBALANCEMODE},
    {DB_ID_COLORBALANCERED},
    {DB_ID_COLORBRIGHTNESSMODE},
    {DB_ID_COLORSHARPEN},
    {DB_ID_CONTRAST},
    {DB_ID_ECDOAGGRESSIVENESS},
    {DB_ID_FOREGROUNDBOLDNESSAGGRESSIVENESS},
    {DB_ID_FOREGROUNDBOLDNESSMODE},
    {DB_ID_HALFTONES},
    {DB_ID_HOLEFILLENABLED},
    {DB_ID_IMAGEEDGEBOTTOM},
    {DB_ID_IMAGEEDGEFILL},
    {DB_ID_IMAGEEDGEFILLALLSIDES},
    {DB_ID_IMAGEEDGELEFT},
    {DB_ID_IMAGEEDGERIGHT},
    {DB_ID_IMAGEEDGETOP},
    {DB_ID_IMAGEFILTER},
    {DB_ID_NOISEFILTER},
    {DB_ID_PIXELFLAVOR},
    {DB_ID_STAMPBORDERCOLORHEX},
    {DB_ID_STAMPBORDERTHICKNESS},
    {DB_ID_STAMPOPACITY},
    {DB_ID_STAMPORIENTATION},
    {DB_ID_STAMPPOSITIONX},
    {DB_ID_STAMPPOSITIONY},
    {DB_ID_STREAKREMOVALAGGRESSIVENESS},
    {DB_ID_STREAKREMOVALENABLED},
    {DB_ID_TEXTENHANCEMENT},
    {DB_ID_THINTHICKENAMOUNT},
    {DB_ID_THRESHOLD},

    {DB_ID_BLANKPAGEMODE, s_removesBlank, s_never},
    {DB_ID_CAMERAENABLE, s_isHighQuality, s_always},
    {DB_ID_XRESOLUTION, s_isHighQuality, s_always},
    {DB_ID_CROPPINGMODE, s_changesCropping},
    {DB_ID_ECDO, s_always, s_isHighQuality},
    {DB_ID_FORCEPREVIEWRESCAN, s_isForced, s_always},
    {DB_ID_IMAGEFORMAT, s_always, s_showsDetails},
    {DB_ID_WINDOWBIN, s_always, s_asksBeforeOtherCamera},
};

} // namespace

void DrvUiAddPreviewUpdateIfNeeded(CDatabase& a_database, const CStamp& a_stamps,
                                   const DbSetting& a_setting, int a_newValue,
                                   CDrvUiPreview::PendingUpdate* a_pendingUpdate)
{
    // Quality and update mode are the stored ones. If one of these two settings is itself being
    // changed, its old state applies here. For example, when automatic updates are being switched
    // on, isUpdatedAutomatically is still false.
    const SettingChange change = {
        .database = a_database,
        .stamps = a_stamps,
        .previousValue = a_setting->GetCurrentLongNoCallback(),
        .value = a_newValue,
        .isHighQuality =
            DbGetSetting(DB_ID_PREVIEWQUALITY).GetNumber() == DB_ID_PREVIEWQUALITY_ENUM_HIGH,
        .isUpdatedAutomatically =
            DbGetSetting(DB_ID_PREVIEWUPDATE).GetNumber() == DB_ID_PREVIEWUPDATE_ENUM_TRUE,
    };
    const Rule* const rule = std::ranges::find(s_rules, a_setting->GetId(), &Rule::id);
    // An ID without a rule gives the end of the table, which must not be dereferenced, so this
    // test comes first.
    if (rule != std::end(s_rules) && rule->needsScan(change)) {
        // Both flags are only ever raised here, so a later change can't cancel an earlier
        // question. For example, with automatic updates on, brightness sets only needsScan, a
        // media type then sets asksUser, and a following contrast change leaves it set.
        a_pendingUpdate->needsScan = true;
        a_pendingUpdate->asksUser = a_pendingUpdate->asksUser || rule->asksUser(change);
    }
    // This also runs if no rule matched, and looks at the merged asksUser, not just at the answer
    // of the current rule.
    if (!change.isUpdatedAutomatically && !a_pendingUpdate->asksUser) {
        // Previews aren't updated automatically, and the user won't be asked, so don't scan a new
        // preview.
        a_pendingUpdate->needsScan = false;
    }
}
