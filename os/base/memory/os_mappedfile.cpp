// Maps files for reading.

#include "os/base/memory/os_mappedfile.h"

#include <cstdint>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include "os/base/os_fd.h"

OsMappedFile::OsMappedFile(const char* a_path, bool a_inOneGo)
{
    const OsFd file(open(a_path, O_RDONLY | O_CLOEXEC));
    struct stat state = {};
    if (!file || fstat(file.Get(), &state) != 0 || !S_ISREG(state.st_mode)) {
        return;
    }
    const size_t size = static_cast<size_t>(state.st_size);
    if (static_cast<uint64_t>(state.st_size) != size) {
        return; // too large for this process
    }
    if (size > 0) {
        const int flags = MAP_PRIVATE | (a_inOneGo ? MAP_POPULATE : 0);
        void* const pages = mmap(nullptr, size, PROT_READ, flags, file.Get(), 0);
        if (pages == MAP_FAILED) {
            return;
        }
        m_content = {static_cast<const char*>(pages), size};
    }
    m_isThere = true;
}

OsMappedFile::~OsMappedFile()
{
    if (!m_content.empty()) {
        munmap(const_cast<char*>(m_content.data()), m_content.size());
    }
}
