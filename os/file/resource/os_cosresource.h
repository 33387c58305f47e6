// COsResource: the resources appended to a library file, read in place.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

enum EOSRESOURCETYPE : int { OS_RESOURCETYPE_TEXT = 1 };

// The file name that means this library.
inline constexpr const char* g_osResourceLocal = "OsResourceGetLocal";

class COsResourceImpl;

class OS_EXPORT COsResource {
public:
    COsResource();
    ~COsResource();

    EOSSTS Open(const char* a_file, const char* a_name,
                EOSRESOURCETYPE a_type = OS_RESOURCETYPE_TEXT);
    const char* GetPointer() const; // valid until Close, not terminated
    size_t GetSize() const;
    std::string_view GetText() const; // without a byte-order mark
    void Close();

    EOSSTS FindFirst(const char* a_file, char* a_name, size_t a_size);
    EOSSTS FindNext(char* a_name, size_t a_size);
    void FindClose();

    static EOSSTS GetVersion(const char* a_file, char* a_buffer, size_t a_size, const char* a_name,
                             bool a_noFallback);
    static EOSSTS GetVersionInfo(const char* a_file, char* a_buffer, size_t a_size,
                                 bool a_reserved);
    // Reads a resource, or adds, replaces or (size 0) removes one.
    static EOSSTS Update(const char* a_file, const char* a_name, EOSRESOURCETYPE a_type,
                         size_t a_size, void* a_data, bool a_read, size_t* a_outSize);
    static EOSSTS Dump(const char* a_file, const char* a_name, const char* a_output,
                       bool a_reserved);

private:
    friend class COsResourceImpl;
    static std::string GetPath(const char* a_file); // the full one

    OsPtr<COsResourceImpl> m_impl;
};
