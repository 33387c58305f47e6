// How images are cut out of a sheet.

#include "db/capability/db_rules.h"

static constexpr DbWhen s_isLong = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
static constexpr int s_automatic = DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
static constexpr int s_fixed = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;

class CCROPPINGMODE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        CDbRuled::MakeXml(DbIsPreview() ? Db().GetCroppingForPreview(a_value) : a_value, a_mask);
    }
};
// Long paper is for all cameras or for none.
DB_CLASS(CROPPINGMODE,
         {.list = DbList::CUT,
          .follows = {
              {OfAny(s_isLong), g_dbItsValue},
              {OfAny(Changed(DB_ID_CROPPINGMODE)), g_dbItsValue, s_isLong},
              {Is(DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC, DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR),
               s_automatic, Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION)},
              {Not(DB_ID_PAGECOUNT, 0), s_fixed, s_isLong},
              {Not(DB_ID_XFERCOUNT, 0), s_fixed, s_isLong},
              {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), s_fixed, s_isLong},
              {Not(DB_ID_TOGGLEPATCH_ENUM_NONE), s_fixed, s_isLong}}})

// ---- Rules still missing

DB_PLAIN(ADDBORDER)
DB_PLAIN(IMAGEEDGEBOTTOM)
DB_PLAIN(IMAGEEDGEFILL)
DB_PLAIN(IMAGEEDGEFILLALLSIDES)
DB_PLAIN(IMAGEEDGEFILLALLSIZE)
DB_PLAIN(IMAGEEDGELEFT)
DB_PLAIN(IMAGEEDGERIGHT)
DB_PLAIN(IMAGEEDGETOP)
