// OsImageOutput: an image file that is being written. Incomplete changes are undone.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "os/file/os_cosfile.h"

class OsImageOutput {
public:
    // Unless Finish has succeeded, deletes the file that Create has created, or removes the data
    // that was added to an existing file.
    ~OsImageOutput();

    // Creates a file. Fails if a_path is the same file as a_inputPath, the file with the image
    // data. In a shared folder, only the user of this process can access the new file.
    bool Create(const std::string& a_path, const std::string& a_inputPath);
    // Opens an existing file to add data to it. Fails if a_path is the same file as a_inputPath,
    // the file with the image data.
    bool Append(const std::string& a_path, const std::string& a_inputPath);
    bool WriteBytes(std::string_view a_bytes);
    // Sets the position at which the next WriteBytes writes.
    bool SetPosition(uint64_t a_offset);
    // Closes the file, which is then complete.
    bool Finish();
    // Returns true if WriteBytes has failed, for example because the disk is full.
    bool HasWriteFailed() const { return m_hasFailed; }

    // Returns the current size of the file in bytes.
    uint64_t Size();
    COsFile& File() { return m_file; }
    uint64_t GetOriginalSize() const { return m_originalSize; } // size of the file before Append

private:
    bool Open(const std::string& a_path, EOSFILEOPEN a_open, const std::string& a_inputPath);

    COsFile m_file;
    std::string m_path;
    bool m_isNew = false;
    uint64_t m_originalSize = 0; // size of the file before Append
    // True from Create or Append until Finish has succeeded. If this is still true in the
    // destructor, the destructor undoes the changes.
    bool m_isUnfinished = false;
    bool m_hasFailed = false;
};
