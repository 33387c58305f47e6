// Reading the files of profiles.

#include "db/profile/db_cdbprofiledocument.h"

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofileini.h"
#include "db/values/db_cdbtable.h"
#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_utf8.h"

bool CDbProfileDocument::Read(const std::string& a_path, size_t a_most)
{
    const OsMappedFile file(a_path.c_str(), true);
    if (!file) {
        OS_LOG_ERROR("Failed to open profile...<%s>", a_path.c_str());
        return false;
    }
    const std::string_view text = file.GetContent().substr(0, a_most);
    const bool isIni = DbIsProfileIni(text);
    m_converted = isIni ? DbConvertProfileIni(text) : "";
    const bool isRead = Load(isIni ? m_converted : text);
    if (!isRead) {
        OS_LOG_SEVERE("Load failed...<%s>", a_path.c_str());
    }
    return isRead;
}

bool CDbProfileDocument::Load(std::string_view a_text)
{
    const std::string_view text = OsUtf8SkipMark(a_text);
    if (m_document.Load(text.data(), text.size()) != OS_STS_SUCCESS) {
        return false;
    }
    if (m_document.Root() == nullptr || m_document.Name(*m_document.Root()) != "profile") {
        OS_LOG_SEVERE("profile tag not found...");
        return false;
    }
    if (Values() == nullptr) {
        OS_LOG_SEVERE(m_document.Root()->FirstChild() == nullptr ? "empty profile..."
                                                                 : "database tag not found...");
        return false;
    }
    return true;
}

const OsXmlAtom* CDbProfileDocument::Header() const
{
    const OsXmlAtom* const first = m_document.Root()->FirstChild();
    return m_document.Name(*first) == "header" ? first : nullptr;
}

const OsXmlAtom* CDbProfileDocument::Find(std::string_view a_name) const
{
    const OsXmlAtom* child = m_document.Root()->FirstChild();
    while (child != nullptr && m_document.Name(*child) != a_name) {
        child = child->Sibling();
    }
    return child;
}

const DbLookup2* CDbProfileDocument::SettingOf(const OsXmlAtom& a_element) const
{
    if (m_document.Name(a_element) != "d") {
        return nullptr;
    }
    const OsXmlAtom* const word = m_document.FindProperty(a_element, "i");
    if (word == nullptr) {
        OS_LOG_SEVERE("missing id...");
        return nullptr;
    }
    return Db().LookupDriverLexicon(std::string(m_document.Data(*word)).c_str());
}
