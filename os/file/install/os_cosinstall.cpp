// The functions of COsInstall, which forward each call to COsInstallImpl, and the functions that
// return drivers, processes and program groups one by one.

#include "os/file/install/os_cosinstallimpl.h"

// Returns a pointer to the element with the index *a_next and increments *a_next. Returns null
// after the last element. If a_isFirst is true, starts again with the first element.
template <class T>
static auto* Walk(T& a_list, bool a_isFirst, size_t* a_next)
{
    *a_next = a_isFirst ? 0 : *a_next;
    return *a_next < a_list.size() ? &a_list[(*a_next)++] : nullptr;
}

OsInstallDriverItem* COsInstallImpl::GetDriver(bool a_isFirst)
{
    m_process = 0;
    m_programGroup = 0;
    return Walk(m_drivers, a_isFirst, &m_driver);
}

const OsFileAndProcess* COsInstallImpl::GetProcess(const OsInstallDriverItem* a_driver,
                                                   bool a_isFirst)
{
    return a_driver == nullptr ? nullptr : Walk(a_driver->processes, a_isFirst, &m_process);
}

const char* COsInstallImpl::GetProgramGroup(const OsInstallDriverItem* a_driver, bool a_isFirst)
{
    const std::string* group =
        a_driver == nullptr ? nullptr : Walk(a_driver->programGroups, a_isFirst, &m_programGroup);
    return group == nullptr ? nullptr : group->c_str();
}

COsInstall::COsInstall(const OsFileProductList* a_products)
    : m_impl(OS_NEW(COsInstallImpl, a_products))
{
}
COsInstall::~COsInstall() = default;

EOSSTS COsInstall::UpdateDriverInfo(bool a_ignoreLogFolders)
{
    return Forward(m_impl, &COsInstallImpl::UpdateDriverInfo, a_ignoreLogFolders);
}
OsInstallDriverItem* COsInstall::GetFirstDriver()
{
    return Forward(m_impl, &COsInstallImpl::GetDriver, true);
}
OsInstallDriverItem* COsInstall::GetNextDriver()
{
    return Forward(m_impl, &COsInstallImpl::GetDriver, false);
}
const OsFileAndProcess* COsInstall::GetFirstDriverProcess(const OsInstallDriverItem* a_driver)
{
    return Forward(m_impl, &COsInstallImpl::GetProcess, a_driver, true);
}
const OsFileAndProcess* COsInstall::GetNextDriverProcess(const OsInstallDriverItem* a_driver)
{
    return Forward(m_impl, &COsInstallImpl::GetProcess, a_driver, false);
}
const char* COsInstall::GetFirstDriverProgramGroup(const OsInstallDriverItem* a_driver)
{
    return Forward(m_impl, &COsInstallImpl::GetProgramGroup, a_driver, true);
}
const char* COsInstall::GetNextDriverProgramGroup(const OsInstallDriverItem* a_driver)
{
    return Forward(m_impl, &COsInstallImpl::GetProgramGroup, a_driver, false);
}
OsInstallDriverItem* COsInstall::FindDriver(const char* a_name)
{
    return Forward(m_impl, &COsInstallImpl::FindDriver, a_name);
}
EOSSTS COsInstall::DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                                const char* const** a_steps)
{
    return Forward(m_impl, &COsInstallImpl::DeleteDriver, a_driver, a_isDryRun, a_steps);
}
EOSSTS COsInstall::DeleteFlatbeds(bool a_isDryRun)
{
    return Forward(m_impl, &COsInstallImpl::DeleteFlatbeds, a_isDryRun);
}
EOSSTS COsInstall::DeleteBrand(bool a_isDryRun)
{
    return Forward(m_impl, &COsInstallImpl::DeleteBrand, a_isDryRun);
}
EOSSTS COsInstall::DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun)
{
    return Forward(m_impl, &COsInstallImpl::DeleteProgramGroup, a_driver, a_isDryRun);
}
EOSSTS COsInstall::DeleteStiWia(OsInstallDriverItem*, bool) { return OS_STS_FILENOTFOUND; }
