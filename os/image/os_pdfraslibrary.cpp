// Loads the library that writes PDF/raster files.

#include "os/image/os_pdfraslibrary.h"

#include <cstdlib>

#include "os/config/os_coscfg.h"

static bool IsPdfrasterRequested()
{
    enum : long { ALWAYS = 1, FOR_TWAIN = 2 };
    const long wanted = COsCfg::GetLong(OS_CFGTAG_FORCE_PDF_RASTER_SUPPORTED, 0);
    const char* const protocol = std::getenv("TAV_TWAINPROTOCOL");
    return wanted == ALWAYS || (wanted == FOR_TWAIN && protocol != nullptr && *protocol != '\0');
}

OsPdfrasLibrary::OsPdfrasLibrary()
{
    if (!IsPdfrasterRequested()) {
        return;
    }
    const std::string path = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + '/' +
                             COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY) +
                             "/lib/pdfras/libpdfras_writer.so";
    if (m_file.SharedLibraryLoad(path.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("pdfras_writer not found...<%s>", path.c_str());
        return;
    }
#define OS_PDFRAS_ROW(a_name) {#a_name, reinterpret_cast<void**>(&(a_name))},
    const struct {
        const char* name;
        void** place;
    } functions[] = {OS_PDFRAS_FUNCTIONS(OS_PDFRAS_ROW)};
    m_hasAllFunctions = true;
    for (const auto& function : functions) {
        *function.place = m_file.SharedLibraryGetProc(function.name);
        m_hasAllFunctions = m_hasAllFunctions && *function.place != nullptr;
    }
    if (m_hasAllFunctions) {
        return;
    }
    OS_LOG_DEBUG("failed to load all PDF/raster writer functions...");
    for (const auto& function : functions) {
        std::string name = function.name;
        name.resize(40, '.');
        OS_LOG_DEBUG("%s%p", name.c_str(), *function.place);
    }
}
