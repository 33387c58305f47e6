// In which form images come. COMPRESSION and XRESOLUTION have files of their own.

#include "db/capability/db_rules.h"

DB_RULES(JPEGQUALITY, {.steps = {Unless(Is(DB_ID_COMPRESSION_ENUM_JPEG))}, .isResting = true})
DB_RULES(PIXELFLAVORCODES, {.steps = {Unless(Is(DB_ID_COMPRESSION_ENUM_GROUP4))}})
DB_PLAIN(XNATIVERESOLUTION)

// With group 4 a second setting says what counts as black.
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

    // The other windows bring what was last chosen anywhere, as far as their cameras can.
    void React(const CDbDatum& a_changed) override
    {
        const int value = a_changed.GetCurrentLongNoCallback();
        if (&a_changed != this && HasCurrentItem(value) && !TestDbState(DB_STATE_PROFILE)) {
            DbPutInWindows(*this, value, 1);
        }
    }

    // A color to drop out is learned from a colored image.
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isLearning =
            TestDbState(DB_STATE_ECDOLEARNING) && Db().GetEcdoCustomSettings()->name == "(none)";
        CDbRuled::MakeXml(isLearning ? int{DB_ID_IMAGEFORMAT_ENUM_RGB_24} : a_value, a_mask);
    }
};
DB_CLASS(IMAGEFORMAT, {.list = DbList::CUT, .triggers = {DB_ID_IMAGEFORMAT}})
