// IMAGEMERGE: combines the front and the rear into one image. This requires one image of each side,
// and no other settings that change the number of images.

#include "db/capability/db_rules.h"

static bool AreOtherWindowsUsed(const CDbDatum&)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (DbIsCameraOnInAnyWindow(bin, 1)) {
            return true;
        }
    }
    return false;
}

// Returns false only if each side delivers exactly one image and both images have the same format.
static bool HasDifferentImagesPerSide(const CDbDatum&)
{
    const auto isOn = [](int a_bin) { return DbIsCameraOn(0, a_bin); };
    const auto isGray = [](int a_bin) {
        return DbGetSetting(DB_ID_IMAGEFORMAT, a_bin, 0).GetNumber() ==
               DB_ID_IMAGEFORMAT_ENUM_GRAY_8;
    };
    const bool isColor = isOn(DB_BIN_COLOR_REAR);
    const bool isBitonal = isOn(DB_BIN_BITONAL_REAR);
    return isColor == isBitonal || isOn(DB_BIN_COLOR_FRONT) != isColor ||
           isOn(DB_BIN_BITONAL_FRONT) != isBitonal ||
           isGray(DB_BIN_COLOR_FRONT) != isGray(DB_BIN_COLOR_REAR);
}

static constexpr EDBACCESS s_closed = DB_ACCESS_READWRITEDISABLED;
DB_RULES(IMAGEMERGE,
         {.requiredKeys = {"duplex"},
          .list = DbListSource::NUMERICAL,
          .isOptional = true,
          .accessRules = {{Not(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED), s_closed},
                          {AndChangeable(Not(DB_ID_SLEEVEDOCUMENT_ENUM_NONE,
                                             DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)),
                           s_closed},
                          {Is(DB_ID_SIDESDIFFERENT_ENUM_TRUE), s_closed},
                          {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), s_closed},
                          {AndChangeable(Is(DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_ON)), s_closed},
                          {AndChangeable(Is(DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_ON)), s_closed},
                          {AndChangeable(Not(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE)), s_closed},
                          {Not(DB_ID_AUTOCOLORCONTENT_ENUM_NONE), s_closed},
                          {Not(DB_ID_TOGGLEPATCH_ENUM_NONE), s_closed},
                          {If(HasDifferentImagesPerSide), s_closed},
                          {If(AreOtherWindowsUsed), s_closed}},
          .triggers = {DB_ID_CAMERAENABLE, DB_ID_IMAGEFORMAT},
          .previewValue = DB_ID_IMAGEMERGE_ENUM_NONE,
          .unchangeableValue = DB_ID_IMAGEMERGE_ENUM_NONE})
