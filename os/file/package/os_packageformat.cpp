// Reads and writes the headers and entries of packages. All numbers are little-endian.

#include "os/file/package/os_packageformat.h"

#include <algorithm>
#include <cstring>

#include "os/base/os_bytes.h"

namespace {

constexpr std::string_view s_tag = "TAVPKG01";

// The positions of the fields in an entry, in bytes.
constexpr size_t s_sizeAt = 0;
constexpr size_t s_nameAt = 8;
constexpr size_t s_typeAt = 264;
constexpr size_t s_accessAt = 268;
constexpr size_t s_accessedAt = 272;
constexpr size_t s_modifiedAt = 288;

// The fields of a time in an entry, in their order. Each has 16 bits.
constexpr uint16_t OsTimeRecord::*s_timeFields[] = {
    &OsTimeRecord::year,   &OsTimeRecord::month,        &OsTimeRecord::dayOfWeek,
    &OsTimeRecord::day,    &OsTimeRecord::hour,         &OsTimeRecord::minute,
    &OsTimeRecord::second, &OsTimeRecord::milliseconds,
};

void WriteTime(uint8_t* a_to, const OsTimeRecord& a_time)
{
    for (const auto field : s_timeFields) {
        OsWriteLittleEndian<uint16_t>(a_to, a_time.*field);
        a_to += sizeof(uint16_t);
    }
}

OsTimeRecord ReadTime(const uint8_t* a_from)
{
    OsTimeRecord time = {};
    for (const auto field : s_timeFields) {
        time.*field = OsReadLittleEndian<uint16_t>(a_from);
        a_from += sizeof(uint16_t);
    }
    return time;
}

} // namespace

EOSSTS OsWritePackageHeader(COsFile& a_package, uint64_t a_uncompressedBytes)
{
    uint8_t bytes[OsPackageHeader::ms_size];
    std::copy(s_tag.begin(), s_tag.end(), bytes);
    OsWriteLittleEndian<uint32_t>(bytes + 8, OsPackageHeader::ms_size);
    OsWriteLittleEndian<uint32_t>(bytes + 12, OsPackageEntry::ms_size);
    OsWriteLittleEndian<uint64_t>(bytes + 16, a_uncompressedBytes);
    return a_package.Write(bytes, sizeof(bytes), nullptr);
}

EOSSTS OsWritePackageEntryHeader(COsFile& a_package, const OsPackageEntry& a_entry)
{
    uint8_t bytes[OsPackageEntry::ms_size] = {};
    OsWriteLittleEndian<uint64_t>(bytes + s_sizeAt, a_entry.size);
    a_entry.name.copy(reinterpret_cast<char*>(bytes) + s_nameAt, OsPackageEntry::ms_maxNameLength);
    OsWriteLittleEndian<uint32_t>(bytes + s_typeAt, a_entry.type);
    OsWriteLittleEndian<uint32_t>(bytes + s_accessAt, static_cast<uint32_t>(a_entry.access));
    WriteTime(bytes + s_accessedAt, a_entry.accessed);
    WriteTime(bytes + s_modifiedAt, a_entry.modified);
    return a_package.Write(bytes, sizeof(bytes), nullptr);
}

EOSSTS OsPackageReader::ReadHeader()
{
    uint8_t bytes[OsPackageHeader::ms_size] = {};
    if (m_package.Size64(&m_size) != OS_STS_SUCCESS ||
        m_package.SetFilePointer64(OS_FILEPOINTER_START, 0) != OS_STS_SUCCESS ||
        m_package.Read(bytes, sizeof(bytes), nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Read failed...<%s>", m_package.GetName().c_str());
        return OS_STS_FAILED;
    }
    m_header = {OsReadLittleEndian<uint32_t>(bytes + 8), OsReadLittleEndian<uint32_t>(bytes + 12),
                OsReadLittleEndian<uint64_t>(bytes + 16)};
    m_nextEntryOffset = m_header.headerSize;
    // Later versions may have added fields at the end of the header and the entries.
    if (!std::equal(s_tag.begin(), s_tag.end(), bytes) ||
        m_nextEntryOffset < OsPackageHeader::ms_size || m_nextEntryOffset > m_size ||
        m_header.entrySize < OsPackageEntry::ms_size) {
        OS_LOG_ERROR("Not a package file...<%s>", m_package.GetName().c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsPackageReader::ReadNextEntryHeader(OsPackageEntry* a_entry)
{
    if (m_nextEntryOffset == m_size) {
        return OS_STS_NOTHING;
    }
    uint8_t bytes[OsPackageEntry::ms_size] = {};
    m_entryOffset = m_nextEntryOffset;
    const uint64_t content = m_entryOffset + m_header.entrySize;
    const bool isWhole =
        content <= m_size &&
        m_package.SetFilePointer64(OS_FILEPOINTER_START, m_entryOffset) == OS_STS_SUCCESS &&
        m_package.Read(bytes, sizeof(bytes), nullptr) == OS_STS_SUCCESS &&
        m_package.SetFilePointer64(OS_FILEPOINTER_START, content) == OS_STS_SUCCESS;
    a_entry->size = OsReadLittleEndian<uint64_t>(bytes + s_sizeAt);
    if (!isWhole || a_entry->size > m_size - content) {
        OS_LOG_ERROR("Error reading chunk...<%s>", m_package.GetName().c_str());
        return OS_STS_FAILED;
    }
    const char* const name = reinterpret_cast<const char*>(bytes) + s_nameAt;
    a_entry->name.assign(name, strnlen(name, OsPackageEntry::ms_maxNameLength));
    a_entry->type = static_cast<EOSFILETYPE>(OsReadLittleEndian<uint32_t>(bytes + s_typeAt));
    a_entry->access = static_cast<EOSFILEACCESS>(OsReadLittleEndian<uint32_t>(bytes + s_accessAt));
    a_entry->accessed = ReadTime(bytes + s_accessedAt);
    a_entry->modified = ReadTime(bytes + s_modifiedAt);
    m_nextEntryOffset = content + a_entry->size;
    return OS_STS_SUCCESS;
}
