// CDbProfileShare: the settings of the feeder and of the power management that all profiles share,
// unless a profile has its own values for them. The shared values have a separate file.

#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>

#include "db/values/db_cdbdatum.h"

struct DbSharedSetting {
    EDBID id;
    EDBID unique;              // the setting that says whether a profile has its own value
    bool isAlsoInFile = false; // profiles contain the value even if it is shared
};

class CDbProfileShare {
public:
    // Returns all settings that profiles can share, in the order in which the file with the shared
    // values contains them.
    static std::span<const DbSharedSetting> GetShareableSettings();
    // Returns true if profiles can share the setting a_id, and the current profile doesn't have its
    // own value.
    static bool IsSharedByProfiles(EDBID a_id);
    // Returns true if the files of profiles don't contain the setting a_id, because profiles share
    // its value. Some shared settings are in these files, too (see DbSharedSetting::isAlsoInFile).
    static bool IsOmittedFromProfiles(EDBID a_id);

    // Reads the values that all profiles share from a separate file in a_folder. Settings that the
    // file doesn't contain have their defaults. A file that can't be read counts as empty.
    void Load(const std::string& a_folder);
    // Returns true if the file with the values that all profiles share exists. Save creates this
    // file only if one of the values isn't the default.
    bool HasSharedValuesFile() const;
    // Deletes the file with the values that all profiles share, and removes these values from this
    // object. The settings don't change until the next call of Apply.
    void Remove();

    // Writes the values that all profiles share to a separate file. Pass the id of the built-in
    // profile as a_profileId.
    EDBSTS Save(const std::string& a_profileId);

    // Values of settings that all profiles share, by the id of the setting.
    using Values = std::map<EDBID, int>;
    // Applies the values that profiles normally share, except to settings for which the current
    // profile has its own values. If a_keptValues contains a value for a setting, applies this
    // value instead of the shared one.
    void Apply(const Values& a_keptValues = {}) const;
    // Returns the current values of the settings that profiles normally share, except those for
    // which the current profile has its own values.
    static Values GetValuesOfSharedSettings();
    // Applies the shared value of the setting a_id if the setting offers this value. Does nothing
    // if the current profile has its own value for the setting.
    void ApplySharedValue(EDBID a_id) const;

private:
    std::optional<Values> Read() const; // no value if the file can't be read
    bool Write(const Values& a_values, const std::string& a_profileId) const;

    std::string m_file;
    Values m_values; // only values that differ from the defaults
};
