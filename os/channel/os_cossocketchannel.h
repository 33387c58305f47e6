// COsSocketChannel: the base class for connections through message queues and shared memory. The
// server creates a file for each direction. The names of these files are the port that the client
// connects to.

#pragma once

#include <sched.h>

#include "os/channel/os_cossocketend.h"
#include "os/file/os_cosfile.h"

class COsSocketChannel : public COsSocketEndpoint {
public:
    EOSSTS Create(const char* a_address, const char* a_port, const char* a_name) final;
    EOSSTS Connect(const char* a_address, const char* a_port, unsigned a_timeoutMs,
                   bool a_logError) final;
    EOSSTS GetAddress(std::string* a_address, std::string* a_port) final;
    EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read,
                const OsReadOptions& a_options) final;
    EOSSTS Write(const void* a_buffer, size_t a_size, unsigned a_timeoutMs, bool a_logError) final;

protected:
    // Shorter time limits for writing are raised to this value, because the peer may be busy. For
    // message queues, this also applies to reading.
    static constexpr unsigned ms_minTimeoutMs = 10'000;

    struct ConnectionType {
        const char* address;
        const char* folder; // a subfolder of the log folder
        const char* extension;
        // The EOSSOCKETTYPE for read-only connections. readOnly + 1 is the type for write-only
        // connections, and readOnly + 2 the type for read-write connections.
        int readOnly;
    };

    // a_serverType is one of the three types that ConnectionType::readOnly describes. It determines
    // whether a server reads, writes or does both. For a client, a_serverType has no effect,
    // because the port that is passed to Connect contains this information.
    COsSocketChannel(const ConnectionType& a_connectionType, EOSSOCKETTYPE a_serverType)
        : m_connectionType(a_connectionType),
          m_isReader(a_serverType != a_connectionType.readOnly + 1),
          m_isWriter(a_serverType != a_connectionType.readOnly)
    {
    }

    // Opens the files m_readFile and m_writeFile, except for a file whose name is empty. If
    // a_create is true, creates them.
    virtual EOSSTS OpenConnectionFiles(bool a_create) = 0;
    virtual EOSSTS Receive(void* a_buffer, size_t a_size, size_t* a_read, unsigned a_timeoutMs) = 0;
    virtual EOSSTS Send(const void* a_buffer, size_t a_size, unsigned a_timeoutMs) = 0;
    // Returns a function that can be passed to RepeatUntilDone instead of a_sleep. Only every 50th
    // call of the returned function calls a_sleep. The other calls return almost immediately,
    // because the peer usually responds within a moment.
    template <class Sleep>
    static auto CreateSleepAtEveryNthCall(Sleep a_sleep)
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
    // Returns the folder for this type of connection, which is in the log folder or in /tmp.
    // Connections through shared memory store their ring buffers there.
    std::string GetConnectionFolder() const;
    // Returns the folder OS_CFGTAG_ROOT_COMMON_DIRECTORY, or /tmp if it isn't configured. Unlike
    // the log folder, this folder is shared by several programs.
    static std::string GetSharedFolder();
    // Calls a_remove for each file in a_folder whose server process has ended. The file name
    // contains the id of the server process.
    template <class Remove>
    static void RemoveFilesOfEndedServers(const std::string& a_folder, Remove a_remove)
    {
        OsForEachEntry(a_folder, [a_remove](const OsFolderEntry& a_entry) {
            if (IsFileOfEndedServer(a_entry.name)) {
                a_remove(a_entry);
            }
            return true;
        });
    }
    // Returns the EOSSOCKETTYPE of this connection.
    int Type() const;

    // The name of the file through which this endpoint reads, without the folder. Empty if the
    // endpoint doesn't read.
    std::string m_readFile;
    // The name of the file through which this endpoint writes, without the folder. Empty if the
    // endpoint doesn't write.
    std::string m_writeFile;

private:
    static bool IsFileOfEndedServer(const std::string& a_fileName);
    void SetUniqueFileNames(const char* a_connectionName);
    bool SetFileNamesFromPort(const std::string& a_portName, bool a_isServer);

    const ConnectionType& m_connectionType;
    const bool m_isReader;
    const bool m_isWriter;
};
