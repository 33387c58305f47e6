// Settings for the format of images. COMPRESSION and XRESOLUTION are in separate files.

#include "db/capability/db_rules.h"

DB_RULES(JPEGQUALITY, {.steps = {Unless(Is(DB_ID_COMPRESSION_ENUM_JPEG))}, .isResting = true})
DB_RULES(PIXELFLAVORCODES, {.steps = {Unless(Is(DB_ID_COMPRESSION_ENUM_GROUP4))}})
DB_PLAIN(XNATIVERESOLUTION)

// Whether black and white are inverted. With the compression group 4, a second setting can invert
// them again.
class CPIXELFLAVOR final : public CDbEnum {
public:
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isTurned = Is(DB_ID_COMPRESSION_ENUM_GROUP4).Holds(*this) &&
                              Is(DB_ID_PIXELFLAVORCODES_ENUM_VANILLA).Holds(*this);
        const bool isInverted = (a_value == DB_ID_PIXELFLAVOR_ENUM_TRUE) != isTurned;
        CDbEnum::MakeXml(isInverted ? DB_ID_PIXELFLAVOR_ENUM_TRUE : DB_ID_PIXELFLAVOR_ENUM_FALSE,
                         a_mask);
    }
};
DB_CLASS(PIXELFLAVOR)

class CIMAGEFORMAT final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    // A new format of another camera, or of windows 1 to 10, is copied to windows 1 to 10 of this
    // camera. Formats that this camera doesn't support are ignored.
    void React(const CDbDatum& a_changed) override
    {
        const int value = a_changed.GetCurrentLongNoCallback();
        if (&a_changed != this && HasCurrentItem(value) && !TestDbState(DB_STATE_PROFILE)) {
            DbPutInWindows(*this, value, 1);
        }
    }

    // The scanner learns a dropout color from a color image.
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isLearning =
            TestDbState(DB_STATE_ECDOLEARNING) && Db().GetEcdoCustomSettings()->name == "(none)";
        CDbRuled::MakeXml(isLearning ? int{DB_ID_IMAGEFORMAT_ENUM_RGB_24} : a_value, a_mask);
    }
};
DB_CLASS(IMAGEFORMAT, {.list = DbList::CUT, .triggers = {DB_ID_IMAGEFORMAT}})
