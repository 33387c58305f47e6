// Settings for the orientation of images, and for straightening them.

#include "db/capability/db_selection.h"
#include "db/paper/db_sizes.h"

// Whether images are straightened. A change of the cropping mode turns this off for TRANSPORT and
// CONTINUOUS, and on for all other modes. Users can only change it in the mode
// AUTOMATICBORDERDETECTION.
class CAUTOMATICDESKEW final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        CDbRuled::MakeXml(
            DbIsWholeSheet(GetBin()) ? int{DB_ID_AUTOMATICDESKEW_ENUM_FALSE} : a_value, a_mask);
    }
};
DB_CLASS(AUTOMATICDESKEW,
         {.steps = {Unless(Is(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION))},
          .follows =
              {{OfAny(Is(DB_ID_CROPPINGMODE_ENUM_TRANSPORT, DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)),
                DB_ID_AUTOMATICDESKEW_ENUM_FALSE, g_dbIsCropped},
               {OfAny(Changed(DB_ID_CROPPINGMODE)), DB_ID_AUTOMATICDESKEW_ENUM_TRUE, g_dbIsCropped},
               {OfAny(g_dbIsEdgeFound), DB_ID_AUTOMATICDESKEW_ENUM_TRUE,
                Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)}, // CONTINUOUS ends for all cameras together
               {g_dbIsEdgeFound, DB_ID_AUTOMATICDESKEW_ENUM_TRUE}},
          .isResting = true})

DB_RULES(ORTHOGONALROTATE, {.preview = DB_ID_ORTHOGONALROTATE_ENUM_0_DEGREES})

// ---- The characters that show which way up a page is

class CIMAGEROTATEORTHOGONALCHARSET final : public CDbSelection {
public:
    using CDbSelection::CDbSelection;

    void FixDefault() override
    {
        SetSelectionList(true);
        CDbSelection::FixDefault();
        Deselect();
        NewProfileContainer() = CurrentList();
    }
    void Reset() override
    {
        CDbSelection::Reset();
        Deselect();
    }

private:
    // Arabic isn't selected by default, because it would replace other character sets, which are
    // more likely.
    void Deselect() { DeleteCurrentItem(DB_ID_IMAGEROTATEORTHOGONALCHARSET_ENUM_ARABIC); }
};
DB_CLASS(IMAGEROTATEORTHOGONALCHARSET,
         {.list = DbList::ORDERED,
          .key = "imagerotateorthogonalcharset_adf",
          .steps = {Unless(Is(DB_ID_ORTHOGONALROTATE_ENUM_AUTO,
                              DB_ID_ORTHOGONALROTATE_ENUM_AUTO_90_DEGREES,
                              DB_ID_ORTHOGONALROTATE_ENUM_AUTO_180_DEGREES,
                              DB_ID_ORTHOGONALROTATE_ENUM_AUTO_270_DEGREES))},
          .triggers = {DB_ID_IMAGEROTATEORTHOGONALCHARSET, DB_ID_INPUTDOCUMENT,
                       DB_ID_SIDESDIFFERENT}})

// ---- Rotated frames

static bool Fits(const CDbDatum& a_camera, int a_window, int a_x, int a_y)
{
    const int bin = a_camera.GetBin();
    const auto read = [&](EDBID a_id) { return DbAt(a_id, bin, a_window).Number(); };
    return Db().IsValidFrame(
        a_x, a_y, read(DB_ID_FRAMEHEIGHT), read(DB_ID_FRAMEWIDTH), read(DB_ID_IMAGESKEWANGLE),
        DbAt(DB_ID_FRAMEWIDTH, bin, 0).Limits().min, DbAt(DB_ID_FRAMEHEIGHT, bin, 0).Limits().min,
        DbAt(DB_ID_PHYSICALWIDTH).Number(), DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number());
}

static bool IsTooLarge(const CDbDatum& a_camera)
{
    const bool isRelative =
        Is(DB_ID_CROPPINGMODE_ENUM_DOCUMENT, DB_ID_CROPPINGMODE_ENUM_PHOTOINROI).Holds(a_camera);
    const auto read = [&](EDBID a_id) { return DbAt(a_id, a_camera.GetBin(), 0).Number(); };
    return !Fits(a_camera, 0, read(DB_ID_FRAMEYOFFSET), isRelative ? read(DB_ID_FRAMEXOFFSET) : 0);
}

class CORIENTATION final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const EDBSTS status = CDbRuled::Validate(a_window, a_value);
        const auto read = [&](EDBID a_id) { return DbAt(a_id, GetBin(), a_window).Number(); };
        const bool isRefused =
            status == DB_STS_SUCCESS && a_value == DB_ID_ORIENTATION_ENUM_ROT270 &&
            !Fits(*this, a_window, read(DB_ID_FRAMEXOFFSET), read(DB_ID_FRAMEYOFFSET));
        return isRefused ? DB_STS_NOTMODIFIABLE : status;
    }
};
DB_CLASS(ORIENTATION, {.steps = {Unless(g_dbIsFramed, DB_ACCESS_READWRITEDISABLED),
                                 {If(IsTooLarge), DB_ACCESS_READWRITEDISABLED}},
                       .triggers = {DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_FRAMEYOFFSET,
                                    DB_ID_IMAGESKEWANGLE, DB_ID_PHYSICALHEIGHTADJUST,
                                    DB_ID_PHYSICALWIDTH, DB_ID_SUPPORTEDSIZES}})
