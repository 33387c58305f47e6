// What the two kinds of local channel have in common: the server names a file for each direction,
// and the client learns the names as its port.

#pragma once

#include <sched.h>

#include "os/channel/os_cossocketend.h"
#include "os/file/os_cosfile.h"

class COsSocketChannel : public COsSocketEnd {
public:
    EOSSTS Create(const char* a_address, const char* a_port, const char* a_name) final;
    EOSSTS Connect(const char* a_address, const char* a_port, unsigned a_milliseconds,
                   bool a_logError) final;
    EOSSTS GetAddress(std::string* a_address, std::string* a_port) final;
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read,
                const OsReadOptions& a_options) final;
    EOSSTS Write(const void* a_buffer, size_t a_size, unsigned a_milliseconds,
                 bool a_logError) final;

protected:
    // For a peer that is busy.
    static constexpr unsigned ms_leastMilliseconds = 10'000;

    struct Kind {
        const char* address;
        const char* folder; // in the log folder
        const char* extension;
        int readOnly; // its EOSSOCKETTYPE; those for writing and for both follow
    };

    // The type is what a server asks for; a client's follows from the names.
    COsSocketChannel(const Kind& a_kind, EOSSOCKETTYPE a_type)
        : m_kind(a_kind), m_reads(a_type != a_kind.readOnly + 1),
          m_writes(a_type != a_kind.readOnly)
    {
    }

    // Opens the files that have a name.
    virtual EOSSTS OpenFiles(bool a_create) = 0;
    virtual EOSSTS Receive(void* a_buffer, size_t a_size, size_t* a_read,
                           unsigned a_milliseconds) = 0;
    virtual EOSSTS Send(const void* a_buffer, size_t a_size, unsigned a_milliseconds) = 0;
    // The other side is mostly at work right now: to look again a few times costs less than a
    // sleep and a wake-up. Made for Repeat.
    template <class Sleep>
    static auto LookThenSleep(Sleep a_sleep)
    {
        return [a_sleep, looks = 0U](int a_milliseconds) mutable {
            constexpr unsigned looksForEachSleep = 50;
            if (++looks % looksForEachSleep == 0) {
                return a_sleep(a_milliseconds);
            }
            sched_yield();
            return OS_STS_SUCCESS;
        };
    }
    std::string Folder() const;
    // Where programs find each other, whatever folder each of them logs to.
    static std::string CommonFolder();
    // Removes the names that servers left behind when they were killed before their client came:
    // a_remove(entry) for each that carries the number of a dead process.
    template <class Remove>
    static void RemoveNamesOfTheDead(const std::string& a_folder, Remove a_remove)
    {
        OsForEachEntry(a_folder, [a_remove](const OsFolderEntry& a_entry) {
            if (IsOfTheDead(a_entry.name)) {
                a_remove(a_entry);
            }
            return true;
        });
    }
    int Type() const;

    std::string m_readFile; // its name without the folder; empty when this end does not read
    std::string m_writeFile;

private:
    static bool IsOfTheDead(const std::string& a_name);
    void MakeNames(const char* a_name);
    bool TakeNames(const std::string& a_port, bool a_isServer);

    const Kind& m_kind;
    const bool m_reads;
    const bool m_writes;
};
