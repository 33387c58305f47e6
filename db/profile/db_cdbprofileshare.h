// CDbProfileShare: the settings of feeder and power that all profiles share, as long as no profile
// wants its own. They have a file for themselves.

#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>

#include "db/values/db_cdbdatum.h"

struct DbSharedSetting {
    EDBID id;
    EDBID unique;              // whether each profile has its own
    bool isAlsoInFile = false; // profiles hold it in any case
};

class CDbProfileShare {
public:
    static std::span<const DbSharedSetting> Settings(); // in the order of the file
    // Whether it is shared now, and whether it is then missing in the files of profiles.
    static bool IsShared(EDBID a_id);
    static bool IsMissingInFiles(EDBID a_id);

    // What the file doesn't say has its default. One that can't be read costs nobody his profiles.
    void Load(const std::string& a_folder);
    bool IsThere() const; // something was saved
    void Remove();        // and everything has its default again

    // What is set now. The file is there only while something isn't the default.
    EDBSTS Save(const std::string& a_profileId);

    // Lays them over the settings, where they are shared; but these keep what they had.
    using Values = std::map<EDBID, int>;
    void Apply(const Values& a_kept = {}) const;
    static Values Now();            // what is set, of all that is shared now
    void ApplyTo(EDBID a_id) const; // of one, if it can be chosen

private:
    std::optional<Values> Read() const; // nothing when the file can't be read
    bool Write(const Values& a_values, const std::string& a_profileId) const;

    std::string m_file;
    Values m_values; // that aren't the default
};
