// Writes the current settings as the XML text of a profile. The returned strings end with a NUL
// character, which is included in their size and belongs to the file.

#pragma once

#include <map>
#include <string>

#include "db/profile/db_cdbprofileitem.h"
#include "db/profile/db_profilegroups.h"

// Returns an XML text with the values of the settings in a_group, or an empty string if writing
// fails. The text contains the translations of the profile's name only if a_group is
// g_dbProfileSave.
std::string DbCreateProfileXml(const DbProfileGroup& a_group, const CDbProfileItem& a_profile);

// Returns the text of the file for the settings that all profiles share (CDbProfileShare). The text
// also contains a_profileId, the id of the built-in profile.
std::string DbCreateSharedSettingsXml(const std::string& a_profileId,
                                      const std::map<EDBID, int>& a_values);
