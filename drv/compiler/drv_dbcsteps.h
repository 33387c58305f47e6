// The steps of the database compiler. Each makes the text of a resource from that of its source;
// a source that is wrong makes an empty one, and a line in the log.

#pragma once

#include <string>

class CDbcSymbols;

// What the capability database starts with: the built-in profile.
std::string DbcCompileDatabase(const std::string& a_source, const CDbcSymbols& a_symbols);
// What users read, in every language.
std::string DbcCompileLabels(const std::string& a_source);
// The names, numbers and words of the capabilities and their values.
std::string DbcCompileLookup(const std::string& a_source, const CDbcSymbols& a_symbols);
