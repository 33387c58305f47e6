// The class COsResource, which reads and changes the resources of a library. A resource is a named
// block of data that is appended to the library file.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

// The type of a resource. All resources are texts.
enum EOSRESOURCETYPE : int { OS_RESOURCETYPE_TEXT = 1 };

// Pass this string as a_file to the functions of COsResource to use the resources of this library
// itself.
inline constexpr const char* g_osResourceLocal = "OsResourceGetLocal";

class COsResourceImpl;

// Reads and changes the resources of a library, which are named texts at the end of the library
// file. An object can open one resource at a time.
class OS_EXPORT COsResource {
public:
    COsResource();
    ~COsResource();

    // Opens the resource with the name a_name. Upper and lower case are treated alike. Returns
    // OS_STS_NOTAVAILABLE if the file has no such resource. Fails if this object already has an
    // open resource.
    EOSSTS Open(const char* a_file, const char* a_name,
                EOSRESOURCETYPE a_type = OS_RESOURCETYPE_TEXT);
    const char* GetPointer() const; // valid until Close; not terminated with a NUL
    size_t GetSize() const;
    std::string_view GetText() const; // valid until Close; without a byte-order mark
    void Close();

    // Copies the name of the first resource in a file to a_name. Returns OS_STS_NOTHING if there is
    // none. Call FindNext for the other resources.
    EOSSTS FindFirst(const char* a_file, char* a_name, size_t a_size);
    // Copies the name of the next resource to a_name. Returns OS_STS_NOTHING after the last one. If
    // FindFirst or FindNext has returned OS_STS_NOROOM, the next call returns the same name.
    EOSSTS FindNext(char* a_name, size_t a_size);
    void FindClose(); // ends the search

    // Copies the version number in the resource a_name to a_buffer. If the file has no such
    // resource, calls GetVersionInfo instead, or returns OS_STS_NOTAVAILABLE if a_noFallback is
    // true.
    static EOSSTS GetVersion(const char* a_file, char* a_buffer, size_t a_size, const char* a_name,
                             bool a_noFallback);
    // Copies the version number of a .NET assembly to a_buffer. Returns OS_STS_NOTAVAILABLE for
    // other files.
    static EOSSTS GetVersionInfo(const char* a_file, char* a_buffer, size_t a_size,
                                 bool a_reserved);
    // If a_read is true, copies the resource to a_data, and its size to *a_outSize. Returns
    // OS_STS_NOROOM if the resource is larger than a_size.
    //
    // If a_read is false, adds or replaces the resource with the a_size bytes at a_data, or deletes
    // the resource if a_size is 0.
    static EOSSTS Update(const char* a_file, const char* a_name, EOSRESOURCETYPE a_type,
                         size_t a_size, void* a_data, bool a_read, size_t* a_outSize);
    // Writes the content of a resource to the file a_output.
    static EOSSTS Dump(const char* a_file, const char* a_name, const char* a_output,
                       bool a_reserved);

private:
    friend class COsResourceImpl;
    static std::string GetPath(const char* a_file); // returns the absolute path

    OsPtr<COsResourceImpl> m_impl;
};
