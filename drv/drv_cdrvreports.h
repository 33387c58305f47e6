// CDrvReports: what replies say about capabilities: their values, and what a caller may choose.

#pragma once

#include <array>
#include <string>
#include <string_view>

#include "db/values/db_setting.h"

class CDatabase;
class COsXmlTask;

// Capabilities that callers set as one frame: where it begins, its size, and its angle, which may
// be missing.
struct DrvRegion {
    const char* name;
    std::array<EDBID, 5> ids;
};
inline constexpr std::array g_drvRegionElements = {"imageoffsetx", "imageoffsety", "imagewidth",
                                                   "imageheight", "imageskewangle"};
// Anything else than the search for barcodes means the image itself.
const DrvRegion& DrvRegionOf(const std::string& a_name);

// Rules of sorting as an element, and how they are to be merged into those that the caller shows.
std::string DrvSortingReport(std::string_view a_type, std::string_view a_rules);

// All write into a document that is open. False means that it can't be completed.
class CDrvReports {
public:
    CDrvReports(CDatabase& a_database, COsXmlTask& a_document)
        : m_database(a_database), m_document(a_document)
    {
    }

    // The status word with which a capability is reported, and the capability; null when the word
    // is all that there is to say.
    const char* Find(const char* a_word, DbSetting* a_setting);

    bool AddCapability(const DbSetting& a_setting);
    struct Changes {
        bool isOfCurrentBin = false; // for a caller that only knows the current camera's settings
        bool isWithFormat = true;    // that of the image comes first, changed or not
    };
    bool AddChanges(const Changes& a_which);
    bool AddChanges() { return AddChanges({}); }
    bool AddRegion(const DrvRegion& a_region);
    bool AddWindowList();

    // For the settings window, too: what can be chosen, by word and text, and within which limits.
    void AddList(const DbSetting& a_setting, DbOf a_which);
    void AddLimits(const DbLimits& a_limits);

private:
    bool AddLexiconInfo(const DbSetting& a_setting, DbOf a_which, const char* a_id = nullptr);
    bool AddRegionValues(const DrvRegion& a_region, DbOf a_which);
    void AddRange(const DbSetting& a_setting, DbOf a_which, int a_depth);
    bool GetValue(const DbSetting& a_setting, DbOf a_which, std::string* a_text);
    EDBBIN CurrentBin();

    CDatabase& m_database;
    COsXmlTask& m_document;
};
