// A host process that opens drivers and their device libraries. For each device library, it prints
// the path of the library that provides its OS services.
// Usage: linked_host DRIVER DEVICE [DRIVER DEVICE]...

#include <cstdio>
#include <dlfcn.h>

int main(int a_argc, char** a_argv)
{
    void* device = nullptr;
    for (int i = 1; i < a_argc; ++i) {
        device = dlopen(a_argv[i], RTLD_NOW | RTLD_LOCAL);
        if (device == nullptr) {
            std::puts(dlerror());
            return 1;
        }
        if (i % 2 == 0) {
            std::puts(reinterpret_cast<const char* (*)()>(dlsym(device, "GetServicesLibrary"))());
        }
    }
    return 0;
}
