// Formats reports about the database and writes them to files.

#include "db/model/db_dumptext.h"

#include <cstdarg>
#include <cstdio>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

void DbAppendFormattedLine(std::string* a_text, const char* a_format, ...)
{
    char line[512];
    va_list args;
    va_start(args, a_format);
    std::vsnprintf(line, sizeof(line), a_format, args);
    va_end(args);
    a_text->append(line);
}

void DbWriteDumpFile(const char* a_fileName, const std::string& a_text)
{
    const OsTimeRecord now = OsLocalTime();
    char suffix[32];
    std::snprintf(suffix, sizeof(suffix), "_%02d%02d%02d%03d", now.hour, now.minute, now.second,
                  now.milliseconds);
    std::string name = a_fileName;
    name.insert(std::min(name.rfind('.'), name.size()), suffix);

    const std::string path = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) + ("/" + name);
    if (COsFile::WriteFile(path.c_str(), a_text.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Unable to create file...<%s>", path.c_str());
    }
}
