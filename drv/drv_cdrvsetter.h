// CDrvSetter: applies what a <set> wants to the capability database.

#pragma once

#include <map>
#include <string>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;

// What a <set> has given; together they say what it is about.
enum EDRIVERSETTYPE : unsigned {
    DRV_SET_ID = 1,
    DRV_SET_VALUE = 2,
    DRV_SET_ENUM = 4,
    DRV_SET_RANGE = 8,
    DRV_SET_DATAFILE = 16,
    DRV_SET_REGION = 32,
    DRV_SET_REGIONRANGES = 64,
    DRV_SET_LIST = 128,
    DRV_SET_PROFILEITEM = 256,
};

struct DrvSetRecord {
    unsigned type = 0; // a set of EDRIVERSETTYPE
    std::string id;
    std::string value;
    std::string cameraType;        // "frontrear", "front" or "rear"
    std::string windowType;        // "all", "color" or "bitonal"
    std::vector<int> values;       // of <enum>: all that can be chosen from now on
    std::vector<std::string> list; // windows
    std::string fileName;
    // By element, "rangemin"; the limits of a region's elements follow them, "imagewidth.rangemin".
    std::map<std::string, int, std::less<>> numbers;

    int Number(std::string_view a_name) const
    {
        const auto found = numbers.find(a_name);
        return found == numbers.end() ? 0 : found->second;
    }
};

// Each operation gives the status word for its caller.
class CDrvSetter {
public:
    CDrvSetter(CDatabase& a_database, const DrvSetRecord& a_record);

    // Why a caller can't change it now; null when he can.
    static const char* Refusal(const DbSetting& a_setting);
    // While the sides are the same, the front's capability is set, and the rear's, which this
    // gives, follows it. Of cameras the one that is meant counts: the other may be the last that is
    // on.
    static DbSetting LetFrontLead(CDatabase& a_database, DbSetting* a_setting);
    // A new value is also that of the other side, and of the images that share it.
    static void CopyToOthers(CDatabase& a_database, const DbSetting& a_setting,
                             const DbSetting& a_otherSide);

    // A value of a list, and all that can be chosen from now on. A list that can't be had, or a
    // value that isn't in it, changes nothing.
    static EDBSTS SetList(const DbSetting& a_setting, const std::vector<int>& a_list, int a_value);

    const char* SetCurrentLexicon();
    const char* SetRegion();
    const char* SetWindowEnabledList();

private:
    DbSetting FindTarget(EDBID a_id, DbSetting* a_linkedSide);
    const char* Lacks() const;
    const char* SetValue(const DbSetting& a_setting);
    EDBSTS SetCurrentLexiconEnum(const DbSetting& a_setting);
    void CopyDataContainer(const DbSetting& a_target, const DbSetting& a_source);
    EDBSTS SetRegionRanges(EDBBIN a_bin);
    void PlaceRegion(EDBBIN a_bin);

    CDatabase& m_database;
    const DrvSetRecord& m_record;
    const std::vector<EDBBIN> m_bins; // the cameras that are meant; none: the current one
    bool m_isBinned = false;          // one of them has the capability
};
