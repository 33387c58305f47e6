// A front end that only opens a driver and a session, and closes both. Usage: opening LIBRARY

#include <cstdio>
#include <cstring>
#include <dlfcn.h>

// Loads the library named by the first argument, looks up its entry function and sends it four
// tasks in order, each closing step matching an opening one. The first failure is printed and
// gives exit code 1.
int main(int, char** a_arguments)
{
    void* const library = dlopen(a_arguments[1], RTLD_LAZY);
    // Skips dlsym if loading failed, so that dlerror still describes the dlopen error.
    void* const entry = library == nullptr ? nullptr : dlsym(library, "DriverEntry");
    if (entry == nullptr) {
        fprintf(stderr, "opening: %s\n", dlerror());
        return 1;
    }
    const char* const commands[] = {"interfaceopen", "sessionbegin", "sessionend",
                                    "interfaceclose"};
    for (const char* const command : commands) {
        char task[200];
        snprintf(task, sizeof task, "<task bytes='%020d' id='%020d' reply='%020d'><%s/></task>", 0,
                 1, 0, command);
        const char* const reply = reinterpret_cast<const char* (*)(const char*)>(entry)(task);
        if (strstr(reply, "<status>success</status>") == nullptr) {
            fprintf(stderr, "opening: %s\n", reply);
            return 1;
        }
    }
    return 0;
}
