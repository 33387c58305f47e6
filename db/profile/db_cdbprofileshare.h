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
    // IsSharedByProfiles returns true if all profiles share the setting a_id now.
    // IsOmittedFromProfiles returns true if, in addition, the files of profiles don't contain this
    // setting.
    static bool IsSharedByProfiles(EDBID a_id);
    static bool IsOmittedFromProfiles(EDBID a_id);

    // Reads the values of the shared settings from their file, which is in a_folder. Settings that
    // the file doesn't contain have their defaults. A file that can't be read counts as empty.
    void Load(const std::string& a_folder);
    // Returns true if the file with the shared values exists. Save creates this file only if a
    // shared setting doesn't have its default.
    bool HasSharedValuesFile() const;
    // Deletes the file with the shared values, and removes these values from this object. The
    // settings don't change until the next call of Apply.
    void Remove();

    // Saves changed values of the shared settings in their file. Deletes the file if all values are
    // defaults. a_profileId is the id of the built-in profile.
    EDBSTS Save(const std::string& a_profileId);

    // The values of shared settings, indexed by the id of the setting.
    using Values = std::map<EDBID, int>;
    // Applies the shared values to all settings that are shared now. Settings in a_keptValues get
    // their value in a_keptValues instead.
    void Apply(const Values& a_keptValues = {}) const;
    // Returns the current values of all settings that are shared now.
    static Values GetValuesOfSharedSettings();
    // Applies the shared value of the setting a_id, if this setting is shared now and offers the
    // value.
    void ApplySharedValue(EDBID a_id) const;

private:
    std::optional<Values> Read() const; // no value if the file can't be read
    bool Write(const Values& a_values, const std::string& a_profileId) const;

    std::string m_file;
    Values m_values; // only values that differ from the defaults
};
