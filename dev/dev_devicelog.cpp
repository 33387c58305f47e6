#include "dev/dev_devicelog.h"

#include <algorithm>

#include "os/base/os_coslog.h"
#include "os/file/os_cosfile.h"

EOSSTS DevReadLogFile(DeviceLog* a_log, uint64_t a_offset, uint64_t a_size)
{
    a_log->size = 0;
    a_log->text.clear();
    COsFile file;
    uint64_t length = 0;
    EOSSTS status = file.Open(a_log->file.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                              OS_FILESHARE_READWRITE);
    if (status == OS_STS_SUCCESS) {
        status = file.Size64(&length);
    }
    if (status == OS_STS_SUCCESS) {
        status = a_offset > length ? OS_STS_FAILED
                                   : file.SetFilePointer64(OS_FILEPOINTER_START, a_offset);
    }
    if (status == OS_STS_SUCCESS) {
        const uint64_t rest = length - a_offset;
        std::string text(a_size == 0 ? rest : std::min(a_size, rest), '\0');
        size_t read = 0;
        status = file.Read(text.data(), text.size(), &read);
        text.resize(read);
        a_log->size = read;
        a_log->text = std::move(text);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("a log can't be read...%d <%s>", status, a_log->file.c_str());
    }
    return status;
}
