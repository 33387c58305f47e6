// What service asks the scanner for: tests of its parts, meters, and how true its sizes are.

#include "db/capability/db_rules.h"

// The scanner lists what it has by the words of the capabilities. Feeder and flatbed have lists of
// their own.
static const char* Word(const CDbDatum& a_datum)
{
    return a_datum.GetLookup() == nullptr ? "" : a_datum.GetLookup()->lexicon;
}

static constexpr DbRules s_test = {
    .access = [](CDbDatum& a_datum) { Db().SetAccessDiag(a_datum, Word(a_datum)); },
    .triggers = {DB_ID_FIRMWARE}};

DB_RULES(DIAGBACKGROUNDFRONT, s_test)
DB_RULES(DIAGBACKGROUNDREAR, s_test)
DB_RULES(DIAGCLEANMODE, s_test)
DB_RULES(DIAGCOOLINGFAN, s_test)
DB_RULES(DIAGELEVATOR, s_test)
DB_RULES(DIAGFEEDERCLUTCH, s_test)
DB_RULES(DIAGFLATBED, s_test)
DB_RULES(DIAGFRONTLAMPS, s_test)
DB_RULES(DIAGIMAGETEST, s_test)
DB_RULES(DIAGLOCKCAMERA, s_test)
DB_RULES(DIAGREAREXIT, s_test)
DB_RULES(DIAGREARLAMPS, s_test)
DB_RULES(DIAGTRANSPORTMOTOR, s_test)
DB_RULES(DIAGTRAY, s_test)

template <bool isFeederOnly>
static void FixMeter(CDbDatum& a_datum)
{
    Db().SetAccessMeters(a_datum, Word(a_datum), isFeederOnly);
}
static constexpr DbRules s_meter = {.access = FixMeter<false>, .triggers = {DB_ID_FIRMWARE}};
static constexpr DbRules s_feederMeter = {.access = FixMeter<true>, .triggers = {DB_ID_FIRMWARE}};

DB_RULES(METERFIRSTSCAN, s_meter)
DB_RULES(METERLAMPFRONT, s_meter)
DB_RULES(METERLAMPREAR,
         {.needs = {"duplex"}, .access = FixMeter<true>, .triggers = {DB_ID_FIRMWARE}})
DB_RULES(METERPAGECOUNT, s_meter)
DB_RULES(METERPOWER, s_feederMeter)
DB_RULES(METERREAREXIT, s_feederMeter)
DB_RULES(METERTRANSPORT, s_feederMeter)
DB_RULES(METERTRAY, s_feederMeter)

// The flatbed has no rear side.
template <bool isRear>
static void FixMagnification(CDbDatum& a_datum)
{
    Db().SetAccessMetersAndCals(a_datum, "magnification", false, "calibrationtypeenabled",
                                "calibrationtype");
    if (isRear && a_datum.GetAccess() != DB_ACCESS_HIDDEN &&
        Is(DB_ID_FIRMWARE_ENUM_FLATBED).Holds(a_datum)) {
        a_datum.SetAccess(DB_ACCESS_DISABLED);
    }
}
static constexpr DbRules s_front = {.access = FixMagnification<false>,
                                    .triggers = {DB_ID_FIRMWARE}};
static constexpr DbRules s_rear = {
    .needs = {"duplex"}, .access = FixMagnification<true>, .triggers = {DB_ID_FIRMWARE}};

DB_RULES(MAGNIFICATIONFRONTX, s_front)
DB_RULES(MAGNIFICATIONFRONTY, s_front)
DB_RULES(MAGNIFICATIONREARX, s_rear)
DB_RULES(MAGNIFICATIONREARY, s_rear)

DB_PLAIN(ACDLEARNMODE)
DB_PLAIN(CALIBRATIONDIRECTORY)
DB_PLAIN(IMAGEPROCESSINGTEST)
DB_PLAIN(METERLAMP)
DB_PLAIN(METERPAGECOUNTPLATEN)
DB_PLAIN(MIREL)

// ---- Rules still missing

DB_PLAIN(CALIBRATEKEEPIMAGE)
DB_PLAIN(CALIBRATIONTYPE)
DB_PLAIN(ECDOCUSTOMCLEARDATA)
DB_PLAIN(ECDOCUSTOMLEARN)
DB_PLAIN(LOG)
