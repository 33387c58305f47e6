// COsJson: reads JSON, answers values by path, and keeps a copy that can be written again.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "os/base/os_export.h"
#include "os/base/os_object.h"

enum EPROPERTYTYPE : int {
    OS_JSON_UNDEFINED = 0,
    OS_JSON_ARRAY = 1,
    OS_JSON_OBJECT = 2,
    OS_JSON_STRING = 3,
    OS_JSON_BOOLEAN = 4,
    OS_JSON_NUMBER = 5,
    OS_JSON_NULL = 6,
};

class COsJsonImpl;

class OS_EXPORT COsJson {
public:
    COsJson();
    ~COsJson();

    bool Load(const char* a_text, uint64_t* a_errorPosition, bool a_makeEditList = false);

    // Paths: "results.images[2].width"; "" is the whole document. Escape sequences stay as they
    // are. Without a buffer only the length is answered; one that is too small gives false and,
    // as the length, the size that it takes.
    bool Get(const char* a_path, char* a_out, size_t a_size, EPROPERTYTYPE* a_type = nullptr,
             bool a_logMissing = false, size_t* a_length = nullptr);
    // "list[].name": the first element at or after a_start that has the name; -1: none.
    int FindKey(const char* a_path, unsigned a_start, unsigned a_count);
    int FindGet(const char* a_path, unsigned a_start, unsigned a_count, char* a_out, size_t a_size,
                EPROPERTYTYPE* a_type = nullptr, bool a_logMissing = false,
                size_t* a_length = nullptr);

    bool GetXml(char** a_xml); // a tracked block
    bool Dump(bool a_print);
    bool EditMakeString(wchar_t** a_text); // a tracked block
    bool EditClear();
    bool EditAdd(const char* a_path, const char* a_name, const char* a_value, EPROPERTYTYPE a_type);

private:
    OsPtr<COsJsonImpl> m_impl;
};

// A value of any length, without its escapes; empty when there is none.
OS_EXPORT std::string OsJsonText(COsJson& a_json, const char* a_path);
