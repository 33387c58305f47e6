// Writes reports about events and mutexes into the log folder.

#include "os/process/os_cossyncdump.h"

#include <atomic>
#include <cstdio>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

namespace {

constexpr const char* s_lineEnd = "\r\n";

template <class... Args>
std::string Print(const char* a_format, Args... a_args)
{
    char text[1024];
    std::snprintf(text, sizeof(text), a_format, a_args...);
    return text;
}

// Returns a line with a_name, dots up to a_column, and a_value.
std::string FormatRow(const std::string& a_name, size_t a_column, const std::string& a_value)
{
    const size_t dots = a_name.size() < a_column ? a_column - a_name.size() : 0;
    return a_name + std::string(dots, '.') + a_value + s_lineEnd;
}

std::string FormatRow(const std::string& a_name, size_t a_column, uint64_t a_value)
{
    return FormatRow(a_name, a_column, std::to_string(a_value));
}

std::string FormatTitle(const std::string& a_text, size_t a_width)
{
    return a_text + s_lineEnd + std::string(a_width, '~') + s_lineEnd;
}

void Write(const std::string& a_fileName, const std::string& a_text)
{
    const std::string path =
        std::string(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)) + "/" + a_fileName;
    if (COsFile::WriteFile(path.c_str(), a_text.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("sync>>> unable to dump ossync.txt file...<%s>", path.c_str());
    }
}

struct Field {
    const char* record; // title of the record; null: same record as in the row above
    size_t recordSize;
    const char* name;
    size_t offset;
    size_t size;
    size_t count;
};

#define RECORD(a_type, a_title) a_title, sizeof(a_type)
#define MORE nullptr, 0
#define FIELD(a_type, a_field, a_name) a_name, offsetof(a_type, a_field), sizeof(a_type::a_field), 1
constexpr size_t s_privateOffset = offsetof(OsSyncGroup, mutex);
constexpr size_t s_waitOffset = offsetof(OsSyncGroup, changes) - s_privateOffset;
constexpr Field s_fields[] = {
    {RECORD(OsSyncObject, "OsSyncObject"), FIELD(OsSyncObject, mode, "u64OsSyncMode")},
    {MORE, FIELD(OsSyncObject, pid, "u64Pid")},
    {MORE, FIELD(OsSyncObject, tid, "u64Tid")},
    {MORE, FIELD(OsSyncObject, object, "u64Object")},
    {MORE, FIELD(OsSyncObject, flagIndex, "u64FlagIndex")},
    {RECORD(OsSyncFlag, "OsSyncFlag"), FIELD(OsSyncFlag, type, "u64OsSyncType")},
    {MORE, FIELD(OsSyncFlag, name, "szName")},
    {MORE, FIELD(OsSyncFlag, referenceCount, "u64ReferenceCount")},
    {MORE, FIELD(OsSyncFlag, condition, "vi64Condition")},
    {MORE, FIELD(OsSyncFlag, manualReset, "vi64ManualReset")},
    {MORE, FIELD(OsSyncFlag, mutex, "vu64Mutex")},
    {"OsSyncPublic", s_privateOffset, FIELD(OsSyncGroup, size, "u64Size")},
    {MORE, FIELD(OsSyncGroup, structure, "u64OsSyncStruct")},
    {MORE, "aossyncobject", offsetof(OsSyncGroup, objects), sizeof(OsSyncGroup::objects),
     OsSyncGroup::ms_maxObjects},
    {MORE, "aossyncflag", offsetof(OsSyncGroup, flags), sizeof(OsSyncGroup::flags),
     OsSyncGroup::ms_maxFlags},
    {"OsSyncPrivate", sizeof(OsSyncGroup) - s_privateOffset, "pthreadmutext", 0, s_waitOffset, 1},
    {MORE, "pthreadcondt", s_waitOffset, s_waitOffset, 1},
    {RECORD(OsSyncGroup, "OsSyncGroup"), "ossyncpublic", 0, s_privateOffset, 1},
    {MORE, "ossyncprivate", s_privateOffset, sizeof(OsSyncGroup) - s_privateOffset, 1},
};
#undef FIELD
#undef MORE
#undef RECORD

template <class T>
bool IsEntryUsed(const T& a_record)
{
    static constexpr T empty{};
    return std::memcmp(&a_record, &empty, sizeof(T)) != 0;
}

const char* GetModeName(uint64_t a_mode)
{
    constexpr const char* names[] = {"Undefined", "Create", "Open", "Last"};
    return names[a_mode < std::size(names) ? a_mode : 0];
}

const char* GetStructureName(uint64_t a_structure)
{
    constexpr const char* names[] = {"Undefined", "Unnamed", "Named", "Group", "Last"};
    return names[a_structure < std::size(names) ? a_structure : 0];
}

std::string FormatObjects(const OsSyncGroup& a_group)
{
    constexpr size_t column = 23;
    std::string text;
    for (unsigned i = 0; i < OsSyncGroup::ms_maxObjects; ++i) {
        const OsSyncObject& object = a_group.objects[i];
        if (IsEntryUsed(object)) {
            const std::string number = Print("%02u ", i);
            text += FormatRow(number + "u64OsSyncMode", column, GetModeName(object.mode)) +
                    FormatRow(number + "u64Pid", column, object.pid) +
                    FormatRow(number + "u64Tid", column, object.tid) +
                    FormatRow(number + "u64Object", column, object.object) +
                    FormatRow(number + "u64FlagIndex", column, object.flagIndex) + s_lineEnd;
        }
    }
    return text;
}

std::string FormatFlags(const OsSyncGroup& a_group)
{
    constexpr size_t column = 23;
    std::string text;
    for (unsigned i = 0; i < OsSyncGroup::ms_maxFlags; ++i) {
        const OsSyncFlag& flag = a_group.flags[i];
        if (IsEntryUsed(flag)) {
            const std::string number = Print("%02u ", i);
            text += FormatRow(number + "u64OsSyncType", column, OsSyncGetTypeName(flag.type)) +
                    FormatRow(number + "szName", column, flag.name) +
                    FormatRow(number + "u64ReferenceCount", column, flag.referenceCount) +
                    FormatRow(number + "vi64Condition", column, flag.condition) +
                    FormatRow(number + "vi64ManualReset", column, flag.manualReset) +
                    FormatRow(number + "vu64Mutex", column, flag.mutex) + s_lineEnd;
        }
    }
    return text;
}

std::string FormatHexBytes(const OsSyncGroup& a_group, size_t a_offset)
{
    std::string text;
    for (size_t i = 0; i < s_waitOffset; ++i) {
        text += Print("%02x ", reinterpret_cast<const unsigned char*>(&a_group)[a_offset + i]);
    }
    return text + s_lineEnd;
}

} // namespace

const char* OsSyncGetTypeName(uint64_t a_type)
{
    constexpr const char* names[] = {"Undefined", "Event", "Mutex", "Last"};
    return names[a_type < std::size(names) ? a_type : 0];
}

void OsSyncWriteLayoutFile()
{
    std::string text;
    for (const Field& field : s_fields) {
        if (field.record != nullptr) {
            text += text.empty() ? "" : s_lineEnd;
            text += FormatTitle(Print("%s(%zu)", field.record, field.recordSize), 32);
        }
        std::string value = Print("%5zu %5zu", field.offset, field.size);
        if (field.count > 1) {
            value += Print(" [%zu][%zu]", field.count, field.size / field.count);
        }
        text += FormatRow(field.name, 21, value);
    }
    Write("ossync.txt", text + s_lineEnd);
}

void OsSyncWriteGroupReport(const OsSyncGroup* a_group, const std::string& a_groupPath,
                            const char* a_fileNamePart)
{
    static std::atomic<unsigned> s_reports{0};
    const std::string tag = a_fileNamePart == nullptr || *a_fileNamePart == '\0'
                                ? ""
                                : std::string("_") + a_fileNamePart;
    const std::string name = Print("ossync%03u", ++s_reports) + tag + ".txt";
    if (a_group == nullptr) {
        Write(name, std::string("We don't have a pointer to a group object...") + s_lineEnd);
        return;
    }
    constexpr size_t column = 23;
    constexpr size_t width = 48;
    Write(name, FormatTitle("OsSyncPublic(" + a_groupPath + ")", width) +
                    FormatRow("u64Size", column, a_group->size) +
                    FormatRow("u64OsSyncStruct", column, GetStructureName(a_group->structure)) +
                    s_lineEnd + FormatTitle("OsSyncObject", width) + FormatObjects(*a_group) +
                    FormatTitle("OsSyncFlag", width) + FormatFlags(*a_group) +
                    FormatTitle("OsSyncPrivate", width) +
                    FormatRow("pthreadmutext", column, FormatHexBytes(*a_group, s_privateOffset)) +
                    FormatRow("pthreadcondt", column,
                              FormatHexBytes(*a_group, s_privateOffset + s_waitOffset)));
}
