// Writes what is set now as a profile's document. A NUL ends it, and counts.

#pragma once

#include <map>
#include <string>

#include "db/profile/db_cdbprofileitem.h"
#include "db/profile/db_profilegroups.h"

// Empty when it can't be written. Only a profile's own file has its names and picture.
std::string DbWriteProfile(const DbProfileGroup& a_group, const CDbProfileItem& a_profile);

// These values stand in what all profiles share.
std::string DbWriteProfileShare(const std::string& a_profileId,
                                const std::map<EDBID, int>& a_values);
