// COsJson: reads a JSON document, finds values by their path, and writes the document again.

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

    // Loads a copy of a_text, or removes the document if a_text is null. If the text can't be
    // parsed, returns false, and *a_errorPosition is the position of the error in characters. Set
    // a_makeEditList to true if you need EditMakeString.
    bool Load(const char* a_text, uint64_t* a_errorPosition, bool a_makeEditList = false);

    // Copies the value at a_path to a_out. A path looks like "results.images[2].width"; an empty
    // path stands for the complete document. Strings are copied without their quotes, but with
    // their escape sequences. Returns false if the value doesn't exist.
    //
    // *a_length receives the length of the value. If a_out is null, the function only returns the
    // type and the length. If a_out is too small, the function returns false, and *a_length is the
    // required size, including the NUL.
    bool Get(const char* a_path, char* a_out, size_t a_size, EPROPERTYTYPE* a_type = nullptr,
             bool a_logMissing = false, size_t* a_length = nullptr);
    // Searches an array for the first object that has a certain member. a_path consists of the
    // array and the member, such as "list[].name". The search starts at index a_start, and checks
    // a_count objects, or all if a_count is 0.
    //
    // Returns the index of the object, or -1 if there is none. Stops at the first element that
    // isn't an object.
    int FindKey(const char* a_path, unsigned a_start, unsigned a_count);
    // Searches an array for the first object that has a certain member, and copies the value of
    // this member to a_out. For example, the path "list[].name" copies the name of the first object
    // that has a name. Returns the index of the object, or -1 on failure. See FindKey and Get for
    // the arguments.
    int FindGet(const char* a_path, unsigned a_start, unsigned a_count, char* a_out, size_t a_size,
                EPROPERTYTYPE* a_type = nullptr, bool a_logMissing = false,
                size_t* a_length = nullptr);

    // Converts the document to XML. For example, a string with the name "title" becomes <s:title>.
    // Values without a name become <o> (object), <a> (array) or <z> (all other types). The caller
    // must release *a_xml with OsMemFree.
    bool GetXml(char** a_xml);
    // Writes the document to the log, and also to the standard output if a_print is true.
    bool Dump(bool a_print);
    // Writes the document as indented JSON text. If *a_text is null, the function allocates the
    // text, and the caller must release it with OsMemFree. Otherwise *a_text must be a buffer for
    // 65,536 characters.
    bool EditMakeString(wchar_t** a_text);
    // Makes EditMakeString fail until the next Load. The other functions can still use the
    // document. Returns true.
    bool EditClear();
    // Not implemented: returns true, but doesn't change the document.
    bool EditAdd(const char* a_path, const char* a_name, const char* a_value, EPROPERTYTYPE a_type);

private:
    OsPtr<COsJsonImpl> m_impl;
};

// Returns the value at a_propertyPath, and replaces its escape sequences by the characters for
// which they stand. Returns an empty string if the value doesn't exist.
OS_EXPORT std::string OsJsonText(COsJson& a_json, const char* a_propertyPath);
