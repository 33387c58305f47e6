// OsMappedFile, a file that is mapped into memory for reading.

#pragma once

#include <fcntl.h>
#include <string_view>

#include "os/base/os_openfile.h"

// The content of a file. If the file doesn't exist or can't be read, the object is false and the
// content is empty. That isn't logged, because files can be deleted at any time.
class OsMappedFile {
public:
    // With a_isReadAtOnce = true, the complete file is read immediately. This is faster if all of
    // the content is needed.
    explicit OsMappedFile(const char* a_path, bool a_isReadAtOnce = false)
        : OsMappedFile(OsOpenFile(a_path, O_RDONLY), a_isReadAtOnce)
    {
    }
    explicit OsMappedFile(const OsFd& a_file, bool a_isReadAtOnce = false);
    ~OsMappedFile();
    OsMappedFile(const OsMappedFile&) = delete;
    OsMappedFile& operator=(const OsMappedFile&) = delete;

    explicit operator bool() const { return m_isMapped; }
    // Returns the content, without a terminating NUL. It is valid as long as this object exists.
    std::string_view GetContent() const { return m_content; }
    // Reads a part of the content of a mapped file immediately. This is faster if all of that part
    // is needed.
    static void ReadAhead(std::string_view a_part);

private:
    std::string_view m_content;
    bool m_isMapped = false;
};
