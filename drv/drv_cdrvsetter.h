// CDrvSetter: applies a <set> command to the database.

#pragma once

#include <map>
#include <string>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;

// The parts that a <set> command can contain. Their combination determines what the command does.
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

// The content of a <set> command.
struct DrvSetRecord {
    unsigned type = 0; // combination of EDRIVERSETTYPE flags
    std::string id;
    std::string value;
    std::string cameraType;  // "frontrear", "front" or "rear"
    std::string windowType;  // "all", "color" or "bitonal"
    std::vector<int> values; // content of <enum>: the only values that can be chosen from now on
    std::vector<std::string> list; // tags of the windows to enable
    std::string fileName;
    // The numbers in the command. The key is the name of the element, such as "rangemin". For a
    // limit of a number in a <region>, the key also contains the name of this number:
    // "imagewidth.rangemin".
    std::map<std::string, int, std::less<>> numbers;

    // Returns the number with the name a_name, or 0 if the command doesn't contain it.
    int GetNumberOrZero(std::string_view a_name) const
    {
        const auto found = numbers.find(a_name);
        return found == numbers.end() ? 0 : found->second;
    }
};

// Applies a <set> command to the database. Functions that return a string return the status for the
// reply.
class CDrvSetter {
public:
    // a_record must exist as long as this object.
    CDrvSetter(CDatabase& a_database, const DrvSetRecord& a_record);

    // Returns null if front ends can change the setting now, otherwise the status for the reply.
    static const char* GetRefusalStatus(const DbSetting& a_setting);
    // To change a setting that may have to be the same on both sides of the sheet:
    // 1. Call this function. It can replace *a_settingToChange with the setting of the other side.
    // 2. Change *a_settingToChange.
    // 3. Pass the result of this function to CopyToLinkedCameras.
    static DbSetting SelectFirstSideAndGetOther(CDatabase& a_database,
                                                DbSetting* a_settingToChange);
    // Copies the value of a_setting to all cameras that must have the same value. a_linkedSide is
    // the setting of the other side, or empty if the sides may differ.
    static void CopyToLinkedCameras(CDatabase& a_database, const DbSetting& a_setting,
                                    const DbSetting& a_linkedSide);

    // Sets a_setting to a_value, and limits the values that can be chosen to a_list. Fails if the
    // scanner doesn't support all of these values, or if a_list doesn't contain a_value.
    static EDBSTS SetList(const DbSetting& a_setting, const std::vector<int>& a_list, int a_value);

    // Applies a <set> command that changes a single setting. Returns the status for the reply, such
    // as "success".
    const char* SetCurrentLexicon();
    // Applies a <set> command that changes an area of the sheet: the area of the image, or the area
    // in which the scanner searches for barcodes. Returns the status for the reply.
    const char* SetRegion();
    // Turns on the windows that the <set> command lists, and turns off all others.
    const char* SetWindowEnabledList();

private:
    DbSetting FindSettingToChange(EDBID a_id, DbSetting* a_linkedSide);
    const char* FailWithMissingSetting() const;
    const char* SetValue(const DbSetting& a_setting);
    EDBSTS SetCurrentLexiconEnum(const DbSetting& a_setting);
    void CopyDataContainer(const DbSetting& a_target, const DbSetting& a_source);
    EDBSTS SetRegionValuesAndLimits(EDBBIN a_bin);
    void SetRegionOfCamera(EDBBIN a_bin);

    CDatabase& m_database;
    const DrvSetRecord& m_record;
    // The cameras that the <set> command changes. Empty if the command is for the current camera.
    const std::vector<EDBBIN> m_selectedBins;
    bool m_isSettingOfSelectedBins = false; // the setting belongs to one of m_selectedBins
};
