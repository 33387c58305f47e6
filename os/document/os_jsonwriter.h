// OsJsonWriter: writes a JSON text, with or without white space.

#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "os/document/os_jsontext.h"

// Writes a JSON text. The a_fill argument of WriteObject and WriteArray is a function that writes
// the content of the object or array. This example writes {"pages":[1]}:
//     json.WriteObject({}, [&] {
//         json.WriteArray("pages", [&] { json.WriteToken({}, "1"); });
//     });
class OsJsonWriter {
public:
    explicit OsJsonWriter(bool a_isPacked) : m_isPacked(a_isPacked) {}

    // Writes an object. a_name is empty for the outermost object, and for the elements of an array.
    template <class Function>
    void WriteObject(std::string_view a_name, Function a_fill)
    {
        Group(a_name, "{}", a_fill);
    }
    template <class Function>
    void WriteArray(std::string_view a_name, Function a_fill)
    {
        Group(a_name, "[]", a_fill);
    }
    void WriteStringValue(std::string_view a_name, std::string_view a_text)
    {
        WriteToken(a_name, OsJsonQuote(a_text));
    }
    void WriteInteger(std::string_view a_name, long long a_number)
    {
        WriteToken(a_name, std::to_string(a_number));
    }
    // Writes a_token unchanged, such as true, null, or a JSON text.
    void WriteToken(std::string_view a_name, std::string_view a_token)
    {
        m_text += m_hasElement ? "," : "";
        NewLine();
        if (!a_name.empty()) {
            m_text += OsJsonQuote(a_name) + ":";
        }
        m_text += a_token;
        m_hasElement = true;
    }

    // Returns the complete text. The object can't be used afterwards.
    std::string ReleaseText() { return std::move(m_text) + (m_isPacked ? "" : "\n"); }

private:
    template <class Function>
    void Group(std::string_view a_name, std::string_view a_brackets, Function& a_fill)
    {
        WriteToken(a_name, a_brackets.substr(0, 1));
        ++m_depth;
        m_hasElement = false;
        a_fill();
        --m_depth;
        NewLine();
        m_text += a_brackets[1];
        m_hasElement = true;
    }
    void NewLine()
    {
        if (!m_isPacked && !m_text.empty()) {
            m_text += '\n' + std::string(m_depth, '\t');
        }
    }

    const bool m_isPacked;
    std::string m_text;
    size_t m_depth = 0;
    bool m_hasElement = false; // true if the current object or array isn't empty
};
