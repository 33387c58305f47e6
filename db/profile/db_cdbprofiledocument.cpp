// Reads the files of profiles.

#include "db/profile/db_cdbprofiledocument.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofileini.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_utf8.h"
#include "os/file/os_fileio.h"

bool CDbProfileDocument::Open(const std::string& a_path, size_t a_maxBytes)
{
    const OsFd file = OsOpenFile(a_path, O_RDONLY | O_NONBLOCK);
    struct stat state = {};
    if (!file || fstat(file.Get(), &state) != 0 || !S_ISREG(state.st_mode)) {
        OS_LOG_ERROR("Failed to open profile...<%s>", a_path.c_str());
        return false;
    }
    m_content.resize(std::min(static_cast<size_t>(state.st_size), a_maxBytes));
    size_t length = 0;
    if (!OsReadAll(file.Get(), m_content.data(), m_content.size(), &length)) {
        OS_LOG_ERROR("Failed to open profile...<%s>", a_path.c_str());
        return false;
    }
    m_content.resize(length);
    return true;
}

bool CDbProfileDocument::Read(const std::string& a_path, size_t a_maxBytes)
{
    if (!Open(a_path, a_maxBytes)) {
        return false;
    }
    const bool isIni = DbIsIniProfile(m_content);
    m_convertedXml = isIni ? DbConvertIniProfileToXml(m_content) : "";
    const bool isRead = Parse(isIni ? m_convertedXml : m_content);
    if (isRead && FindValues() != nullptr) {
        return true;
    }
    if (isRead) {
        OS_LOG_SEVERE(m_document.Root()->FirstChild() == nullptr ? "empty profile..."
                                                                 : "database tag not found...");
    }
    OS_LOG_SEVERE("Load failed...<%s>", a_path.c_str());
    return false;
}

// Parses only the header, which saves time. Also checks that the file ends with the end tag, which
// is missing if the file was cut off.
bool CDbProfileDocument::ReadHeader(const std::string& a_path)
{
    static constexpr std::string_view s_headerEnd = "</header>";
    static constexpr std::string_view s_end = "</profile>";
    if (!Open(a_path, SIZE_MAX)) {
        return false;
    }
    const size_t header = m_content.find(s_headerEnd);
    const size_t last = m_content.find_last_not_of(std::string_view(" \t\r\n\0", 5));
    if (header != m_content.npos && last != m_content.npos &&
        std::string_view(m_content).substr(0, last + 1).ends_with(s_end)) {
        m_convertedXml.clear();
        m_content.replace(header + s_headerEnd.size(), std::string::npos, s_end);
        if (Parse(m_content) && Header() != nullptr) {
            return true;
        }
    }
    return Read(a_path) && Header() != nullptr; // Read logs what is wrong
}

bool CDbProfileDocument::Parse(std::string_view a_xml)
{
    const std::string_view text = OsUtf8SkipByteOrderMark(a_xml);
    if (m_document.Load(text.data(), text.size()) != OS_STS_SUCCESS) {
        return false;
    }
    const bool isProfile =
        m_document.Root() != nullptr && m_document.Name(*m_document.Root()) == "profile";
    if (!isProfile) {
        OS_LOG_SEVERE("profile tag not found...");
    }
    return isProfile;
}

const OsXmlAtom* CDbProfileDocument::Header() const
{
    const OsXmlAtom* const first = m_document.Root()->FirstChild();
    return first != nullptr && m_document.Name(*first) == "header" ? first : nullptr;
}

const OsXmlAtom* CDbProfileDocument::Find(std::string_view a_name) const
{
    const OsXmlAtom* child = m_document.Root()->FirstChild();
    while (child != nullptr && m_document.Name(*child) != a_name) {
        child = child->NextSibling();
    }
    return child;
}

const DbLookup2* CDbProfileDocument::FindSetting(const OsXmlAtom& a_element) const
{
    if (m_document.Name(a_element) != "d") {
        return nullptr;
    }
    const OsXmlAtom* const word = m_document.FindAttribute(a_element, "i");
    if (word == nullptr) {
        OS_LOG_SEVERE("missing id...");
        return nullptr;
    }
    return DbGetDatabase().GetSettingLookup()->FindDriverLexicon(m_document.Data(*word));
}
