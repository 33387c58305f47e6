// Loads the OpenUSB library.

#include "os/usb/os_copenusb.h"

#include "os/config/os_coscfg.h"
#include "os/process/os_processend.h"

COpenUsb::COpenUsb()
{
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_OPENUSB_JUST_ONE_FETCH_AND_PARSE, 0) != 0) {
        std::ignore = COsCfg::SetEnv("OPENUSB_FORCE_JUST_ONE_FETCH_AND_PARSE", "1");
    }
    if (m_file.SharedLibraryLoad("/usr/local/lib/libopenusb.so") != OS_STS_SUCCESS ||
        !BindFunctions()) {
        OS_LOG_ERROR("dlopen for openusb failed...");
        return;
    }
    const OsBlockEndingSignalsScope signals; // openusb_init starts threads
    const int32_t result = openusb_init(0, &m_handle);
    if (result != OPENUSB_SUCCESS) {
        OS_LOG_ERROR("openusb_init failed: %s", openusb_strerror(result));
        m_handle = 0;
    }
}

COpenUsb::~COpenUsb()
{
    if (m_handle != 0) {
        openusb_set_debug(m_handle, 0, 0, nullptr);
        openusb_fini(m_handle);
    }
}

bool COpenUsb::BindFunctions()
{
    bool isComplete = true;
    const auto bind = [&](const char* a_name, auto& a_function) {
        a_function = reinterpret_cast<std::remove_reference_t<decltype(a_function)>>(
            m_file.SharedLibraryGetProc(a_name));
        isComplete = isComplete && a_function != nullptr;
    };
#define OS_OPENUSB_BIND(a_name) bind(#a_name, a_name);
    OS_OPENUSB_FUNCTIONS(OS_OPENUSB_BIND)
#undef OS_OPENUSB_BIND
    return isComplete;
}
