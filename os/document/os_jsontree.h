// OsJsonTree: a parsed JSON text, and the tree of its values. The parser also accepts names without
// quotes, single quotes, and quotes after a backslash, which occur if a JSON text was itself
// quoted.

#pragma once

#include <cstdint>
#include <string_view>

#include "os/base/memory/os_cosmem.h"
#include "os/document/os_cosjson.h"

// A value in the tree. `name` and `value` point into the text of the tree.
struct OsJsonProperty {
    const OsJsonProperty* next;  // the next value in the same object or array, or null
    const OsJsonProperty* child; // the first value in this object or array, or null
    EPROPERTYTYPE type;
    std::string_view name;  // with its quotes; empty for the elements of an array
    std::string_view value; // with its quotes or brackets

    // Returns the name without quotes.
    std::string_view Name() const { return Unquote(name); }
    // Returns the value without quotes, but with its escape sequences.
    std::string_view Value() const { return type == OS_JSON_STRING ? Unquote(value) : value; }

private:
    static std::string_view Unquote(std::string_view a_text);
};

class OsJsonTree {
public:
    // Parses a copy of a_text. If this fails, the function returns false, the tree is empty, and
    // *a_errorPosition is the position of the error in characters.
    bool Load(const char* a_text, uint64_t* a_errorPosition);
    void Unload();

    const OsJsonProperty* Root() const { return m_root; } // null if the tree is empty
    std::string_view Text() const { return {m_text.Get(), m_length}; }

private:
    struct GroupSyntax; // the differences between objects and arrays

    bool Deserialize();
    bool ParseValue(OsJsonProperty* a_property);
    bool ParseObjectOrArray(OsJsonProperty* a_property, const GroupSyntax& a_syntax);
    bool ParseMember(OsJsonProperty* a_property, const GroupSyntax& a_syntax);
    bool ParseKey(OsJsonProperty* a_property);
    bool ParseString(std::string_view* a_span);
    bool ParseEscapeSequence();
    bool ParseKeyword(OsJsonProperty* a_property, EPROPERTYTYPE a_type, std::string_view a_keyword);
    bool ParseNumber(OsJsonProperty* a_property);
    bool SkipDigits();                   // returns false if there are none
    bool SkipWhitespace();               // returns false at the end of the text
    int GetPositionInCharacters() const; // position of m_readPosition, in characters
    // Returns an unused element of m_properties.
    OsJsonProperty* AddProperty();

    OsBuffer<char> m_text;
    size_t m_length = 0;
    OsBuffer<OsJsonProperty> m_properties; // all values, in one block of memory
    size_t m_usedProperties = 0;
    const OsJsonProperty* m_root = nullptr;

    const char* m_readPosition = nullptr; // the current position of the parser
    int m_depth = 0;
};
