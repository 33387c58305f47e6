// Functions that the steps of the database compiler share.

#pragma once

#include <string>
#include <string_view>

#include "os/document/os_xmlwalk.h"

// Calls a function of a_step for each element of the XML text a_source, and returns the text that
// a_step has created. a_handlers names the function for each element (see OsXmlCallHandlers).
// Returns "" on errors.
template <class Step>
std::string DbcRunStep(Step a_step, const std::string& a_handlers, const std::string& a_source)
{
    const EOSSTS status = OsXmlCallHandlers(&a_step, a_handlers, a_source);
    return status == OS_STS_SUCCESS ? a_step.GetText() : "";
}

// Returns a number in the format that resources use: hexadecimal, with at least a_minDigits digits.
// Negative numbers are in two's complement.
std::string DbcFormatHex(int a_value, int a_minDigits = 1);
// Returns the element a_name with the content a_content. a_content is XML, such as other elements
// or a CDATA section, and is copied unchanged.
std::string DbcCreateElement(std::string_view a_name, std::string_view a_content);
// Returns true if a resource can contain a_text without a CDATA section.
inline bool DbcHasNoMarkup(std::string_view a_text)
{
    return a_text.find_first_of("<>&") == a_text.npos;
}
// Returns true if a CDATA section can contain a_text.
inline bool DbcFitsCdata(std::string_view a_text) { return a_text.find("]]>") == a_text.npos; }

// The content of a resource while it is being created. Append the records to `text`, count them in
// `records`, and call AddRootElement at the end.
struct DbcResourceContent {
    std::string text;
    int records = 0;
    int enums = 0; // number of values in all enumerations

    // Completes `text`, which contains the records: encloses them in the element a_rootName. The
    // attributes of this element contain the size of the complete text and the number of records.
    void AddRootElement(std::string_view a_rootName);
};
