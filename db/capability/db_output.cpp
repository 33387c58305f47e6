// Settings for the format of images. COMPRESSION and XRESOLUTION are in separate files.

#include "db/capability/db_rules.h"

DB_RULES(JPEGQUALITY,
         {.accessRules = {Unless(Is(DB_ID_COMPRESSION_ENUM_JPEG))}, .isInactiveInProfiles = true})
DB_RULES(PIXELFLAVORCODES, {.accessRules = {Unless(Is(DB_ID_COMPRESSION_ENUM_GROUP4))}})
DB_PLAIN(XNATIVERESOLUTION)

// Whether black and white are inverted. With the compression group 4, a second setting can invert
// them again.
class CPIXELFLAVOR final : public CDbEnum {
public:
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isTurned = Is(DB_ID_COMPRESSION_ENUM_GROUP4).IsTrueFor(*this) &&
                              Is(DB_ID_PIXELFLAVORCODES_ENUM_VANILLA).IsTrueFor(*this);
        const bool isInverted = (a_value == DB_ID_PIXELFLAVOR_ENUM_TRUE) != isTurned;
        CDbEnum::MakeXml(isInverted ? DB_ID_PIXELFLAVOR_ENUM_TRUE : DB_ID_PIXELFLAVOR_ENUM_FALSE,
                         a_devices);
    }
};
DB_CLASS(PIXELFLAVOR)

class CIMAGEFORMAT final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    // Copies a new image format of any camera to windows 1 to 10 of this camera, if this camera
    // supports the format. Doesn't copy a change in the base window of this camera.
    void ReactToChange(const CDbDatum& a_changed) override
    {
        const int value = a_changed.GetCurrentLongNoCallback();
        if (&a_changed != this && HasCurrentItem(value) && !TestDbState(DB_STATE_PROFILE)) {
            DbStoreInAllWindows(*this, value, 1);
        }
    }

    // Writes the image format to the scan setup. For a scan from which the scanner learns a
    // dropout color, writes the color format instead.
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isLearning = TestDbState(DB_STATE_ECDOLEARNING) &&
                                DbGetDatabase().GetEcdoCustomSettings()->name == "(none)";
        CDbRuleBased::MakeXml(isLearning ? int{DB_ID_IMAGEFORMAT_ENUM_RGB_24} : a_value, a_devices);
    }
};
DB_CLASS(IMAGEFORMAT, {.list = DbListSource::FILTERED, .triggers = {DB_ID_IMAGEFORMAT}})
