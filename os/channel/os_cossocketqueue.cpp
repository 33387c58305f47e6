// Connects two processes through message queues. The data is divided into messages of limited size.

#include "os/channel/os_cossocketqueue.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <mqueue.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_tidy.h"

namespace {

constexpr unsigned s_priority = 1;

// Returns the last part of a path, such as "/abc" for "/folder/abc". This is the name of the
// message queue.
const char* GetQueueName(const std::string& a_notePath)
{
    return a_notePath.c_str() + a_notePath.rfind('/');
}

void DeleteQueueName(const std::string& a_notePath)
{
    if (mq_unlink(GetQueueName(a_notePath)) == 0 || errno == ENOENT) {
        OsUnlink(a_notePath);
    }
}

// Returns true if the driver has started this process and has passed the name of the queue to it,
// but the queue belongs to another user. After the driver has closed its queues, any user can
// create queues with the same names.
bool IsForgedDriverQueue(int a_queue, const char* a_name)
{
    const char* const sockets = getenv("TAV_UISOCKETS");
    struct stat status {};
    return sockets != nullptr && std::strstr(sockets, a_name + 1) != nullptr &&
           (fstat(a_queue, &status) != 0 || (status.st_uid != 0 && status.st_uid != geteuid()));
}

// Opens a queue, or creates it with the permissions a_mode if a_create is true. Returns -1 on
// failure.
int OpenQueue(const std::string& a_notePath, int a_access, size_t a_messageSize, bool a_create,
              mode_t a_mode)
{
    mq_attr attributes{};
    attributes.mq_maxmsg = COsCfg::GetLong(OS_CFGTAG_FORCE_MAX_MSG, 10);
    attributes.mq_msgsize = a_messageSize;
    const char* const name = GetQueueName(a_notePath);
    const int flags = a_access | O_NONBLOCK | O_CLOEXEC;
    if (a_create) {
        OsOpenFile(a_notePath, O_WRONLY | O_CREAT, 0666);
    }
    const int queue = a_create ? mq_open(name, flags | O_CREAT | O_EXCL, a_mode, &attributes)
                               : mq_open(name, flags);
    if (queue < 0) {
        const bool isSomebodyElses = errno == EEXIST;
        OS_LOG_ERROR("mq_open failed...<%s> %ld", name, attributes.mq_maxmsg);
        if (a_create && !isSomebodyElses) {
            OsUnlink(a_notePath);
        }
    } else if (!a_create && IsForgedDriverQueue(queue, name)) {
        OS_LOG_ERROR("the queue belongs to another user...<%s>", name);
        mq_close(queue);
        return -1;
    }
    return queue;
}

bool HasQueueName(int a_queue)
{
    struct stat status {};
    return a_queue >= 0 && fstat(a_queue, &status) == 0 && status.st_nlink > 0;
}

// Returns true if a client uses the queue. A client locks the queue when it connects, and closing
// the queue releases the lock.
bool IsLocked(int a_queue)
{
    if (a_queue < 0) {
        return false;
    }
    const bool isFree = flock(a_queue, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
    flock(a_queue, LOCK_UN);
    return !isFree;
}

} // namespace

COsSocketQueue::~COsSocketQueue()
{
    mq_close(m_readQueue);
    mq_close(m_writeQueue);
}

EOSSTS COsSocketQueue::OpenConnectionFiles(bool a_create)
{
    const std::string notes = GetSharedFolder() + "/messagequeue";
    m_readNotePath = notes + "/" + m_readFile;
    m_writeNotePath = notes + "/" + m_writeFile;
    if (a_create) {
        OsCreateFolderIfMissing(notes);
        RemoveFilesOfEndedServers(
            notes, [](const OsFolderEntry& a_entry) { DeleteQueueName(a_entry.path); });
    }
    m_ownsQueueNames = a_create;
    const mode_t mode = Type() < OS_SOCKETTYPE_PRIVATEQUEUE_READONLY ? 0777 : 0600;
    if (!m_readFile.empty()) {
        m_readQueue = OpenQueue(m_readNotePath, O_RDONLY, m_messageSize, a_create, mode);
    }
    if (!m_writeFile.empty()) {
        m_writeQueue = OpenQueue(m_writeNotePath, O_WRONLY, m_messageSize, a_create, mode);
    }
    mq_attr attributes{};
    if (mq_getattr(std::max(m_readQueue, m_writeQueue), &attributes) == 0) {
        m_messageSize = static_cast<size_t>(attributes.mq_msgsize);
    }
    const bool isOpen =
        (m_readFile.empty() || m_readQueue >= 0) && (m_writeFile.empty() || m_writeQueue >= 0);
    if (isOpen && !a_create) {
        // Lock the queues to show the server that a client is connected. If only one queue is used,
        // the call for the other one fails, which does no harm.
        flock(m_readQueue, LOCK_SH);
        flock(m_writeQueue, LOCK_SH);
        // Both processes have now opened the queues, so the names aren't needed any more.
        DeleteQueueNames();
    }
    return isOpen ? OS_STS_SUCCESS : OS_STS_FAILED;
}

void COsSocketQueue::DeleteQueueNames()
{
    if (HasQueueName(m_readQueue)) {
        DeleteQueueName(m_readNotePath);
    }
    if (HasQueueName(m_writeQueue)) {
        DeleteQueueName(m_writeNotePath);
    }
}

bool COsSocketQueue::HasClient() const { return IsLocked(m_readQueue) || IsLocked(m_writeQueue); }

bool COsSocketQueue::HasPeerEnded() const
{
    return COsSocketEndpoint::HasPeerEnded() || (m_hasClient && !HasClient());
}

// When a client connects, it locks the queues and tries to delete their names. So a client has
// connected if the queues are locked or their names are missing.
EOSSTS COsSocketQueue::Accept(unsigned a_timeoutMs)
{
    constexpr int pause = 10;
    const auto look = [&] {
        m_hasClient = HasClient();
        const bool isWaiting = HasQueueName(m_readQueue) || HasQueueName(m_writeQueue);
        return isWaiting && !m_hasClient ? OS_STS_NOTAVAILABLE : OS_STS_SUCCESS;
    };
    const auto sleep = [&](int a_slice) {
        return m_inputWaits.Poll(-1, 0, std::min(a_slice, pause));
    };
    const EOSSTS status = RepeatUntilDone(m_inputWaits, OsDeadline(a_timeoutMs), look, sleep);
    if (status == OS_STS_SUCCESS) {
        DeleteQueueNames();
        m_ownsQueueNames = false;
    }
    return status;
}

EOSSTS COsSocketQueue::Select(int*, int*, int*, unsigned, bool)
{
    OS_LOG_SEVERE("Unsupported...%d", Type());
    return OS_STS_FAILED;
}

void COsSocketQueue::Close(bool)
{
    CancelWaitsPermanently();
    if (m_ownsQueueNames) {
        DeleteQueueNames();
    }
}

EOSSTS COsSocketQueue::Receive(void* a_buffer, size_t a_size, size_t* a_read, unsigned a_timeoutMs)
{
    const auto receive = [&] {
        return ReceiveAvailableMessages(static_cast<char*>(a_buffer), a_size, a_read);
    };
    const auto sleep = [&](int a_slice) { return m_inputWaits.Poll(m_readQueue, POLLIN, a_slice); };
    const OsDeadline deadline(std::max(a_timeoutMs, ms_minTimeoutMs));
    const EOSSTS status =
        RepeatUntilDone(m_inputWaits, deadline, receive, CreateSleepAtEveryNthCall(sleep));
    switch (status) {
    case OS_STS_CANCELLED:
        OS_LOG_DEBUG("Socket read canceled...");
        break;
    case OS_STS_PEERDIED:
        OS_LOG_DEBUG("The remote process has died...");
        break;
    case OS_STS_FAILED:
        OS_LOG_ERROR("mq_timedreceive failed...");
        break;
    default:
        break;
    }
    return status;
}

// Receives messages while a_buffer has room for a message of the maximum size, because mq_receive
// needs this room.
//
// If a_buffer is smaller than that, receives a message into m_unreadData, and copies the part that
// fits. The next calls copy the rest.
EOSSTS COsSocketQueue::ReceiveAvailableMessages(char* a_buffer, size_t a_size, size_t* a_read)
{
    size_t got = 0;
    if (m_unreadData.empty() && a_size < m_messageSize) {
        m_unreadData.resize(m_messageSize);
        const ssize_t length =
            mq_receive(m_readQueue, m_unreadData.data(), m_unreadData.size(), nullptr);
        m_unreadData.resize(std::max<ssize_t>(length, 0));
    }
    if (!m_unreadData.empty()) {
        got = std::min(a_size, m_unreadData.size());
        std::memcpy(a_buffer, m_unreadData.data(), got);
        m_unreadData.erase(m_unreadData.begin(),
                           m_unreadData.begin() + static_cast<ptrdiff_t>(got));
    }
    while (a_size - got >= m_messageSize) {
        const ssize_t length = mq_receive(m_readQueue, a_buffer + got, a_size - got, nullptr);
        if (length < 0) {
            break;
        }
        got += static_cast<size_t>(length);
    }
    *a_read = got;
    return got > 0 ? OS_STS_SUCCESS : OsIsErrnoTemporary() ? OS_STS_NOTAVAILABLE : OS_STS_FAILED;
}

// A queue accepts messages even if no process reads them, so the peer must be checked. That takes
// longer than sending a message, so it is done only every 100 milliseconds.
bool COsSocketQueue::HasPeerEndedRateLimited()
{
    const auto now = std::chrono::steady_clock::now();
    if (now - m_lastPeerCheck < std::chrono::milliseconds(100)) {
        return false;
    }
    m_lastPeerCheck = now;
    return HasPeerEnded();
}

EOSSTS COsSocketQueue::Send(const void* a_buffer, size_t a_size, unsigned a_timeoutMs)
{
    if (HasPeerEndedRateLimited()) {
        OS_LOG_DEBUG("Our parent process has died...");
        return OS_STS_PEERDIED;
    }
    const char* next = static_cast<const char*>(a_buffer);
    size_t left = a_size;
    const auto send = [&] {
        while (left > 0) {
            const size_t piece = std::min(left, m_messageSize);
            if (mq_send(m_writeQueue, next, piece, s_priority) != 0) {
                return OsIsErrnoTemporary() ? OS_STS_NOTAVAILABLE : OS_STS_FAILED;
            }
            next += piece;
            left -= piece;
        }
        return OS_STS_SUCCESS;
    };
    const auto sleep = [&](int a_slice) {
        return m_outputWaits.Poll(m_writeQueue, POLLOUT, a_slice);
    };
    const EOSSTS status = RepeatUntilDone(m_outputWaits, OsDeadline(a_timeoutMs), send,
                                          CreateSleepAtEveryNthCall(sleep));
    if (status == OS_STS_TIMEOUT) {
        OS_LOG_ERROR("mq_timedsend timeout...%u %zu", a_timeoutMs, left);
    } else if (status == OS_STS_FAILED) {
        OS_LOG_ERROR("mq_timedsend failed...");
    }
    return status;
}
