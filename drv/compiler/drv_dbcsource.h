// A source with the further ones that its root element names: <db include='a.dbc,b.dbc'>.

#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "os/document/os_cosxml.h"

class CDbcSource {
public:
    // Reads and checks all of them.
    EOSSTS OpenSource(const std::filesystem::path& a_path);
    // Makes one document of them, which has each capability or label once: the source's own, else
    // that of the last include that has it. Nothing happens where nothing is included.
    EOSSTS MergeSource(const char* a_root);
    const std::string& GetText() const { return m_text; }

    OS_XML_HANDLER(CDbcSource, MergeDbEnterDbId);
    OS_XML_HANDLER(CDbcSource, MergeLanguageEnterItem);

private:
    EOSSTS Read(const std::filesystem::path& a_path, std::string* a_text);
    EOSSTS ReadIncludes(const std::filesystem::path& a_path, std::string_view a_names);
    bool IsNew(const std::string& a_id);

    std::string m_text;
    std::vector<std::string> m_includes; // their texts, in the order of their names
    std::vector<std::string> m_open;     // the files around the one that is being read
    int m_files = 0;                     // that have been included
    std::set<std::string> m_seen;        // ids, without regard to case
    std::string m_merged;
};
