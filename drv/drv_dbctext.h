// What the parts of the database compiler share: reading elements, and writing them.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "os/document/os_cosxml.h"

// Of the element under the cursor, whatever its length; empty when there is none.
std::string DbcName(const COsXml& a_xml);
std::string DbcContent(const COsXml& a_xml);
std::optional<std::string> DbcProperty(const COsXml& a_xml, const char* a_name);

// Walks a document through the handlers that a template names as "this.Handler".
EOSSTS DbcDispatch(void* a_object, std::string_view a_class, const std::string& a_handlers,
                   const std::string& a_document);
template <class T>
EOSSTS DbcDispatch(T* a_object, const std::string& a_handlers, const std::string& a_document)
{
    return DbcDispatch(a_object, OsClassName<T>(), a_handlers, a_document);
}
// The text that a step's handlers make of its source; empty when one of them fails.
template <class Step>
std::string DbcCompile(Step a_step, const std::string& a_handlers, const std::string& a_source)
{
    const EOSSTS status = DbcDispatch(&a_step, a_handlers, a_source);
    return status == OS_STS_SUCCESS ? a_step.GetText() : "";
}

// A number as resources hold it: hexadecimal, a negative one in two's complement.
std::string DbcHex(int a_value, int a_digits = 1);
std::string DbcElement(std::string_view a_name, std::string_view a_text);

// Records, under a header that tells readers how many there are.
struct DbcRecords {
    std::string text;
    int records = 0;
    int enums = 0; // values of enumerations

    void Finish(std::string_view a_root);
};
