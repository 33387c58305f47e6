// Helpers that make the encoder for PDF pages available to a test.

#pragma once

#include <filesystem>
#include <tuple>

#include "os/config/os_coscfg.h"
#include "os/start/os_coscfgroots.h"

// Allows image objects that are created afterwards to write PDF pages. The encoder must be
// installed.
inline void AllowPdfPages()
{
    std::ignore =
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PDF_RASTER_SUPPORTED, "1");
}

// Links the encoder into the installed tree of the test, and allows PDF pages.
inline void InstallPdfEncoder()
{
    namespace fs = std::filesystem;
    const fs::path library = fs::path(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) /
                             COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY) / "lib";
    fs::create_directories(library);
    fs::create_symlink(fs::path(OsGetOwnLibraryPath()).parent_path() / "pdfras",
                       library / "pdfras");
    AllowPdfPages();
}
