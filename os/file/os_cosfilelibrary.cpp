// The part of COsFileImpl that loads a shared library and finds functions in it.

#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <cstdlib>
#include <dlfcn.h>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_environment.h"

// Returns the linker symbol of a member function with one parameter, a pointer to a_parameterClass.
// The function's name begins with the name of its class: "COsFile_Open" stands for
// COsFile::COsFile_Open.
static std::string MangleHandlerName(const std::string& a_functionName,
                                     const std::string& a_parameterClass)
{
    const auto part = [](const std::string& a_text) {
        return std::to_string(a_text.size()) + a_text;
    };
    const size_t colons = a_functionName.find("::");
    const bool hasScope = colons != std::string::npos;
    const std::string function = hasScope ? a_functionName.substr(colons + 2) : a_functionName;
    const size_t underscore = function.find('_');
    if (underscore == std::string::npos) {
        OS_LOG_SEVERE("Badly constructed szProcedure...<%s>", a_functionName.c_str());
        return {};
    }
    return "_ZN" + (hasScope ? part(a_functionName.substr(0, colons)) : "") +
           part(function.substr(0, underscore)) + part(function) + "EP" + part(a_parameterClass);
}

// Returns the linker symbol of a function of the simulator. The function "Create" of any class is
// always CSimTolvane_Create, and "Destroy" is CSimTolvane_Destroy.
static std::string MangleSimulatorFunctionName(const std::string& a_functionName)
{
    const size_t colons = a_functionName.find("::");
    const size_t underscore =
        a_functionName.find('_', colons == std::string::npos ? 0 : colons + 2);
    const std::string action =
        underscore == std::string::npos ? "" : a_functionName.substr(underscore);
    if (action == "_Create") {
        return "_Z18CSimTolvane_CreateP11SimCallback";
    }
    if (action == "_Destroy") {
        return "_Z19CSimTolvane_DestroyP11SimCallback";
    }
    return MangleHandlerName(a_functionName, "SimCallback");
}

void* COsFileImpl::FindLibraryFunction(const char* a_functionName, void* a_libraryHandle,
                                       EOSFILEMANGLE a_mangle) const
{
    if (a_functionName == nullptr) {
        OS_LOG_ERROR("a_szProcedure is NULL...");
        return nullptr;
    }
    const bool isOwn = a_libraryHandle == COsFile::ms_ownLibrary;
    if (isOwn && m_library == nullptr) {
        OS_LOG_ERROR("Must open a library first...");
        return nullptr;
    }
    void* const library = isOwn ? m_library : a_libraryHandle;
    std::string symbol;
    switch (a_mangle) {
    case OS_FILEMANGLE_NONE:
        return dlsym(library, a_functionName);
    case OS_FILEMANGLE_XML:
        symbol = MangleHandlerName(a_functionName, "OsXmlCallback");
        break;
    case OS_FILEMANGLE_SIMULATOR:
        symbol = MangleSimulatorFunctionName(a_functionName);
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
// its OS services. Only one thread at a time can have such an object.
class ServiceArgumentsScope {
public:
    ServiceArgumentsScope() { COsCfg::OsCfgServicesArgumentsSetAndLock(true); }
    ~ServiceArgumentsScope() { COsCfg::OsCfgServicesArgumentsSetAndLock(false); }
    ServiceArgumentsScope(const ServiceArgumentsScope&) = delete;
    ServiceArgumentsScope& operator=(const ServiceArgumentsScope&) = delete;
};

} // namespace

// Returns the path for dlopen(). Appends ".so" if the file name contains neither ".so" nor ".ds".
// Prepends "./" to a relative path, because dlopen() would otherwise search the system folders for
// a plain name.
static std::string GetPathForDlopen(const std::string& a_libraryName)
{
    const std::string last = a_libraryName.substr(a_libraryName.rfind('/') + 1); // npos + 1 is 0
    const bool hasExtension =
        last.find(".so") != std::string::npos || last.find(".ds") != std::string::npos;
    return (a_libraryName.starts_with('/') ? "" : "./") + a_libraryName +
           (hasExtension ? "" : ".so");
}

static void* OpenLibrary(const std::string& a_path, EOSFILEOPEN a_mode)
{
    if (a_mode == OS_FILEOPEN_EXISTING) {
        OS_LOG_DEBUG("dlopen(%s) - existing", a_path.c_str());
        return dlopen(a_path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    }
    const ServiceArgumentsScope arguments;
    OS_LOG_DEBUG("dlopen(%s) - new", a_path.c_str());
    return dlopen(a_path.c_str(), RTLD_LAZY | RTLD_LOCAL);
}

// Loads the alternate library a_name, because the library that the caller wanted can't be loaded.
// a_flags can contain OS_SHAREFLAG_ALTSEARCH.
EOSSTS COsFileImpl::LoadAlternateLibrary(const std::string& a_name, EOSFILEOPEN a_mode,
                                         unsigned a_flags)
{
    const size_t slash = a_name.rfind('/');
    const bool needsFolder =
        a_mode == OS_FILEOPEN_CREATE && (a_flags & OS_SHAREFLAG_ALTSEARCH) != 0;
    if (!needsFolder) {
        return LoadLibrary(a_name.c_str(), a_mode, nullptr, 0);
    }
    const OsEnvironmentScope folder("LD_LIBRARY_PATH",
                                    slash == std::string::npos ? "." : a_name.substr(0, slash));
    return LoadLibrary(a_name.c_str(), a_mode, nullptr, 0);
}

EOSSTS COsFileImpl::LoadLibrary(const char* a_name, EOSFILEOPEN a_mode, const char* a_alternate,
                                unsigned a_flags)
{
    OS_LOG_DEBUG("SharedLibraryLoad(%s,%d,%s,0x%x)", OsStrOrDefault(a_name), a_mode,
                 OsStrOrDefault(a_alternate), a_flags);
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
    const std::string path = GetPathForDlopen(a_name);
    m_library = OpenLibrary(path, a_mode);
    if (m_library != nullptr) {
        OS_LOG_DEBUG("dlopen succeeded...<%s>", path.c_str());
        OS_LOG_DEBUG("SharedLibrary: load %p <%s>", m_library, path.c_str());
        return OS_STS_SUCCESS;
    }
    if (a_alternate != nullptr) {
        return LoadAlternateLibrary(std::string(a_name) + (a_alternate + 1), a_mode, a_flags);
    }
    if (a_mode == OS_FILEOPEN_CREATE) {
        const char* const reason = dlerror();
        OS_LOG_DEBUG("dlopen failed...<%s>", path.c_str());
        // A missing file isn't logged as an error, because callers may try several folders, and
        // some libraries aren't installed on every computer.
        if (OsPathExists(path)) {
            OS_LOG_ERROR("<%s>", OsStrOrDefault(reason));
        } else {
            OS_LOG_DEBUG("<%s>", OsStrOrDefault(reason));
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
