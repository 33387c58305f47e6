// Tests of the programs that are started by scanner buttons: which program is started, as which
// user, and how often.

#include "os/monitor/os_monitorprograms.h"

#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/keyctl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/network/os_panelbuttons.h"
#include "os/process/os_cosprocess.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;

using testing::HasSubstr;

namespace {

// Starts the program of a button for the event a_args[1], as the processes of the scanner service
// do. a_args[0] is the INI file that specifies the folders of the test.
SECOND_PROCESS(ButtonStarter)
{
    setenv("TAV_OVERRIDEINI", a_args[0].c_str(), 1);
    OsServicesStart(nullptr);
    std::puts("ready");
    while (std::getchar() != EOF) {
        std::ignore = OsStartButtonProgramOnce(OsButtonFilePath("one"), 3, a_args[1]);
        std::puts("done");
    }
    OsServicesStop();
    return 0;
}

// Writes the button file a_args[1] as the user a_args[0].
SECOND_PROCESS(ButtonSaver)
{
    const bool isHim = setuid(static_cast<uid_t>(std::stoul(a_args[0]))) == 0;
    return isHim ? COsFile::WriteFile(a_args[1].c_str(), "<ocpbuttons></ocpbuttons>") : -1;
}

class ButtonPrograms : public testing::Test {
protected:
    ButtonPrograms()
    {
        // Other users must be able to start programs in this folder.
        chmod(m_tree.RootPath().c_str(), 0755);
        fs::create_directories(m_tree.Path("out"));
        chmod(m_tree.Path("out").c_str(), 0777);
        // The last number in the output must be 0: a driver that the program opens must not use the
        // arguments of the scanner service.
        TemporaryRoot::Write(m_program, "#!/bin/sh\n(id -u; echo $HOME; echo \"$*\" "
                                        "$(env | grep -c ^TAV_OSSERVICESARGUMENTS)) >> " +
                                            m_out + "\n");
        chmod(m_program.c_str(), 0755);
    }
    // Starts a shell script as the user "daemon", and returns what the script writes.
    std::string RunAsDaemon(const std::string& a_script, size_t a_lines)
    {
        TemporaryRoot::Write(m_program, "#!/bin/sh\n(" + a_script + ") >> " + m_out + "\n");
        SetButton("his", getpwnam("daemon")->pw_uid);
        EXPECT_TRUE(OsStartButtonProgramOnce(OsButtonFilePath("his"), 3, "press"));
        return WaitForOutput(a_lines);
    }
    void SetButton(const std::string& a_model, uid_t a_owner = 0)
    {
        const std::string file = OsButtonFilePath(a_model);
        TemporaryRoot::Write(file, "<ocpbuttons><button><buttonnumber>3</buttonnumber><program>" +
                                       m_program + "</program><argument>a b</argument>" +
                                       "<argument>c</argument></button></ocpbuttons>");
        ASSERT_EQ(0, chown(file.c_str(), a_owner, a_owner));
        chmod(file.c_str(), a_owner == 0 ? 0755 : 0777);
        // Programs are only started as root if no other user can replace the file.
        m_tree.SetFolderPermissions(file, a_owner == 0 ? 0755 : 0777);
    }
    static void WriteEvent(const std::string& a_model, const std::string& a_members)
    {
        std::ignore = OsReplaceTextFile(OsScannerServiceFilePath("lists", a_model + ".events"),
                                        "{" + a_members + "}");
    }
    std::string WaitForOutput(size_t a_lines)
    {
        EXPECT_TRUE(WaitUntil([&] {
            const std::string out = TemporaryRoot::Read(m_out);
            return std::count(out.begin(), out.end(), '\n') == static_cast<long>(a_lines);
        })) << TemporaryRoot::Read(m_out);
        // Wait for the end of the program, because it isn't started again while it is running.
        EXPECT_TRUE(WaitUntil([&] { return !OsIsProgramRunning(m_program, geteuid()); }));
        return TemporaryRoot::Read(m_out);
    }

    const RunningServices m_services;
    const TemporaryRoot& m_tree = m_services.Tree();
    // The command lines of many other programs contain this name, too. They must not be mistaken
    // for this program.
    const std::string m_program = m_tree.Path("bin/sh");
    const std::string m_out = m_tree.Path("out/started");
    const std::string m_rootOutput = "0\n" + m_tree.RootPath() + "\na b c 0\n";
};

// Any user can write an event. It therefore contains only the number of a button, and the program
// is read from the button file of the model.
TEST_F(ButtonPrograms, AreReadFromTheButtonFileOfTheModel)
{
    WriteEvent("none", "\"program\":\"" + m_program + "\",\"Event\":\"3\"");
    SetButton("one");
    WriteEvent("one", "\"program\":\"/bin/false\",\"Event\":\"3\",\"EventSeqNum\":\"1\"");
    OsButtonPrograms programs;
    programs.MonitorStart();
    EXPECT_EQ(m_rootOutput, WaitForOutput(3));
    WriteEvent("one", "\"Event\":\"monitoring\"");
    WriteEvent("one", "\"Event\":\"3\",\"EventSeqNum\":\"2\"");
    EXPECT_EQ(m_rootOutput + m_rootOutput, WaitForOutput(6));
    programs.MonitorStop();

    // Events from before the start of the service are ignored.
    WriteEvent("one", "\"Event\":\"3\",\"EventSeqNum\":\"3\"");
    fs::last_write_time(OsScannerServiceFilePath("lists", "one.events"),
                        fs::file_time_type::clock::now() - std::chrono::minutes(1));
    programs.MonitorStart();
    EXPECT_EQ(m_rootOutput + m_rootOutput, WaitForOutput(6));
}

TEST_F(ButtonPrograms, StartOnceIfSeveralProcessesReceiveTheEvent)
{
    SetButton("one");
    std::vector<std::unique_ptr<SecondProcess>> starters;
    for (int i = 0; i < 4; ++i) {
        starters.push_back(std::make_unique<SecondProcess>(
            "ButtonStarter", std::vector<std::string>{m_tree.Path("override.ini"), "event"}));
        ASSERT_EQ("ready", starters.back()->ReadLine());
    }
    for (const auto& starter : starters) {
        starter->WriteLine("");
    }
    for (const auto& starter : starters) {
        EXPECT_EQ("done", starter->ReadLine());
    }
    EXPECT_EQ(m_rootOutput, WaitForOutput(3));
    EXPECT_TRUE(OsStartButtonProgramOnce(OsButtonFilePath("one"), 3, "newer"));
    EXPECT_EQ(m_rootOutput + m_rootOutput, WaitForOutput(6));
    EXPECT_TRUE(OsStartButtonProgramOnce(OsButtonFilePath("one"), 3, "event")) << "heard of late";
    EXPECT_FALSE(OsStartButtonProgramOnce(OsButtonFilePath("one"), 4, "other"))
        << "there is no such button";
    EXPECT_EQ(m_rootOutput + m_rootOutput, WaitForOutput(6));
}

TEST_F(ButtonPrograms, RunAsTheOwnerOfTheButtonFile)
{
    const passwd* const user = getpwnam("daemon");
    ASSERT_NE(nullptr, user);
    SetButton("his", user->pw_uid);
    EXPECT_TRUE(OsStartButtonProgramOnce(OsButtonFilePath("his"), 3, "press"));
    const std::string his =
        std::to_string(user->pw_uid) + "\n" + std::string(user->pw_dir) + "\na b c 0\n";
    EXPECT_EQ(his, WaitForOutput(3));
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(OsButtonFilePath("his")))
        << "common to all users";

    // If other users could write a button file of root, its programs aren't started, because their
    // author is unknown. When root saves the file again, only root can write it.
    SetButton("ours");
    const std::string ours = OsButtonFilePath("ours");
    chmod(ours.c_str(), 0777);
    EXPECT_FALSE(OsStartButtonProgramOnce(ours, 3, "press"));
    EXPECT_FALSE(OsStartButtonProgramOnce(ours, 3, "press"));
    const std::string text = TemporaryRoot::Read(ours);
    for (const bool isReplaced : {true, false}) {
        chmod(ours.c_str(), 0777);
        EXPECT_EQ(OS_STS_SUCCESS, isReplaced
                                      ? COsFile::ReplaceFile(ours.c_str(), text.data(), text.size())
                                      : COsFile::WriteFile(ours.c_str(), text.c_str()));
        EXPECT_EQ(0755u, TemporaryRoot::GetPermissions(ours));
    }
    EXPECT_TRUE(OsStartButtonProgramOnce(ours, 3, "press"));
    EXPECT_EQ(his + m_rootOutput, WaitForOutput(6));

    // If other users can write to the folder, they could have moved any file of root there.
    m_tree.SetFolderPermissions(ours, 0777);
    EXPECT_FALSE(OsStartButtonProgramOnce(ours, 3, "next press"));

    // If another user saves the file, it belongs to this user, and its programs are started as this
    // user.
    for (const uid_t next : {user->pw_uid, user->pw_uid + 1}) {
        EXPECT_EQ(OS_STS_SUCCESS,
                  SecondProcess("ButtonSaver", {std::to_string(next), ours}).WaitForExit());
        struct stat state = {};
        EXPECT_EQ(0, stat(ours.c_str(), &state));
        EXPECT_EQ(next, state.st_uid);
    }

    // The images for the buttons are shown on the scanner's panel, where all users see them. They
    // are therefore read with the permissions of the file's owner.
    const std::string secret = m_tree.Path("secret.png");
    const std::string document = "<ocpbuttons><button><buttonnumber>1</buttonnumber><program>" +
                                 m_program + "</program><filename>" + secret +
                                 "</filename></button></ocpbuttons>";
    TemporaryRoot::Write(secret, "png");
    const auto picture = [&](uid_t a_owner) {
        OsPanelButtons buttons;
        EXPECT_TRUE(OsReadPanelButtons(document, a_owner, "ann", 9, &buttons));
        return buttons.eventButtons;
    };
    chmod(secret.c_str(), 0640);
    EXPECT_THAT(picture(user->pw_uid), HasSubstr("\"Image\":\"\""));
    EXPECT_THAT(picture(0), HasSubstr("\"Image\":\"cG5n\""));
    chmod(secret.c_str(), 0644);
    EXPECT_THAT(picture(user->pw_uid), HasSubstr("\"Image\":\"cG5n\""));
}

// Otherwise the program could type commands into root's terminal, or read root's passwords.
TEST_F(ButtonPrograms, OfOtherUsersInheritNoSecretsOfRoot)
{
    setenv("BACKUP_PASSWORD", "secret", 1);
    setenv("LANG", "en_US.UTF-8", 1);
    const int secretFile = open(m_tree.Path("secret").c_str(), O_CREAT | O_RDWR, 0600);
    ASSERT_LE(0, secretFile);
    ASSERT_EQ(0, dup2(secretFile, STDIN_FILENO));
    syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr);
    syscall(SYS_add_key, "user", "backup-key", "secret", 6, KEY_SPEC_SESSION_KEYRING);
    umask(0);
    EXPECT_EQ("session 1\n/dev/null\n" + m_program + "\n<> en_US.UTF-8 0022\n",
              RunAsDaemon("echo session $(($(cut -d' ' -f6 /proc/$$/stat) == $$))\n"
                          "readlink /proc/$$/fd/* | sort -u\n"
                          "grep backup-key /proc/keys\n"
                          "echo \"<$BACKUP_PASSWORD> $LANG $(umask)\"",
                          4));
}

TEST_F(ButtonPrograms, OfOtherUsersCanScan)
{
    const fs::path libraries = m_tree.Path("opt/morva/tav100/lib");
    fs::create_directories(libraries.parent_path());
    fs::copy(STAGE_DIR "/opt/morva/tav100/lib", libraries,
             fs::copy_options::recursive | fs::copy_options::skip_symlinks);
    fs::copy_file(BUILD_DIR "/scan", m_tree.Path("bin/scan"));
    EXPECT_EQ("0\n", RunAsDaemon(m_tree.Path("bin/scan ") + (libraries / "scancore.so ").string() +
                                     m_tree.Path("out/pages") + " 1 > /dev/null; echo $?",
                                 1));
    EXPECT_TRUE(fs::exists(m_tree.Path("out/pages/page0001.tif")));
}

} // namespace
