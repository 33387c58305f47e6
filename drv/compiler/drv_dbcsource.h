// CDbcSource: reads a source of the database compiler, and the files that its root element
// includes: <db include='a.dbc,b.dbc'>.

#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "os/document/os_cosxml.h"

class CDbcSource {
public:
    // Reads a file with all files that it includes, and checks that they are valid XML.
    EOSSTS OpenSource(const std::filesystem::path& a_path);
    // Merges the files into a single document with the root element a_root. If several files define
    // the same setting or label, the main file has precedence, then the last included file.
    EOSSTS MergeSource(const char* a_root);
    const std::string& GetText() const { return m_text; }

    OS_XML_HANDLER(CDbcSource, MergeDbEnterDbId);
    OS_XML_HANDLER(CDbcSource, MergeLanguageEnterItem);

private:
    EOSSTS Read(const std::filesystem::path& a_path, std::string* a_text);
    EOSSTS ReadIncludes(const std::filesystem::path& a_path, std::string_view a_names);
    bool DefineIdIfNew(const std::string& a_id);

    std::string m_text;
    std::vector<std::string> m_includes;  // contents of included files
    std::vector<std::string> m_openFiles; // paths of the current file and of those that include it
    int m_files = 0;                      // number of included files
    std::set<std::string> m_definedIds;   // IDs of definitions, in lower case
    std::string m_merged;
};
