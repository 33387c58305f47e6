// What the parts of the database compiler share: running a step, and writing records.

#pragma once

#include <string>
#include <string_view>

#include "os/document/os_xmlwalk.h"

// The text that a step's handlers make of its source; empty when one of them fails.
template <class Step>
std::string DbcCompile(Step a_step, const std::string& a_handlers, const std::string& a_source)
{
    const EOSSTS status = OsXmlWalk(&a_step, a_handlers, a_source);
    return status == OS_STS_SUCCESS ? a_step.GetText() : "";
}

// A number as resources hold it: hexadecimal, a negative one in two's complement.
std::string DbcHex(int a_value, int a_digits = 1);
std::string DbcElement(std::string_view a_name, std::string_view a_text);
// Whether a text can stand in a resource as it is, or at least inside a CDATA section.
inline bool DbcIsPlain(std::string_view a_text)
{
    return a_text.find_first_of("<>&") == a_text.npos;
}
inline bool DbcFitsCdata(std::string_view a_text) { return a_text.find("]]>") == a_text.npos; }

// Records, under a header that tells readers how many there are.
struct DbcRecords {
    std::string text;
    int records = 0;
    int enums = 0; // values of enumerations

    void Finish(std::string_view a_root);
};
