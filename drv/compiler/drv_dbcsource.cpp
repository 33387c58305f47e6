// CDbcSource: reads sources with their included files, and merges them.

#include "drv/compiler/drv_dbcsource.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "drv/compiler/drv_dbctext.h"
#include "os/base/memory/os_mappedfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/base/text/os_utf8.h"

namespace fs = std::filesystem;

// Reads a source together with the files named in the "include" attribute of its root element, and
// merges them into one text. Read and ReadIncludes call each other until no more files are named.
// They leave the source in m_text and the included texts in m_includes. MergeSource then goes
// through these texts by priority and copies each definition whose ID is new to m_merged. It must
// therefore be called after OpenSource, and once per object, because the collected texts and IDs
// are kept.
EOSSTS CDbcSource::OpenSource(const fs::path& a_path) { return Read(a_path, &m_text); }

EOSSTS CDbcSource::Read(const fs::path& a_path, std::string* a_text)
{
    OS_LOG_DEBUG("CDbc::OpenSource <%s> %d", a_path.c_str(), m_openFiles.empty());
    const OsMappedFile file(a_path.c_str());
    if (!file) {
        OS_LOG_SEVERE("OsMemSharedAllocReadonly failed...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    *a_text = OsUtf8SkipByteOrderMark(file.GetContent());
    COsXml xml;
    if (xml.DocumentLoad(a_text->data(), a_text->size()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("DocumentLoad failed...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    // The names are a view of a temporary string, which exists until ReadIncludes returns.
    return ReadIncludes(a_path, OsXmlCurrentAttribute(xml, "include").value_or(""));
}

EOSSTS CDbcSource::ReadIncludes(const fs::path& a_path, std::string_view a_names)
{
    // The maximum number of included files. Without a limit, files that include others repeatedly
    // could take forever.
    constexpr int maxFiles = 64;
    // Files that include themselves are detected by comparing their paths with m_openFiles. All
    // these paths are canonical, because there are several ways to name a file.
    std::error_code error;
    // m_openFiles is a stack with the files from the first source down to this one. A file may
    // thus be included by two different files, but not by itself, directly or through others.
    // Lower case makes names that differ only in case equal.
    m_openFiles.push_back(OsToLower(fs::weakly_canonical(a_path, error).native()));
    std::vector<std::string> texts;
    while (!a_names.empty()) {
        const std::string_view name = OsStrPopToken(&a_names, ',');
        if (name.empty()) {
            continue;
        }
        // Names are relative to the folder of the including file, not to that of the first source.
        const fs::path path = a_path.parent_path() / name;
        OS_LOG_DEBUG("CDbc::OpenSource include <%s>", path.c_str());
        const std::string file = OsToLower(fs::weakly_canonical(path, error).native());
        if (std::find(m_openFiles.begin(), m_openFiles.end(), file) != m_openFiles.end()) {
            OS_LOG_SEVERE("File Includes Itself...<%s>", path.c_str());
            return OS_STS_FAILED;
        }
        // The count covers all levels together, without the first source. The 65th file fails.
        if (++m_files > maxFiles) {
            OS_LOG_SEVERE("Too many included files...<%s>", path.c_str());
            return OS_STS_FAILED;
        }
        if (Read(path, &texts.emplace_back()) != OS_STS_SUCCESS) {
            OS_LOG_SEVERE("OpenSource Failed to Open Included File...<%s>", path.c_str());
            return OS_STS_FAILED;
        }
    }
    m_openFiles.pop_back();
    // The texts are appended after the loop, so the files included by them are already in the
    // list. If M includes A and B, and A includes C, the list is C, A, B.
    std::move(texts.begin(), texts.end(), std::back_inserter(m_includes));
    return OS_STS_SUCCESS;
}

EOSSTS CDbcSource::MergeSource(const char* a_root)
{
    // A source without included files stays exactly as it was read.
    if (m_includes.empty()) {
        return OS_STS_SUCCESS;
    }
    const std::string handlers =
        DbcCreateElement(a_root, "<item enter='this.MergeLanguageEnterItem'/>"
                                 "<string enter='this.MergeDbEnterDbId'/>"
                                 "<enum enter='this.MergeDbEnterDbId'/>"
                                 "<range enter='this.MergeDbEnterDbId'/>");
    m_includes.push_back(std::move(m_text));
    // The first definition of an ID wins, so the order sets the priority. With the list C, A, B
    // and the source M added at the end, M is read first, then B, A and C. A file thus overrides
    // what it includes, and a later include overrides an earlier one.
    for (auto text = m_includes.rbegin(); text != m_includes.rend(); ++text) {
        if (OsXmlCallHandlers(this, handlers, *text) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("DocumentLoadAndDispatch failed...");
            return OS_STS_FAILED;
        }
    }
    m_text = DbcCreateElement(a_root, m_merged);
    return OS_STS_SUCCESS;
}

// Stores the ID of a definition. Returns false if the ID has been defined before. Callers then
// ignore the new definition.
bool CDbcSource::DefineIdIfNew(const std::string& a_id)
{
    // IDs that differ only in case count as the same.
    return m_definedIds.insert(OsToLower(a_id)).second;
}

EOSSTS CDbcSource::MergeDbEnterDbId(OsXmlCallback* a_callback)
{
    const std::optional<std::string> id = OsXmlCurrentAttribute(*a_callback->xml, "id");
    if (!id) {
        OS_LOG_ERROR("Unable to get id property.");
        return OS_STS_FAILED;
    }
    if (!DefineIdIfNew(*id)) {
        return OS_STS_SUCCESS;
    }
    const std::string name = a_callback->name;
    m_merged += "<" + name;
    // These are the attributes that CDbcDatabase reads from a setting. An attribute that isn't
    // listed here gets lost in the merge.
    for (const std::string property : {"id", "type", "device"}) {
        if (const auto value = OsXmlCurrentAttribute(*a_callback->xml, property.c_str())) {
            m_merged += " " + property + "='" + *value + "'";
        }
    }
    m_merged += ">" + std::string(a_callback->content) + "</" + name + ">";
    return OS_STS_SUCCESS;
}

EOSSTS CDbcSource::MergeLanguageEnterItem(OsXmlCallback* a_callback)
{
    // The first child of an item must be its <label>, because the text of that child serves as the
    // ID.
    if (a_callback->xml->NodeChild() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Unable to get <item> child");
        return OS_STS_FAILED;
    }
    if (DefineIdIfNew(OsXmlCurrentContent(*a_callback->xml))) {
        m_merged += DbcCreateElement(a_callback->name, a_callback->content);
    }
    return OS_STS_SUCCESS;
}
