// A JSON text and the tree of its values. The reader is lenient: keys may be bare, and quotes may
// be single ones or stand behind a backslash, as in a text that was quoted once more.

#pragma once

#include <cstdint>
#include <string_view>

#include "os/base/memory/os_cosmem.h"
#include "os/document/os_cosjson.h"

// One value; what it shows points into the text.
struct OsJsonProperty {
    const OsJsonProperty* next;  // the value after it in the same object or array
    const OsJsonProperty* child; // the first value in it
    EPROPERTYTYPE type;
    std::string_view name;  // as it stands, with its quotes; an array's elements have none
    std::string_view value; // as it stands: with quotes, or from bracket to bracket

    std::string_view Name() const { return Unquote(name); }
    // Escape sequences stay as they are.
    std::string_view Value() const { return type == OS_JSON_STRING ? Unquote(value) : value; }

private:
    static std::string_view Unquote(std::string_view a_text);
};

class OsJsonTree {
public:
    // False when the text is no JSON; the tree is empty then.
    bool Load(const char* a_text, uint64_t* a_errorPosition);
    void Unload();

    const OsJsonProperty* Root() const { return m_root; } // null while empty
    std::string_view Text() const { return {m_text.Get(), m_length}; }

private:
    struct Group; // what an object and an array differ in

    bool Deserialize();
    bool ParseValue(OsJsonProperty* a_property);
    bool ParseGroup(OsJsonProperty* a_property, const Group& a_group);
    bool ParseMember(OsJsonProperty* a_property, const Group& a_group);
    bool ParseKey(OsJsonProperty* a_property);
    bool ParseString(std::string_view* a_span);
    bool ParseEscape();
    bool ParseWord(OsJsonProperty* a_property, EPROPERTYTYPE a_type, std::string_view a_word);
    bool ParseNumber(OsJsonProperty* a_property);
    bool SkipDigits();     // false when there is none
    bool SkipWhitespace(); // false at the end of the text
    int Position() const;  // where it stopped
    OsJsonProperty* Take();

    OsBuffer<char> m_text;
    size_t m_length = 0;
    OsBuffer<OsJsonProperty> m_properties; // all of them, in one block
    size_t m_used = 0;
    const OsJsonProperty* m_root = nullptr;

    const char* m_at = nullptr; // while it parses
    int m_depth = 0;
};
