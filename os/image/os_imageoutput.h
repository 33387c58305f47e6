// OsImageOutput: an image file that is being written. Incomplete changes are undone.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "os/file/os_cosfile.h"

class OsImageOutput {
public:
    // Undoes all changes since Create or Append, unless Finish has succeeded: deletes a new file,
    // or removes the appended data.
    ~OsImageOutput();

    // Create creates a file, and Append opens a file to add data to it. a_input is the file with
    // the image data. If a_name is the same file, the functions fail, so that the image data aren't
    // overwritten.
    bool Create(const std::string& a_name, const std::string& a_input);
    bool Append(const std::string& a_name, const std::string& a_input);
    bool Put(std::string_view a_bytes);
    // Sets the position at which the next Put writes.
    bool MoveTo(uint64_t a_place);
    // Closes the file, which is then complete.
    bool Finish();
    // Returns true if Put has failed, for example because the disk is full.
    bool HasFailed() const { return m_hasFailed; }

    // Returns the current size of the file in bytes.
    uint64_t Size();
    COsFile& File() { return m_file; }
    uint64_t OldSize() const { return m_oldSize; } // size of the file before Append

private:
    bool Open(const std::string& a_name, EOSFILEOPEN a_open, const std::string& a_input);

    COsFile m_file;
    std::string m_name;
    bool m_isNew = false;
    uint64_t m_oldSize = 0; // size of the file before Append
    // True from Create or Append until Finish: the destructor must undo the changes.
    bool m_isPending = false;
    bool m_hasFailed = false;
};
