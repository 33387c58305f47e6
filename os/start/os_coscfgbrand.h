// The maker's texts, which the BRAND resource of the library holds.

#pragma once

#include <string>

// What stands in an element such as "companyname"; empty when the brand defines none.
std::string OsBrandGet(const char* a_element);
// The maker's short name: what TAV_COMPANYNAMESHORT says, or the brand.
std::string OsBrandShortName();
// The name of the maker's folders: /opt/<name>, /var/<name>.
std::string OsBrandFolder();
// A key of the const.ini that all models of the brand share, in lower case.
std::string OsBrandSetting(const char* a_key);
