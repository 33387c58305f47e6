// Settings for the orientation of images, and for straightening them.

#include "db/capability/db_selection.h"
#include "db/paper/db_sizes.h"

// Whether images are straightened. A change of the cropping mode turns this off for TRANSPORT and
// CONTINUOUS, and on for all other modes. Users can only change it in the mode
// AUTOMATICBORDERDETECTION.
class CAUTOMATICDESKEW final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        CDbRuleBased::MakeXml(
            DbDoesPreviewShowWholeSheet(GetBin()) ? int{DB_ID_AUTOMATICDESKEW_ENUM_FALSE} : a_value,
            a_devices);
    }
};
DB_CLASS(
    AUTOMATICDESKEW,
    {.accessRules = {Unless(Is(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION))},
     .valueRules =
         {{OnAnyCamera(Is(DB_ID_CROPPINGMODE_ENUM_TRANSPORT, DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)),
           DB_ID_AUTOMATICDESKEW_ENUM_FALSE, g_dbHasCroppingModeJustChanged},
          {OnAnyCamera(HasAnyValue(DB_ID_CROPPINGMODE)), DB_ID_AUTOMATICDESKEW_ENUM_TRUE,
           g_dbHasCroppingModeJustChanged},
          {OnAnyCamera(g_dbIsEdgeFilled), DB_ID_AUTOMATICDESKEW_ENUM_TRUE,
           Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)}, // CONTINUOUS is on or off for all cameras
          {g_dbIsEdgeFilled, DB_ID_AUTOMATICDESKEW_ENUM_TRUE}},
     .isInactiveInProfiles = true})

DB_RULES(ORTHOGONALROTATE, {.previewValue = DB_ID_ORTHOGONALROTATE_ENUM_0_DEGREES})

// ---- The characters that show which way up a page is

class CIMAGEROTATEORTHOGONALCHARSET final : public CDbSelection {
public:
    using CDbSelection::CDbSelection;

    void FixDefault() override
    {
        SetSelectionList(true);
        CDbSelection::FixDefault();
        DeselectArabic();
        NewProfileContainer() = CurrentList();
    }
    void Reset() override
    {
        CDbSelection::Reset();
        DeselectArabic();
    }

private:
    // By default, all character sets except Arabic are selected.
    void DeselectArabic() { DeleteCurrentItem(DB_ID_IMAGEROTATEORTHOGONALCHARSET_ENUM_ARABIC); }
};
DB_CLASS(IMAGEROTATEORTHOGONALCHARSET,
         {.list = DbListSource::NUMERICAL,
          .key = "imagerotateorthogonalcharset_adf",
          .accessRules = {Unless(Is(DB_ID_ORTHOGONALROTATE_ENUM_AUTO,
                                    DB_ID_ORTHOGONALROTATE_ENUM_AUTO_90_DEGREES,
                                    DB_ID_ORTHOGONALROTATE_ENUM_AUTO_180_DEGREES,
                                    DB_ID_ORTHOGONALROTATE_ENUM_AUTO_270_DEGREES))},
          .triggers = {DB_ID_IMAGEROTATEORTHOGONALCHARSET, DB_ID_INPUTDOCUMENT,
                       DB_ID_SIDESDIFFERENT}})

// ---- Rotated frames

static bool CanRotateFrame(const CDbDatum& a_camera, int a_window, int a_x, int a_y)
{
    const int bin = a_camera.GetBin();
    const auto read = [&](EDBID a_id) { return DbGetSetting(a_id, bin, a_window).GetNumber(); };
    return DbGetDatabase().IsValidFrame(a_x, a_y, read(DB_ID_FRAMEHEIGHT), read(DB_ID_FRAMEWIDTH),
                                        read(DB_ID_IMAGESKEWANGLE),
                                        DbGetSetting(DB_ID_FRAMEWIDTH, bin, 0).GetLimits().min,
                                        DbGetSetting(DB_ID_FRAMEHEIGHT, bin, 0).GetLimits().min,
                                        DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(),
                                        DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber());
}

static bool IsFrameTooLargeToRotate(const CDbDatum& a_camera)
{
    const bool isRelative = Is(DB_ID_CROPPINGMODE_ENUM_DOCUMENT, DB_ID_CROPPINGMODE_ENUM_PHOTOINROI)
                                .IsTrueFor(a_camera);
    const auto read = [&](EDBID a_id) {
        return DbGetSetting(a_id, a_camera.GetBin(), 0).GetNumber();
    };
    return !CanRotateFrame(a_camera, 0, read(DB_ID_FRAMEYOFFSET),
                           isRelative ? read(DB_ID_FRAMEXOFFSET) : 0);
}

class CORIENTATION final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const EDBSTS status = CDbRuleBased::Validate(a_window, a_value);
        const auto read = [&](EDBID a_id) {
            return DbGetSetting(a_id, GetBin(), a_window).GetNumber();
        };
        const bool isRefused =
            status == DB_STS_SUCCESS && a_value == DB_ID_ORIENTATION_ENUM_ROT270 &&
            !CanRotateFrame(*this, a_window, read(DB_ID_FRAMEXOFFSET), read(DB_ID_FRAMEYOFFSET));
        return isRefused ? DB_STS_NOTMODIFIABLE : status;
    }
};
DB_CLASS(ORIENTATION, {.accessRules = {Unless(g_dbIsFramed, DB_ACCESS_READWRITEDISABLED),
                                       {If(IsFrameTooLargeToRotate), DB_ACCESS_READWRITEDISABLED}},
                       .triggers = {DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_FRAMEYOFFSET,
                                    DB_ID_IMAGESKEWANGLE, DB_ID_PHYSICALHEIGHTADJUST,
                                    DB_ID_PHYSICALWIDTH, DB_ID_SUPPORTEDSIZES}})
