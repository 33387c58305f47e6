#include "os/network/os_pcid.h"

#include <cstring>

#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

static bool IsGuid(const char* a_text)
{
    GUID guid;
    return COsString::StrToGuid(&guid, a_text, false);
}

static std::string CreateGuid()
{
    char id[64] = "";
    COsString::StrCreateGuid(id, sizeof id, nullptr, false);
    return id;
}

std::string OsComputerIdPath() { return OsScannerServiceFilePath("filters", "pcid.txt"); }

// If a_file already contains the identifier of this computer, returns it in *a_id. Otherwise writes
// *a_id to a_file. The file is locked, so that other processes wait until the identifier is
// complete.
static EOSSTS ReadOrCreateId(const std::string& a_file, std::string* a_id)
{
    COsFile file;
    EOSSTS status = file.Open(a_file.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE,
                              OS_FILESHARE_READWRITE);
    if (status == OS_STS_SUCCESS) {
        status = file.Lock(0, 1, 5000, "pcid", true, false);
    }
    char found[64] = "";
    size_t length = 0;
    if (status != OS_STS_SUCCESS ||
        (status = file.Read(found, sizeof found - 1, &length)) != OS_STS_SUCCESS) {
        return status;
    }
    if (IsGuid(found)) {
        *a_id = found;
        return OS_STS_SUCCESS;
    }
    if (length > 0) {
        OS_LOG_ERROR("Bad pcid (we'll try to make a new one)...<%s>", found);
    }
    if ((status = file.SetFilePointer(OS_FILEPOINTER_START, 0)) != OS_STS_SUCCESS ||
        (status = file.SetEndOfFile()) != OS_STS_SUCCESS) {
        return status;
    }
    return file.Write(a_id->data(), a_id->size(), &length);
}

std::string OsComputerId(const std::string& a_path)
{
    char found[64] = "";
    char* text = found;
    // First try to read the file without opening it for writing, because some users have no right
    // to write it.
    if (COsFile::ReadFile(a_path.c_str(), &text, true, sizeof found) == OS_STS_SUCCESS &&
        IsGuid(found)) {
        return found;
    }
    static const std::string s_processId =
        CreateGuid(); // used by this process if no id can be stored
    std::string id = s_processId;
    if (ReadOrCreateId(a_path, &id) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsFileWriteFile failed...<%s>", a_path.c_str());
    }
    return id;
}
