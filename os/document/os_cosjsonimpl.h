// COsJsonImpl: the implementation of COsJson.

#pragma once

#include <string>

#include "os/document/os_jsontree.h"

class COsJsonImpl {
public:
    static constexpr const char* ms_noImplMessage = "null impl...";

    bool Load(const char* a_text, uint64_t* a_errorPosition, bool a_makeEditList);
    bool Get(const char* a_path, char* a_out, size_t a_size, EPROPERTYTYPE* a_type,
             bool a_logMissing, size_t* a_length);
    int FindKey(const char* a_path, unsigned a_start, unsigned a_count);
    int FindGet(const char* a_path, unsigned a_start, unsigned a_count, char* a_out, size_t a_size,
                EPROPERTYTYPE* a_type, bool a_logMissing, size_t* a_length);

    bool GetXml(char** a_xml);
    bool Dump(bool a_print);

    bool EditMakeString(wchar_t** a_text);
    bool EditClear();
    bool EditAdd(const char* a_path, const char* a_name, const char* a_value, EPROPERTYTYPE a_type);

private:
    using Property = OsJsonProperty;

    const Property* Find(std::string_view a_path) const;
    const Property* FindInSiblings(const Property* a_firstSibling, std::string_view a_path) const;

    OsJsonTree m_tree;
    bool m_isMakeStringAllowed = false; // EditMakeString is allowed (see COsJson::Load)
};
