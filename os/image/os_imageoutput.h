// The image file that is being written. What isn't finished doesn't stay.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "os/file/os_cosfile.h"

class OsImageOutput {
public:
    ~OsImageOutput(); // takes back what was written since Create or Append, unless it was finished

    // A file can't become its own source: a_input stays as it is then.
    bool Create(const std::string& a_name, const std::string& a_input);
    bool Append(const std::string& a_name, const std::string& a_input);
    bool Put(std::string_view a_bytes);
    bool MoveTo(uint64_t a_place);
    bool Finish();
    bool HasFailed() const { return m_hasFailed; } // to write: the disk is full, or broken

    uint64_t Size();
    COsFile& File() { return m_file; }
    uint64_t OldSize() const { return m_oldSize; } // of a file to which pages are appended

private:
    bool Open(const std::string& a_name, EOSFILEOPEN a_open, const std::string& a_input);

    COsFile m_file;
    std::string m_name;
    bool m_isNew = false;
    uint64_t m_oldSize = 0; // of one that isn't
    bool m_isPending = false;
    bool m_hasFailed = false;
};
