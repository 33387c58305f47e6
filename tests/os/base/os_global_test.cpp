// Tests that other threads of the host process may use the OS services while these start and stop,
// and when memory is short.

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
#include "os/file/package/os_cosfilepackage.h"
#include "os/start/os_services.h"
#include "tests/support/running_services.h"
#include "tests/support/scarce_memory.h"

namespace {

TEST(Services, CanStopWhileOtherThreadsUseThem)
{
    const TemporaryRoot tree;
    std::atomic<bool> isOver = false;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!isOver) {
                OS_LOG_ERROR("still here");
                OsBuffer<char> buffer;
                EXPECT_TRUE(buffer.Alloc(100, OS_SOURCE, __LINE__));
                EXPECT_LT(OsGetCfgText(OS_CFGTAG_TAV_LOG).size(), 1000U);
                EXPECT_LE(0, COsCfg::GetLong(OS_CFGTAG_VERSION_MAJOR_NUM, 0));
            }
        });
    }
    for (int i = 0; i < 50; ++i) {
        OsServicesStart(nullptr);
        OsServicesStop();
    }
    isOver = true;
}

TEST(Services, ABufferCanBeFreedAfterARestart)
{
    const TemporaryRoot tree;
    OsBuffer<char> buffer;
    OsServicesStart(nullptr);
    ASSERT_TRUE(buffer.Alloc(100, OS_SOURCE, __LINE__));
    OsServicesStop();
    OsServicesStart(nullptr);
    buffer.Free();
    const std::string log = TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("Can't find managed item")));
    OsServicesStop();
}

// Repeats a_work while memory is short. At first, all allocations fail. In each round, more of them
// succeed. a_work must never throw an exception.
template <class Work>
void ExpectNoExceptionWithoutMemory(Work a_work)
{
    constexpr int most = 100'000;
    int good = 0;
    do {
        const FailingAllocations scarce(good);
        ASSERT_NO_THROW(a_work()) << good;
    } while (FailingAllocations::HasFailed() && (good += 1 + good / 100) < most);
    EXPECT_GT(good, 5);
    EXPECT_LT(good, most);
}

TEST(Services, ThrowNoExceptionsWithoutMemory)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer allocates";
#elif defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "std::call_once hangs after an exception";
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
    ExpectNoExceptionWithoutMemory(work);
}

// If memory is short, the functions for files must not throw exceptions, either.
TEST(Services, FileFunctionsThrowNoExceptionsWithoutMemory)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer allocates";
#endif
    const RunningServices services;
    const TemporaryRoot& tree = services.Tree();
    const std::string folder = tree.Path("a folder with a name that no small text holds/below");
    const std::string file = folder + "/file.txt";
    const std::string ini = folder + "/file.ini";
    const std::string unpacked = folder + " unpacked";
    const std::string package = tree.Path("a package with a name that is long, too.pak");
    const auto work = [&] {
        std::ignore = COsFile::Create(folder.c_str());
        std::ignore = COsFile::WriteFile(file.c_str(), "text");
        std::ignore = COsFile::Copy(file.c_str(), ini.c_str());
        std::ignore = COsFile::ReplaceFile(file.c_str(), "other", 5);
        std::ignore = COsCfg::ProfileSet(ini.c_str(), "section", "a key", "value");
        std::ignore = COsCfg::ProfileFlush(ini.c_str());
        std::ignore = COsFile::Package(package.c_str(), folder.c_str(), true, OS_FILEPACKAGE_NEW,
                                       true, OS_FILECOMPRESSION_TEXT, nullptr, nullptr);
        std::ignore = COsFile::Unpackage(unpacked.c_str(), package.c_str(), false, nullptr, false);
        std::ignore = COsFile::Delete(folder.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE);
    };
    ExpectNoExceptionWithoutMemory(work);
}

} // namespace
