// The part of COsFileImpl that loads a shared library and finds functions in it.

#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <cstdlib>
#include <dlfcn.h>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_environment.h"

// Returns the linker symbol for a name such as "Class_Function" or "Scope::Class_Function". The
// symbol is that of the member function Class::Class_Function, whose only parameter is a pointer to
// the class a_parameter. Returns an empty string if the function name contains no underscore.
static std::string MangleHandler(const std::string& a_name, const std::string& a_parameter)
{
    const auto part = [](const std::string& a_text) {
        return std::to_string(a_text.size()) + a_text;
    };
    const size_t colons = a_name.find("::");
    const bool hasScope = colons != std::string::npos;
    const std::string function = hasScope ? a_name.substr(colons + 2) : a_name;
    const size_t underscore = function.find('_');
    if (underscore == std::string::npos) {
        OS_LOG_SEVERE("Badly constructed szProcedure...<%s>", a_name.c_str());
        return {};
    }
    return "_ZN" + (hasScope ? part(a_name.substr(0, colons)) : "") +
           part(function.substr(0, underscore)) + part(function) + "EP" + part(a_parameter);
}

// Like MangleHandler, but for the simulator. The functions that create and destroy the simulator
// aren't members of a class.
static std::string MangleSimulator(const std::string& a_name)
{
    const size_t colons = a_name.find("::");
    const size_t underscore = a_name.find('_', colons == std::string::npos ? 0 : colons + 2);
    const std::string action = underscore == std::string::npos ? "" : a_name.substr(underscore);
    if (action == "_Create") {
        return "_Z18CSimTolvane_CreateP11SimCallback";
    }
    if (action == "_Destroy") {
        return "_Z19CSimTolvane_DestroyP11SimCallback";
    }
    return MangleHandler(a_name, "SimCallback");
}

void* COsFileImpl::GetProcedure(const char* a_procedure, void* a_module,
                                EOSFILEMANGLE a_mangle) const
{
    if (a_procedure == nullptr) {
        OS_LOG_ERROR("a_szProcedure is NULL...");
        return nullptr;
    }
    const bool isOwn = a_module == COsFile::ms_ownLibrary;
    if (isOwn && m_library == nullptr) {
        OS_LOG_ERROR("Must open a library first...");
        return nullptr;
    }
    void* const library = isOwn ? m_library : a_module;
    std::string symbol;
    switch (a_mangle) {
    case OS_FILEMANGLE_NONE:
        return dlsym(library, a_procedure);
    case OS_FILEMANGLE_XML:
        symbol = MangleHandler(a_procedure, "OsXmlCallback");
        break;
    case OS_FILEMANGLE_SIMULATOR:
        symbol = MangleSimulator(a_procedure);
        break;
    default:
        OS_LOG_SEVERE("Unrecognized %d...", a_mangle);
        break;
    }
    if (symbol.empty()) {
        return nullptr;
    }
    void* const address = dlsym(library, symbol.c_str());
    if (address == nullptr) {
        OS_LOG_SEVERE("dlsym failed...<%s>", symbol.c_str());
    }
    return address;
}

namespace {

// Sets the environment variable from which a library that is being loaded reads the arguments for
// its OS services. While this object exists, no other thread can change the variable.
class PublishedArguments {
public:
    PublishedArguments() { COsCfg::OsCfgServicesArgumentsSetAndLock(true); }
    ~PublishedArguments() { COsCfg::OsCfgServicesArgumentsSetAndLock(false); }
    PublishedArguments(const PublishedArguments&) = delete;
    PublishedArguments& operator=(const PublishedArguments&) = delete;
};

} // namespace

// Returns the path for dlopen(). Appends ".so" if the file name has no extension. Prepends "./" to
// a relative path, because dlopen() would otherwise search the system folders for a plain name.
static std::string LibraryPath(const std::string& a_name)
{
    const std::string last = a_name.substr(a_name.rfind('/') + 1); // npos + 1 is 0
    const bool hasExtension =
        last.find(".so") != std::string::npos || last.find(".ds") != std::string::npos;
    return (a_name.starts_with('/') ? "" : "./") + a_name + (hasExtension ? "" : ".so");
}

static void* OpenLibrary(const std::string& a_path, EOSFILEOPEN a_mode)
{
    if (a_mode == OS_FILEOPEN_EXISTING) {
        OS_LOG_DEBUG("dlopen(%s) - existing", a_path.c_str());
        return dlopen(a_path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    }
    const PublishedArguments arguments;
    OS_LOG_DEBUG("dlopen(%s) - new", a_path.c_str());
    return dlopen(a_path.c_str(), RTLD_LAZY | RTLD_LOCAL);
}

// Loads the library under its alternate name. If a_flags contains OS_SHAREFLAG_ALTSEARCH,
// LD_LIBRARY_PATH contains the folder of the library while it is being loaded.
EOSSTS COsFileImpl::LoadAlternate(const std::string& a_name, EOSFILEOPEN a_mode, unsigned a_flags)
{
    const size_t slash = a_name.rfind('/');
    const bool needsFolder =
        a_mode == OS_FILEOPEN_CREATE && (a_flags & OS_SHAREFLAG_ALTSEARCH) != 0;
    if (!needsFolder) {
        return LoadLibrary(a_name.c_str(), a_mode, nullptr, 0);
    }
    const OsTemporaryVariable folder("LD_LIBRARY_PATH",
                                     slash == std::string::npos ? "." : a_name.substr(0, slash));
    return LoadLibrary(a_name.c_str(), a_mode, nullptr, 0);
}

EOSSTS COsFileImpl::LoadLibrary(const char* a_name, EOSFILEOPEN a_mode, const char* a_alternate,
                                unsigned a_flags)
{
    OS_LOG_DEBUG("SharedLibraryLoad(%s,%d,%s,0x%x)", OsStrOr(a_name), a_mode, OsStrOr(a_alternate),
                 a_flags);
    if (a_alternate != nullptr && a_alternate[0] != '+') {
        OS_LOG_SEVERE("Alternate library must started with + sign");
        return OS_STS_FAILED;
    }
    if (a_name == nullptr) {
        OS_LOG_SEVERE("a_szLibrary is NULL...");
        return OS_STS_BADARGUMENT;
    }
    if (a_mode != OS_FILEOPEN_CREATE && a_mode != OS_FILEOPEN_EXISTING) {
        OS_LOG_ERROR("Unrecognized a_eosfileopen...%d", a_mode);
        return OS_STS_BADARGUMENT;
    }
    FreeLibrary();
    const std::string path = LibraryPath(a_name);
    m_library = OpenLibrary(path, a_mode);
    if (m_library != nullptr) {
        OS_LOG_DEBUG("dlopen succeeded...<%s>", path.c_str());
        OS_LOG_DEBUG("SharedLibrary: load %p <%s>", m_library, path.c_str());
        return OS_STS_SUCCESS;
    }
    if (a_alternate != nullptr) {
        return LoadAlternate(std::string(a_name) + (a_alternate + 1), a_mode, a_flags);
    }
    if (a_mode == OS_FILEOPEN_CREATE) {
        const char* const reason = dlerror();
        OS_LOG_DEBUG("dlopen failed...<%s>", path.c_str());
        // A missing file isn't logged as an error, because callers may try several folders, and
        // some libraries don't exist for every computer.
        if (OsIsThere(path)) {
            OS_LOG_ERROR("<%s>", OsStrOr(reason));
        } else {
            OS_LOG_DEBUG("<%s>", OsStrOr(reason));
        }
    }
    errno = 0;
    return OS_STS_FAILED;
}

void COsFileImpl::FreeLibrary()
{
    if (m_library != nullptr) {
        OS_LOG_DEBUG("SharedLibrary: free %p", m_library);
        dlclose(std::exchange(m_library, nullptr));
    }
}

bool COsFile::SharedLibraryExists(const char* a_name)
try {
    if (a_name == nullptr || a_name[0] == '\0') {
        OS_LOG_SEVERE("a_szFilename is %s...", a_name == nullptr ? "null" : "empty");
        return false;
    }
    std::string path = a_name;
    if (path.find(".so") != std::string::npos) {
        OS_LOG_SEVERE("badly formed name (don't include the extension!)...");
    }
    path += ".so";
    PathNormalize(path.data(), '/');
    return Exists(path.c_str());
}
OS_CATCH(false)
