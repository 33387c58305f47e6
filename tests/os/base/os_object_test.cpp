#include "os/base/os_object.h"

#include <gtest/gtest.h>

#include "os/base/memory/os_cosmem.h"
#include "os/process/os_cossync.h"

namespace {

class CFooImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_pfooimpl is null...";
    EOSSTS Open(const char* a_name)
    {
        return a_name == nullptr ? OS_STS_BADARGUMENT : OS_STS_SUCCESS;
    }
    int Count() const { return 3; }
    void Close() {}
};

TEST(Facade, ForwardsOrReturnsADefault)
{
    static_assert(OsGetClassName<COsMem>() == "COsMem");
    OsPtr<CFooImpl> impl = OS_NEW(CFooImpl);
    EXPECT_EQ(OS_STS_SUCCESS, OsCallImpl(impl, &CFooImpl::Open, "name"));
    EXPECT_EQ(OS_STS_BADARGUMENT, OsCallImpl(impl, &CFooImpl::Open, nullptr));
    EXPECT_EQ(3, OsCallImpl(impl, &CFooImpl::Count));
    OsCallImpl(impl, &CFooImpl::Close);

    impl.reset();
    EXPECT_EQ(OS_STS_FAILED, OsCallImpl(impl, &CFooImpl::Open, "name"));
    EXPECT_EQ(0, OsCallImpl(impl, &CFooImpl::Count));
    EXPECT_EQ(-1, OsCallImplOr(-1, impl, &CFooImpl::Count));
    OsCallImpl(impl, &CFooImpl::Close);
}

TEST(SpinWord, ReportsWhetherItIsLocked)
{
    OsRawSpinLock word;
    EXPECT_EQ(OS_STS_SUCCESS, COsSync::SpinLockNoWait(word));
    EXPECT_EQ(OS_STS_BUSY, COsSync::SpinLockNoWait(word));
    EXPECT_TRUE(word.IsHeld());
    COsSync::SpinUnlock(word);
    EXPECT_FALSE(word.IsHeld());
}

} // namespace
