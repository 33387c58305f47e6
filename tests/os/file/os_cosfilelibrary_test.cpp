#include "os/file/os_cosfile.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <link.h>
#include <unistd.h>

#include "os/document/os_cosxml.h"
#include "tests/support/installed_tree.h"

class CFileTestHandler {
public:
    OS_XML_HANDLER(CFileTestHandler, EnterTask) { return OS_STS_UPDATE; }
};

// These functions replace functions of the simulator's library. They are at global scope, so that
// they have the same symbols as the original ones.
struct SimCallback;
__attribute__((used)) int CSimTolvane_Create(SimCallback*) { return 7; }
class CFileTestSimulator {
public:
    __attribute__((used)) static int CFileTestSimulator_Read(SimCallback*) { return 8; }
};
int (*volatile g_fileTestRead)(SimCallback*) = CFileTestSimulator::CFileTestSimulator_Read;

namespace {

class SharedLibrary : public testing::Test {
protected:
    // Copies the C math library, because no other code has loaded the copy. The name of the folder
    // contains ".so", which must not be mistaken for the extension of the file.
    SharedLibrary() : m_path(m_tree.Path("j.sommer/libcopy"))
    {
        void* const library = dlopen("libm.so.6", RTLD_LAZY);
        link_map* map = nullptr;
        EXPECT_EQ(0, dlinfo(library, RTLD_DI_LINKMAP, &map));
        TemporaryRoot::Write(m_path + ".so", TemporaryRoot::Read(map->l_name));
    }

    TemporaryRoot m_tree;
    std::string m_path;
    COsFile m_file;
};

TEST_F(SharedLibrary, IsLoadedByFullOrRelativePathAndUnderAnotherName)
{
    EXPECT_TRUE(COsFile::SharedLibraryExists(m_path.c_str()));
    EXPECT_EQ(OS_STS_FAILED, m_file.SharedLibraryLoad(m_path.c_str(), OS_FILEOPEN_EXISTING));
    EXPECT_FALSE(m_file.SharedLibraryInUse());
    EXPECT_EQ(nullptr, m_file.SharedLibraryGetProc("cos"));

    EXPECT_EQ(OS_STS_SUCCESS, m_file.SharedLibraryLoad(m_path.c_str()));
    EXPECT_NE(nullptr, m_file.SharedLibraryGetProc("cos"));
    EXPECT_EQ(nullptr, m_file.SharedLibraryGetProc("no_such_function"));
    COsFile second;
    EXPECT_EQ(OS_STS_SUCCESS, second.SharedLibraryLoad(m_path.c_str(), OS_FILEOPEN_EXISTING));
    second.SharedLibraryFree();
    EXPECT_TRUE(m_file.SharedLibraryInUse());
    m_file.SharedLibraryFree();
    EXPECT_FALSE(m_file.SharedLibraryInUse());

    ASSERT_EQ(0, chdir(m_tree.Path("j.sommer").c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SharedLibraryLoad("libcopy"));
    ASSERT_EQ(0, chdir("/"));
    const std::string shorter = m_path.substr(0, m_path.size() - 2);
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SharedLibraryLoad(shorter.c_str(), OS_FILEOPEN_CREATE, "+py",
                                                       OS_SHAREFLAG_ALTSEARCH));
    EXPECT_EQ(OS_STS_FAILED, m_file.SharedLibraryLoad(shorter.c_str(), OS_FILEOPEN_CREATE, "py"));
    EXPECT_EQ(OS_STS_FAILED, m_file.SharedLibraryLoad(shorter.c_str()));
    EXPECT_FALSE(m_file.SharedLibraryInUse());
}

TEST(HandlerSymbols, AreFoundByTheNamesInTemplates)
{
    COsFile file;
    const auto find = [&file](const char* a_name, EOSFILEMANGLE a_mangle) {
        return file.SharedLibraryGetProc(a_name, nullptr, a_mangle);
    };
    using Handler = EOSSTS (*)(OsXmlCallback*);
    const auto handler =
        reinterpret_cast<Handler>(find("CFileTestHandler_EnterTask", OS_FILEMANGLE_XML));
    ASSERT_NE(nullptr, handler);
    CFileTestHandler object;
    OsXmlCallback callback = {};
    callback.object = &object;
    EXPECT_EQ(OS_STS_UPDATE, handler(&callback));
    EXPECT_EQ(nullptr, find("CFileTestHandler_Missing", OS_FILEMANGLE_XML));
    EXPECT_EQ(nullptr, find("NoUnderscore", OS_FILEMANGLE_XML));
    EXPECT_EQ(nullptr, find("CFileTestHandler_EnterTask", static_cast<EOSFILEMANGLE>(4)));

    EXPECT_EQ(reinterpret_cast<void*>(&CSimTolvane_Create),
              find("CAnything_Create", OS_FILEMANGLE_SIMULATOR));
    EXPECT_EQ(reinterpret_cast<void*>(g_fileTestRead),
              find("CFileTestSimulator_Read", OS_FILEMANGLE_SIMULATOR));
}

} // namespace
