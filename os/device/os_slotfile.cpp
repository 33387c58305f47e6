#include "os/device/os_slotfile.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <utility>

#include "os/base/os_cfgsecret.h"
#include "os/base/os_mutex.h"
#include "os/document/os_xmlelement.h"

static constexpr unsigned s_slotSize = 4096;
static constexpr unsigned s_lockSize = 8;
// The size of a new file. With a smaller number, Read would find no slot in the file.
static constexpr unsigned s_newFileSize = s_slotSize + 1;
// The maximum number of slots in a file. If a file had more than 585 slots, Read would miscount
// them.
static constexpr unsigned s_maxSlots = 512;

namespace {

// The slots that the objects of this process own. Each is identified by the file's path and the
// slot's number.
struct SlotsOfProcess {
    OsMutex lock;
    std::set<std::pair<std::string, unsigned>> slots OS_GUARDED_BY(lock);
};
SlotsOfProcess& GetSlotsOfProcess()
{
    static SlotsOfProcess s_slots;
    return s_slots;
}

} // namespace

EOSSTS OsSlotFile::Lock::Acquire(OsSlotFile& a_file)
{
    constexpr int timeout = 60'000; // milliseconds
    const EOSSTS status = a_file.m_file.Lock(0, 1, timeout, "pnplist.full", true, false);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> filelock pnplist.full     failed...");
    }
    return status;
}

OsSlotFile::Lock::~Lock()
{
    if (m_status == OS_STS_SUCCESS) {
        std::ignore = m_file.Unlock(0, 1); // can't fail, because the file is locked
    }
}

OsSlotFile::~OsSlotFile()
{
    FreeOwnSlots();
    // Forget the slots of this object even if FreeOwnSlots has failed.
    RememberOwnSlots(0, 0);
}

EOSSTS OsSlotFile::Open(const std::string& a_path)
{
    m_path = a_path;
    const EOSSTS status = m_file.Open(a_path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE,
                                      OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Open failed...<%s>", a_path.c_str());
        return status;
    }
    m_file.KeepFromForks();
    return OS_STS_SUCCESS;
}

uint64_t OsSlotFile::GetModificationTime()
{
    uint64_t modified = 0;
    const EOSSTS status = m_file.GetFileTimes(nullptr, &modified);
    return status == OS_STS_SUCCESS ? modified : 0;
}

EOSSTS OsSlotFile::WriteHeader()
{
    if (m_file.SetFilePointer64(OS_FILEPOINTER_START, s_newFileSize) != OS_STS_SUCCESS ||
        m_file.SetEndOfFile() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> SetEndOfFile failed...");
        return OS_STS_FAILED;
    }
    m_slotSize = s_slotSize;
    m_lockSize = s_lockSize;
    return WriteAt(m_lockSize, "<header><version>1</version><slotsize>4096</slotsize>"
                               "<locksize>8</locksize></header>");
}

EOSSTS OsSlotFile::ReadHeader(uint64_t a_fileSize)
{
    char header[512] = "";
    if (m_file.SetFilePointer64(OS_FILEPOINTER_START, s_lockSize) != OS_STS_SUCCESS ||
        m_file.Read(header, sizeof header - 1, nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Read failed...");
        return OS_STS_FAILED;
    }
    // The process that created the file may have been killed before it wrote the header.
    if (*header == '\0' && a_fileSize <= s_newFileSize) {
        return WriteHeader();
    }
    const auto number = [&header](const char* a_name) {
        return static_cast<unsigned>(
            std::strtoul(OsXmlReadElement(header, a_name).c_str(), nullptr, 10));
    };
    const unsigned slotSize = number("slotsize");
    const unsigned lockSize = number("locksize");
    const char* const fault = number("version") == 0                          ? "version"
                              : slotSize < 512 || slotSize > 256 * s_slotSize ? "slotsize"
                              : lockSize < 8 || lockSize > s_slotSize         ? "locksize"
                                                                              : nullptr;
    if (fault != nullptr) {
        // Another user could have moved a private file here, so don't log its content.
        OS_LOG_ERROR("usbpnp>>> Bad %s...<%s>", fault, g_osHiddenValue.data());
        return OS_STS_FAILED;
    }
    m_slotSize = slotSize;
    m_lockSize = lockSize;
    return OS_STS_SUCCESS;
}

EOSSTS OsSlotFile::WriteAt(uint64_t a_fileOffset, const std::string& a_text)
{
    if (m_file.SetFilePointer64(OS_FILEPOINTER_START, a_fileOffset) != OS_STS_SUCCESS ||
        m_file.Write(a_text.data(), a_text.size(), nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Write failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsSlotFile::Write(unsigned a_firstSlot, unsigned a_slotCount, const std::string& a_text)
{
    std::string slots = a_text;
    slots.resize(size_t{a_slotCount} * m_slotSize);
    EOSSTS status = OS_STS_SUCCESS;
    for (unsigned i = 0; i < a_slotCount && status == OS_STS_SUCCESS; ++i) {
        status = WriteAt(GetSlotOffset(a_firstSlot + i) + m_lockSize,
                         slots.substr(size_t{i} * m_slotSize, m_slotSize));
    }
    return status;
}

EOSSTS OsSlotFile::Read(std::vector<std::string>* a_slots)
{
    uint64_t size = 0;
    EOSSTS status = m_file.Size64(&size);
    if (status == OS_STS_SUCCESS && m_slotSize == 0) {
        status = ReadHeader(size);
    }
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    size = std::max<uint64_t>(size, s_newFileSize); // a new file may still be empty
    const uint64_t count = size / (m_slotSize + 1);
    if (count > s_maxSlots) {
        OS_LOG_ERROR("usbpnp>>> Size failed...%llu", static_cast<unsigned long long>(size));
        return OS_STS_FAILED;
    }
    std::string bytes(size, '\0');
    if (m_file.SetFilePointer64(OS_FILEPOINTER_START, 0) != OS_STS_SUCCESS ||
        m_file.Read(bytes.data(), bytes.size(), nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Read failed...");
        return OS_STS_FAILED;
    }
    a_slots->assign(count, "");
    std::string next;
    for (unsigned i = static_cast<unsigned>(a_slots->size()); i-- > 0;) {
        std::string& text = (*a_slots)[i];
        text = bytes.substr(std::min(GetSlotOffset(i) + m_lockSize, size), m_slotSize);
        const size_t end = text.find('\0');
        text = end == text.npos ? text + next : text.substr(0, end);
        // If the slot's lock is free, the slot's owner has ended. Empty slots aren't cleared,
        // because each write notifies the processes that monitor the file.
        if (!text.empty() && i > 0 && TryLockSlots(i, 1)) {
            text.clear();
            status = ClearAndUnlockSlots(i, 1);
            if (status != OS_STS_SUCCESS) {
                return status;
            }
        }
        next = text;
    }
    return OS_STS_SUCCESS;
}

bool OsSlotFile::TryLockSlots(unsigned a_firstSlot, unsigned a_slotCount)
{
    for (unsigned i = 0; i < a_slotCount; ++i) {
        // The system would grant a lock that this object already holds, so treat the object's own
        // slots as locked.
        const auto owner = static_cast<uint32_t>(GetSlotOffset(a_firstSlot + i));
        const EOSSTS status = IsOwnedByThisObject(a_firstSlot + i)
                                  ? OS_STS_BUSY
                                  : m_file.Lock(owner, 1, 0, "pnplist.slotlock", false, false);
        if (status == OS_STS_SUCCESS) {
            continue;
        }
        if (status != OS_STS_BUSY) {
            OS_LOG_ERROR("usbpnp>>> filelock pnplist.slotlock failed...");
        }
        Unlock(a_firstSlot, i);
        return false;
    }
    return true;
}

void OsSlotFile::Unlock(unsigned a_firstSlot, unsigned a_slotCount)
{
    for (unsigned i = 0; i < a_slotCount; ++i) {
        std::ignore =
            m_file.Unlock(static_cast<uint32_t>(GetSlotOffset(a_firstSlot + i)), 1); // can't fail
    }
}

EOSSTS OsSlotFile::ClearAndUnlockSlots(unsigned a_firstSlot, unsigned a_slotCount)
{
    const EOSSTS status = Write(a_firstSlot, a_slotCount, "");
    Unlock(a_firstSlot, a_slotCount);
    return status;
}

EOSSTS OsSlotFile::WriteToFreeSlots(const std::string& a_text, unsigned a_fileSlotCount)
{
    const unsigned count = CountNeededSlots(a_text);
    unsigned first = 1;
    while (first + count <= a_fileSlotCount && !TryLockSlots(first, count)) {
        ++first;
    }
    if (first + count > a_fileSlotCount) {
        first = a_fileSlotCount;
        if (first + count > s_maxSlots || !TryLockSlots(first, count)) {
            OS_LOG_ERROR("usbpnp>>> SlotLock failed...");
            return OS_STS_NOROOM;
        }
    }
    const EOSSTS status = Write(first, count, a_text);
    if (status != OS_STS_SUCCESS) {
        Unlock(first, count);
        return status;
    }
    const unsigned oldFirst = m_firstOwnSlot;
    const unsigned oldCount = m_ownSlotCount;
    RememberOwnSlots(first, count);
    return ClearAndUnlockSlots(oldFirst, oldCount);
}

EOSSTS OsSlotFile::ReplaceText(unsigned a_firstSlot, const std::string& a_oldText,
                               const std::string& a_newText)
{
    const unsigned count = CountNeededSlots(a_oldText);
    if (CountNeededSlots(a_newText) > count) {
        OS_LOG_ERROR("usbpnp>>> the text has no room in its slots...%u", a_firstSlot);
        return OS_STS_NOROOM;
    }
    return Write(a_firstSlot, count, a_newText);
}

void OsSlotFile::FreeOwnSlots()
{
    if (m_ownSlotCount == 0) {
        return;
    }
    const Lock lock(*this);
    if (lock.Status() == OS_STS_SUCCESS) {
        // If this fails, the next process that reads the file clears the slots.
        std::ignore = ClearAndUnlockSlots(m_firstOwnSlot, m_ownSlotCount);
        RememberOwnSlots(0, 0);
    }
}

void OsSlotFile::RememberOwnSlots(unsigned a_firstSlot, unsigned a_slotCount)
{
    SlotsOfProcess& all = GetSlotsOfProcess();
    const OsGuard guard(all.lock);
    for (unsigned i = 0; i < m_ownSlotCount; ++i) {
        all.slots.erase({m_path, m_firstOwnSlot + i});
    }
    for (unsigned i = 0; i < a_slotCount; ++i) {
        all.slots.insert({m_path, a_firstSlot + i});
    }
    m_firstOwnSlot = a_firstSlot;
    m_ownSlotCount = a_slotCount;
}

bool OsSlotFile::IsOwnedByThisProcess(unsigned a_slot) const
{
    SlotsOfProcess& all = GetSlotsOfProcess();
    const OsGuard guard(all.lock);
    return all.slots.contains({m_path, a_slot});
}
