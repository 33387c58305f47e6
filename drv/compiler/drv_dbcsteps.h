// The steps of the database compiler. Each step converts a source to the text of a resource. Errors
// are logged.

#pragma once

#include <string>

class CDbcSymbols;

// Converts a_sourceXml, an XML text, to the DATABASE resource: the built-in profile, with the
// initial values of all settings. Returns "" if the source is invalid.
std::string DbcCompileDatabase(const std::string& a_sourceXml, const CDbcSymbols& a_symbols);
// Converts a_sourceXml, an XML text, to the LABELS resource: the texts for users, in all languages.
// Returns "" if the source is invalid.
std::string DbcCompileLabels(const std::string& a_sourceXml);
// Converts a_sourceXml, an XML text, to the LOOKUP resource: the names, numbers and keywords of all
// settings and their values. Returns "" if the source is invalid.
std::string DbcCompileSettingLookup(const std::string& a_sourceXml, const CDbcSymbols& a_symbols);
