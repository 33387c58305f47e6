// A whole file in memory, for reading.

#pragma once

#include <string_view>

// Files that come and go are an ordinary thing: a missing one leaves the object empty, without
// a word in the log.
class OsMappedFile {
public:
    // Who reads all of it anyway gets it faster in one go.
    explicit OsMappedFile(const char* a_path, bool a_inOneGo = false);
    ~OsMappedFile();
    OsMappedFile(const OsMappedFile&) = delete;
    OsMappedFile& operator=(const OsMappedFile&) = delete;

    explicit operator bool() const { return m_isThere; }
    // Not terminated. An empty file has an empty one.
    std::string_view GetContent() const { return m_content; }
    // The same for who reads all of a part.
    static void ReadAhead(std::string_view a_part);

private:
    std::string_view m_content;
    bool m_isThere = false;
};
