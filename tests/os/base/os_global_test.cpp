// The services' objects, while other threads of the host still ask for them.

#include "os/base/os_global.h"

#include <atomic>
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfile.h"
#include "tests/support/running_services.h"
#include "tests/support/scarce_memory.h"

namespace {

TEST(Services, StopWhileOtherThreadsWork)
{
    const InstalledTree tree;
    std::atomic<bool> isOver = false;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!isOver) {
                OS_LOG_ERROR("still here");
                OsBuffer<char> buffer;
                EXPECT_TRUE(buffer.Alloc(100, OS_SOURCE, __LINE__));
                EXPECT_LT(std::strlen(COsCfg::GetText(OS_CFGTAG_TAV_LOG)), 1000U);
            }
        });
    }
    for (int i = 0; i < 50; ++i) {
        OsServicesStart(nullptr);
        OsServicesStop();
    }
    isOver = true;
}

TEST(Services, ABufferMayOutliveThem)
{
    const InstalledTree tree;
    OsBuffer<char> buffer;
    OsServicesStart(nullptr);
    ASSERT_TRUE(buffer.Alloc(100, OS_SOURCE, __LINE__));
    OsServicesStop();
    OsServicesStart(nullptr);
    buffer.Free();
    const std::string log = InstalledTree::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("Can't find managed item")));
    OsServicesStop();
}

// Whatever allocation fails, callers get an answer.
TEST(Services, NeverThrowAtACallerWithoutMemory)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer allocates";
#endif
    const RunningServices services;
    const std::string path = services.Tree().Path("file.txt");
    const std::string text(1000, 'x');
    const std::string task = "<task><open><name>" + text + "</name></open></task>";
    const auto work = [&] {
        COsXml xml;
        std::ignore = xml.DocumentLoad(task.c_str());
        std::ignore = xml.NodeChild();
        COsXmlTask reply(nullptr, 0);
        reply.StartTask(1, 1, "success");
        reply.AddArgument("name", text.c_str());
        reply.FinalizeTask();
        COsFile file;
        std::ignore = file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE,
                                OS_FILESHARE_READWRITE);
        std::ignore = file.Close();
        OS_LOG_ERROR("%s", text.c_str());
    };
    int good = 0;
    do {
        const ScarceMemory scarce(good);
        ASSERT_NO_THROW(work()) << good;
    } while (ScarceMemory::HasFailed() && ++good < 1000);
    EXPECT_GT(good, 5);
    EXPECT_LT(good, 1000);
}

} // namespace
