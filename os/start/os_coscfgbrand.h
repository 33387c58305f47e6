// Texts of the brand, that is, the maker of the scanner. They are in the resource BRAND of the
// library.

#pragma once

#include <string>

// Returns a text of the brand, such as the company name for "companyname". a_element is the name of
// an element in data/brand.xml, which is built into this library. If the element doesn't exist,
// returns an empty string.
std::string OsGetBrandText(const char* a_element);
// Returns the short name of the brand. If the environment variable TAV_COMPANYNAMESHORT is set,
// returns its value instead.
std::string OsGetBrandShortName();
// Returns the name of the brand's folders in /opt and /var, such as "morva".
std::string OsGetBrandFolderName();
// Returns a value from common/const.ini in the installation folder, which applies to all models of
// the brand. Returns an empty string if the value doesn't exist. a_key must be in lower case; the
// value is returned in lower case.
std::string OsGetBrandConfigValue(const char* a_key);
