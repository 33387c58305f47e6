// The functions of COsInstall, and the functions of COsInstallImpl that return drivers, processes
// and program groups one by one.

#include "os/file/install/os_cosinstallimpl.h"

// Returns a pointer to the element with the index *a_nextIndex and increments *a_nextIndex. Returns
// null after the last element. If a_fromStart is true, sets *a_nextIndex to 0 first.
template <class T>
static auto* GetNextElement(T& a_list, bool a_fromStart, size_t* a_nextIndex)
{
    *a_nextIndex = a_fromStart ? 0 : *a_nextIndex;
    // With two elements, the calls return the elements 0 and 1 and leave the index at 2. Later
    // calls then return null without incrementing it, until a call with a_fromStart sets it back
    // to 0.
    return *a_nextIndex < a_list.size() ? &a_list[(*a_nextIndex)++] : nullptr;
}

OsInstallDriverItem* COsInstallImpl::GetNextDriver(bool a_fromStart)
{
    // The positions in the lists of processes and program groups belong to the previous driver. If
    // they were kept, a walk through the next driver's lists could skip their first elements.
    m_nextProcess = 0;
    m_nextProgramGroup = 0;
    return GetNextElement(m_drivers, a_fromStart, &m_nextDriver);
}

// There is one position for all drivers, so finish the walk for one driver before starting
// another. After two processes of one driver, a call for another driver with a_fromStart false
// returns its third process.
const OsFileAndProcess*
COsInstallImpl::GetNextProcessUsingDriver(const OsInstallDriverItem* a_driver, bool a_fromStart)
{
    return a_driver == nullptr ? nullptr
                               : GetNextElement(a_driver->processes, a_fromStart, &m_nextProcess);
}

const char* COsInstallImpl::GetNextProgramGroup(const OsInstallDriverItem* a_driver,
                                                bool a_fromStart)
{
    const std::string* group =
        a_driver == nullptr
            ? nullptr
            : GetNextElement(a_driver->programGroups, a_fromStart, &m_nextProgramGroup);
    // The text belongs to the string in the driver's programGroups, so the pointer is only valid
    // until that list changes.
    return group == nullptr ? nullptr : group->c_str();
}

COsInstall::COsInstall(const OsFileProductList* a_products)
    : m_impl(OS_NEW(COsInstallImpl, a_products))
{
}
// Defined here because COsInstallImpl is an incomplete type in the header.
COsInstall::~COsInstall() = default;

EOSSTS COsInstall::UpdateDriverInfo(bool a_ignoreLogFolders)
{
    return OsCallImpl(m_impl, &COsInstallImpl::UpdateDriverInfo, a_ignoreLogFolders);
}
OsInstallDriverItem* COsInstall::GetFirstDriver()
{
    return OsCallImpl(m_impl, &COsInstallImpl::GetNextDriver, true);
}
OsInstallDriverItem* COsInstall::GetNextDriver()
{
    return OsCallImpl(m_impl, &COsInstallImpl::GetNextDriver, false);
}
const OsFileAndProcess* COsInstall::GetFirstDriverProcess(const OsInstallDriverItem* a_driver)
{
    return OsCallImpl(m_impl, &COsInstallImpl::GetNextProcessUsingDriver, a_driver, true);
}
const OsFileAndProcess* COsInstall::GetNextDriverProcess(const OsInstallDriverItem* a_driver)
{
    return OsCallImpl(m_impl, &COsInstallImpl::GetNextProcessUsingDriver, a_driver, false);
}
const char* COsInstall::GetFirstDriverProgramGroup(const OsInstallDriverItem* a_driver)
{
    return OsCallImpl(m_impl, &COsInstallImpl::GetNextProgramGroup, a_driver, true);
}
const char* COsInstall::GetNextDriverProgramGroup(const OsInstallDriverItem* a_driver)
{
    return OsCallImpl(m_impl, &COsInstallImpl::GetNextProgramGroup, a_driver, false);
}
OsInstallDriverItem* COsInstall::FindDriver(const char* a_name)
{
    return OsCallImpl(m_impl, &COsInstallImpl::FindDriver, a_name);
}
// If the deletion is refused, for example because the driver is in use, *a_steps still receives a
// list, which contains only the null pointer.
EOSSTS COsInstall::DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                                const char* const** a_steps)
{
    return OsCallImpl(m_impl, &COsInstallImpl::DeleteDriver, a_driver, a_isDryRun, a_steps);
}
// Overwrites the deletionFlags of each flatbed driver it deletes with OS_INSTALLDELETE_ALL, so the
// brand's folders are deleted too if no driver remains.
EOSSTS COsInstall::DeleteFlatbeds(bool a_isDryRun)
{
    return OsCallImpl(m_impl, &COsInstallImpl::DeleteFlatbeds, a_isDryRun);
}
EOSSTS COsInstall::DeleteBrand(bool a_isDryRun)
{
    return OsCallImpl(m_impl, &COsInstallImpl::DeleteBrand, a_isDryRun);
}
// Ignores deletionFlags. A null driver gives OS_STS_FAILED, but an empty list gives
// OS_STS_FILENOTFOUND.
EOSSTS COsInstall::DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun)
{
    return OsCallImpl(m_impl, &COsInstallImpl::DeleteProgramGroup, a_driver, a_isDryRun);
}
EOSSTS COsInstall::DeleteStiWia(OsInstallDriverItem*, bool) { return OS_STS_FILENOTFOUND; }
