#include "os/file/os_cosfileinuse.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "tests/support/running_services.h"

namespace {

namespace fs = std::filesystem;

class FilesInUse : public testing::Test {
protected:
    ~FilesInUse() override { OsMemFree(m_rows); }

    // Installs a program with the name lsof that prints a_output, and puts it first in the search
    // path.
    void InstallFakeLsof(const std::string& a_output)
    {
        TemporaryRoot::Write(Path("bin/output"), a_output);
        TemporaryRoot::Write(Path("bin/lsof"), "#!/bin/sh\necho \"$@\" > \"${0%lsof}arguments\"\n"
                                               "exec /bin/cat \"${0%lsof}output\"\n");
        fs::permissions(Path("bin/lsof"), fs::perms::owner_all);
        setenv("PATH", Path("bin").c_str(), 1);
    }
    EOSSTS FindProcesses(const std::string& a_file, bool a_onePerProcess = false)
    {
        const char* files[] = {"/no/such/file", a_file.c_str(), nullptr};
        OsMemFree(std::exchange(m_rows, nullptr));
        return COsFile::FilesInUse(files, &m_rows, a_onePerProcess);
    }
    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }

    RunningServices m_services;
    OsFileAndProcess* m_rows = nullptr;
};

TEST_F(FilesInUse, FindsThisProcess)
{
    const std::string file = Path("fichier ouvert à l'écriture");
    setenv("LC_ALL", "C", 1);
    const std::ofstream held(file);
    ASSERT_EQ(OS_STS_SUCCESS, FindProcesses(file));
    ASSERT_NE(0u, m_rows[0].processId);
    for (const OsFileAndProcess* row = m_rows; row->processId != 0; ++row) {
        EXPECT_EQ(static_cast<uint64_t>(getpid()), row->processId);
        EXPECT_EQ(file, row->file);
    }
}

TEST_F(FilesInUse, ReadsALongListToItsEnd)
{
    std::string output = "COMMAND PID TID USER FD TYPE DEVICE SIZE/OFF NODE NAME\n";
    while (output.size() < 2'000'000) {
        output += "sh 77 0 3r REG 8,1 10 77 /usr/lib/x86_64-linux-gnu/some/other/library.so\n";
    }
    InstallFakeLsof(output + "tail 4242 0 3r REG 8,1 10 77 /var/log/a.log\n"
                             "tail 4242 0 4r REG 8,1 10 77 /var/log/a.log\n"
                             "cat\t43\t0 4r REG 8,1 10 77\t/var/log/a.log (deleted)\n"
                             "/var/log/a.log 44 0\n"
                             "sh 45 0 cwd DIR 8,1 10 77 /mnt/var/log/a.log\n"
                             "lsof: WARNING: can't stat() /var/log/a.log\n");
    ASSERT_EQ(OS_STS_SUCCESS, FindProcesses("/var/log/a.log"));
    EXPECT_STREQ("cat", m_rows[0].program);
    EXPECT_EQ(43u, m_rows[0].processId);
    EXPECT_STREQ("/var/log/a.log (deleted)", m_rows[0].file);
    EXPECT_STREQ("tail", m_rows[1].program);
    EXPECT_STREQ("/var/log/a.log", m_rows[1].file);
    EXPECT_EQ(4242u, m_rows[2].processId);
    EXPECT_EQ(0u, m_rows[3].processId);
    EXPECT_EQ("-l -P -n\n", TemporaryRoot::Read(Path("bin/arguments")));

    ASSERT_EQ(OS_STS_SUCCESS, FindProcesses("/var/log/a.log", true));
    EXPECT_EQ(4242u, m_rows[1].processId);
    EXPECT_EQ(0u, m_rows[2].processId);
}

TEST_F(FilesInUse, TerminatesAFullTable)
{
    std::string output;
    for (int i = 1; i <= 300; ++i) {
        output += "sh " + std::to_string(i) + " 0 /f\n";
    }
    InstallFakeLsof(output);
    ASSERT_EQ(OS_STS_SUCCESS, FindProcesses("/f"));
    EXPECT_NE(0u, m_rows[254].processId);
    EXPECT_EQ(0u, m_rows[255].processId);
}

TEST_F(FilesInUse, FailsIfTheProcessesCannotBeListed)
{
    InstallFakeLsof("");
    EXPECT_EQ(OS_STS_FAILED, FindProcesses("/f"));
    fs::remove(Path("bin/lsof"));
    EXPECT_EQ(OS_STS_FAILED, FindProcesses("/f"));
    EXPECT_EQ(nullptr, m_rows);

    const char* none[] = {nullptr};
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::FilesInUse(none, &m_rows, false));
    EXPECT_EQ(0u, m_rows[0].processId);
}

} // namespace
