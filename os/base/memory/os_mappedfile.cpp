// Maps files into memory for reading.

#include "os/base/memory/os_mappedfile.h"

#include <cstdint>
#include <sys/mman.h>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

OsMappedFile::OsMappedFile(const OsFd& a_file, bool a_isReadAtOnce)
{
    struct stat state = {};
    if (!a_file || fstat(a_file.Get(), &state) != 0 || !S_ISREG(state.st_mode)) {
        return;
    }
    const size_t size = static_cast<size_t>(state.st_size);
    if (static_cast<uint64_t>(state.st_size) != size) {
        return; // the file is too large for the address space
    }
    if (size > 0) {
        const int flags = MAP_PRIVATE | (a_isReadAtOnce ? MAP_POPULATE : 0);
        void* const pages = mmap(nullptr, size, PROT_READ, flags, a_file.Get(), 0);
        if (pages == MAP_FAILED) {
            return;
        }
        m_content = {static_cast<const char*>(pages), size};
    }
    m_isMapped = true;
}

OsMappedFile::~OsMappedFile()
{
    if (!m_content.empty()) {
        munmap(const_cast<char*>(m_content.data()), m_content.size());
    }
}

// Ignores a failure: older kernels don't support MADV_POPULATE_READ. They read each page when it is
// accessed for the first time.
void OsMappedFile::ReadAhead(std::string_view a_part)
{
    const auto page = static_cast<uintptr_t>(sysconf(_SC_PAGESIZE));
    const auto begin = reinterpret_cast<uintptr_t>(a_part.data());
    const uintptr_t start = begin - begin % page;
    std::ignore =
        madvise(reinterpret_cast<void*>(start), begin + a_part.size() - start, MADV_POPULATE_READ);
}
