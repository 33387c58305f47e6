/*
 * Lets the uninstaller delete drivers from a small copy of a Linux machine and checks what
 * remains. The fixture builds the machine in a temporary folder, and Run starts a second process
 * that makes this folder its root, executes commands in order and prints the results. The tests
 * compare this output, and often the lists of files before and after. A command that deletes a
 * driver needs an earlier "list" in the same run, since this fills the list in which drivers are
 * looked up. The tests are skipped if the process may not change its root folder.
 */
#include "os/file/install/os_cosinstall.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <iostream>
#include <sched.h>
#include <set>
#include <sstream>
#include <sys/mount.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/start/os_services.h"
#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"

namespace {

namespace fs = std::filesystem;

// Accessories refer to the device name of another entry: "Flat 7" is the model flat7. The two
// flatbeds name each other, which must not confuse the deletion. "MORVA" belongs to the same brand
// as "Morva", tav100 exists under two brands, and ".." would lead out of the brand's folder.
const OsFileProductList s_products[] = {
    {"Morva", "tav100", "adf", {"Flat 7"}, {{"TAV 100", "0x1234", "0x5678"}}},
    {"MORVA", "tav200", "adf", {}, {{"TAV 200", "1234", "9999"}}},
    {"Morva", "tav300", "adf", {"Flat 9"}, {{"TAV 300", "1234", "aaaa"}}},
    {"Morva", "flat7", "flatbed", {"Flat 8"}, {{"Flat 7", "1234", "bbbb"}}},
    {"Morva", "flat8", "flatbed", {"Flat 7"}, {{"Flat 8", "1234", "cccc"}}},
    {"Morva", "..", "adf", {}, {}},
    {"Acme", "tav100", "adf", {}, {}},
    {"Acme", "acme1", "adf", {}, {}},
    {},
};

// Updates the list of drivers and prints the status of this update, followed by a line for each
// driver with the programs that use it. The position in the list is kept in a_install, so loops
// over the drivers can't be nested.
void PrintDrivers(COsInstall& a_install)
{
    std::cout << a_install.UpdateDriverInfo(false) << '\n';
    for (const auto* driver = a_install.GetFirstDriver(); driver != nullptr;
         driver = a_install.GetNextDriver()) {
        std::cout << driver->name << ' ' << driver->status;
        for (const auto* process = a_install.GetFirstDriverProcess(driver); process != nullptr;
             process = a_install.GetNextDriverProcess(driver)) {
            std::cout << ' ' << process->program;
        }
        std::cout << '\n';
    }
}

// Prints the steps of the deletion and then its status. An unknown name is passed on as a null
// pointer to get the status for it. DeleteDriver must set steps even if it fails, because the loop
// reads the list without a check.
void Delete(COsInstall& a_install, const std::string& a_name, unsigned a_flags, bool a_isDryRun)
{
    OsInstallDriverItem* driver = a_install.FindDriver(a_name.c_str());
    const char* const* steps = nullptr;
    if (driver != nullptr) {
        driver->deletionFlags = a_flags;
    }
    const EOSSTS status = a_install.DeleteDriver(driver, a_isDryRun, &steps);
    for (; *steps != nullptr; ++steps) {
        std::cout << *steps << '\n';
    }
    std::cout << status << '\n';
}

// Runs an uninstaller that can only change files below a_args[0], which is its root folder. The
// other arguments are the commands to execute.
SECOND_PROCESS(Uninstaller)
{
    OsServicesStart(nullptr);
    // The process gets its own view of the mounted folders, and the private flag keeps its changes
    // from spreading to the real machine. The command "mount" does nothing if this fails.
    const bool hasOwnMounts = unshare(CLONE_NEWNS) == 0 &&
                              mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    // chroot doesn't change the current folder, which would still lie outside the new root without
    // chdir.
    if (chroot(a_args[0].c_str()) != 0 || chdir("/") != 0) {
        std::cout << "no root folder of its own\n";
        return 0;
    }
    if (!fs::exists("/test-root")) {
        // Never uninstall anything on the real machine.
        return 1;
    }
    // Programs are found only in the /bin folder of the copy, which contains a replacement for
    // lsof.
    setenv("PATH", "/bin", 1);
    COsInstall install(s_products);
    for (size_t i = 1; i < a_args.size(); ++i) {
        std::istringstream words(a_args[i]);
        std::string command;
        std::string name;
        unsigned flags = 0;
        // Words that are missing leave the name empty and the flags at 0.
        words >> command >> name >> flags;
        // The brand is taken from the command as it stands, not from the split words, so that it
        // can be empty: "brand " passes the empty rest behind the space.
        if (command == "brand") {
            std::ignore = g_poscfg->Set(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT,
                                        a_args[i].c_str() + command.size() + 1);
        } else if (command == "mount") {
            // Shows /home a second time at the given place, so that a careless deletion there
            // would hit the files of users.
            if (hasOwnMounts) {
                mount("/home", name.c_str(), nullptr, MS_BIND, nullptr);
            }
        } else if (command == "user") {
            std::cout << setuid(65'534) << '\n';
        } else if (command == "list") {
            PrintDrivers(install);
        } else if (command == "deletebrand") {
            std::cout << install.DeleteBrand(false) << '\n';
        } else if (command == "deleteflatbeds") {
            std::cout << install.DeleteFlatbeds(false) << '\n';
        } else {
            // Every other command is a deletion, and "dry" only lists its steps.
            Delete(install, name, flags, command == "dry");
        }
    }
    // Run reads lines until it finds this one.
    std::cout << "end\n";
    return 0;
}

class Install : public testing::Test {
protected:
    // Without commands, the uninstaller only tries to change its root folder. The check is made
    // here because a test can be skipped in SetUp, but not by the constructor.
    void SetUp() override
    {
        if (Run({}) == "no root folder of its own\n") {
            GTEST_SKIP() << "this process may not change its root folder";
        }
    }

    // Installs two scanners of the brand, and puts files of other brands and programs beside them
    // that have to survive.
    Install()
    {
        CopyProgram("/bin/sh");
        CopyProgram("/usr/bin/env");
        WriteFile("/test-root");
        // The replacement prints a prepared list. It uses only commands that are built into the
        // shell, since the copy has no other programs for this.
        WriteFile("/bin/lsof",
                  "#!/bin/sh\nwhile read -r line; do echo \"$line\"; done < /lsof.txt\n");
        fs::permissions(Path("/bin/lsof"), fs::perms::owner_all);
        WriteFile("/lsof.txt", "COMMAND PID USER FD TYPE DEVICE SIZE/OFF NODE NAME\n");
        // These numbers are those of the TAV 200, which is therefore reported as online.
        WriteFile("/sys/bus/usb/devices/1-1/idVendor", "1234\n");
        WriteFile("/sys/bus/usb/devices/1-1/idProduct", "9999\n");

        InstallDriver("/opt/morva/tav100");
        InstallDriver("/opt/morva/tav200");
        WriteFile("/opt/morva/common/const.ini");
        WriteFile("/opt/morva/vuscannerservice/lib/service.so");
        WriteFile("/opt/acme/acme1/lib/x.so");
        WriteFile("/opt/other/x");
        WriteFile("/var/morva/tav100/log/driver.log");
        WriteFile("/var/tav_morva/tav100/log/driver.log");
        WriteFile("/etc/sane.d/tav100.conf");
        // The model is listed twice, the last time without a line end, and tav1001 begins with the
        // same name. The same trap is set for the libraries below.
        WriteFile("/etc/sane.d/dll.conf", "tav100\n# a comment\ntav100\ntav1001\ntav100");
        WriteFile("/usr/lib/sane/libsane-tav100.so.1");
        WriteFile("/usr/lib/sane/libsane-tav1001.so.1");
    }

    // a_path must start with a slash, because the two parts are simply joined. An empty path gives
    // the root folder of the copy.
    std::string Path(const std::string& a_path) const { return m_tree.Path("machine") + a_path; }
    void WriteFile(const std::string& a_path, const std::string& a_content = "x") const
    {
        TemporaryRoot::Write(Path(a_path), a_content);
    }
    void InstallDriver(const std::string& a_folder) const
    {
        WriteFile(a_folder + "/lib/setup.txt",
                  "cd=42\r\nDialog=The " + fs::path(a_folder).filename().string() + "\r\n");
        const std::string script = a_folder + "/install/uninstall.sh";
        // The script leaves a file beside the driver's folder, so the proof that it ran outlasts
        // the deletion of the folder. Its path is the one inside the new root, without Path.
        WriteFile(script, "#!/bin/sh\necho ran > " + a_folder + ".ran\n");
        fs::permissions(Path(script), fs::perms::owner_all);
    }
    // Copies a program and the libraries that it needs into the root folder of the uninstaller.
    void CopyProgram(const std::string& a_path) const
    {
        const auto copy = [this](const std::string& a_file) {
            fs::create_directories(fs::path(Path(a_file)).parent_path());
            // The two programs share libraries, and copying one of them again would be an error
            // without this option.
            fs::copy_file(a_file, Path(a_file), fs::copy_options::skip_existing);
        };
        copy(a_path);
        FILE* list = popen(("ldd " + a_path).c_str(), "r");
        char word[512];
        // The words of ldd that start with a slash are the paths of libraries. The limit of 511
        // leaves room for the null.
        while (std::fscanf(list, "%511s", word) == 1) {
            if (word[0] == '/') {
                copy(word);
            }
        }
        pclose(list);
    }

    // Runs the uninstaller with the given commands, and returns its output.
    std::string Run(std::vector<std::string> a_commands) const
    {
        // The uninstaller expects its root folder as the first argument.
        a_commands.insert(a_commands.begin(), Path(""));
        SecondProcess uninstaller("Uninstaller", a_commands);
        std::string shown;
        for (std::string line; (line = uninstaller.ReadLine()) != "end";) {
            shown += line + '\n';
            // A process that ended early doesn't print "end". Empty lines in a row are then the
            // sign to stop, without which the loop would go on forever.
            if (shown.ends_with("\n\n\n") || line.starts_with("no root")) {
                break; // the uninstaller has ended
            }
        }
        return shown;
    }
    std::set<std::string> ListFiles() const
    {
        std::set<std::string> files;
        // Links are listed, but the folders that they point to aren't entered.
        for (const auto& entry : fs::recursive_directory_iterator(Path(""))) {
            files.insert('/' + fs::relative(entry.path(), Path("")).string());
        }
        return files;
    }
    // Returns the files and folders that have been deleted since a_before. The contents of a
    // deleted folder aren't included.
    std::set<std::string> ListDeletedFiles(const std::set<std::string>& a_before) const
    {
        const std::set<std::string> after = ListFiles();
        std::set<std::string> deleted;
        for (const std::string& file : a_before) {
            if (!after.contains(file) && fs::exists(Path(fs::path(file).parent_path()))) {
                deleted.insert(file);
            }
        }
        return deleted;
    }

    TemporaryRoot m_tree;
};

TEST_F(Install, FindsTheDriversOfItsBrand)
{
    WriteFile("/opt/morva/flat7/x");
    // A program that uses several files of the driver is named once, and one that uses
    // /opt/other/flat7 isn't named at all. The deletion of a driver in use is refused with 4, even
    // with all 16 flags set.
    WriteFile("/lsof.txt", "scan 77 0 txt REG 8,1 10 77 /opt/morva/flat7/lib/flat.so\n"
                           "scan 77 0 mem REG 8,1 10 77 /opt/morva/flat7/x\n"
                           "view 78 0 mem REG 8,1 10 77 /opt/morva/flat7/x\n"
                           "sh 79 0 mem REG 8,1 10 77 /opt/other/flat7/x\n");
    EXPECT_EQ("0\n"
              "tav100 uninstallcd\n"
              "tav200 online\n"
              "flat7 inuse scan view\n"
              "4\n",
              Run({"list", "delete flat7 65535"}));
    // acme1 has no script to uninstall it, so its folder is the only trace.
    EXPECT_EQ("0\nacme1 folder\n", Run({"brand Acme", "list"}));
}

TEST_F(Install, DeletesOnlyTheRequestedDriver)
{
    // The flatbed has no folder in /opt, so it may have been installed with the scanner. Its other
    // files are therefore deleted, too.
    const std::string shown =
        "0\ntav100 uninstallcd\ntav200 online\nflat7 flatbed\n"
        "delete cd........................tav100 - CD=/opt/morva/tav100/install/uninstall.sh\n"
        "delete modeldir folder...........tav100 - /opt/morva/tav100\n"
        "delete modeldir folder...........tav100 - /var/morva/tav100\n"
        "delete sane......................tav100 - /etc/sane.d/tav100.conf\n"
        "delete sane......................tav100 - /usr/lib/sane/libsane-tav100.*\n"
        "delete sane......................tav100 - /usr/lib64/sane/libsane-tav100.*\n"
        "clean /etc/sane.d/dll.conf of....tav100\n"
        "delete sane......................flat7 - /etc/sane.d/flat7.conf\n"
        "delete sane......................flat7 - /usr/lib/sane/libsane-flat7.*\n"
        "delete sane......................flat7 - /usr/lib64/sane/libsane-flat7.*\n"
        "0\n";
    const std::set<std::string> before = ListFiles();
    const std::string list = TemporaryRoot::Read(Path("/etc/sane.d/dll.conf"));
    // A dry run must announce exactly the steps of the real one, which is compared with the same
    // text below, but leave all files and the list of drivers unchanged.
    EXPECT_EQ(shown, Run({"list", "dry tav100 52"}));
    EXPECT_EQ(before, ListFiles());
    EXPECT_EQ(list, TemporaryRoot::Read(Path("/etc/sane.d/dll.conf")));

    EXPECT_EQ(shown, Run({"list", "delete tav100 52"}));
    // The library of tav1001 isn't in this set, although its name begins with that of tav100.
    EXPECT_EQ(
        (std::set<std::string>{"/opt/morva/tav100", "/var/morva/tav100", "/etc/sane.d/tav100.conf",
                               "/usr/lib/sane/libsane-tav100.so.1"}),
        ListDeletedFiles(before));
    // Both lines of the model are gone, and the remaining lines keep their order.
    EXPECT_EQ("# a comment\ntav1001\n", TemporaryRoot::Read(Path("/etc/sane.d/dll.conf")));
    EXPECT_TRUE(fs::exists(Path("/opt/morva/tav100.ran")));
}

TEST_F(Install, DeletesTheBrandWithItsLastDriver)
{
    const std::set<std::string> before = ListFiles();
    // tav100 is still installed, so the common files have to stay in spite of the flags.
    Run({"list", "delete tav200 65535"});
    EXPECT_EQ(std::set<std::string>{"/opt/morva/tav200"}, ListDeletedFiles(before));

    // The uninstaller doesn't know the model tav900, because s_products doesn't contain it. The
    // common files must remain nevertheless, because the driver of this model needs them.
    InstallDriver("/opt/morva/tav900");
    Run({"list", "delete tav100 65535"});
    EXPECT_TRUE(fs::exists(Path("/opt/morva/tav900/install")));
    EXPECT_TRUE(fs::exists(Path("/opt/morva/common")));

    // Now tav100 is the only driver left, and the folders of the brand may go with it.
    fs::remove_all(Path("/opt/morva/tav900"));
    InstallDriver("/opt/morva/tav100");
    const std::string shown = Run({"list", "dry tav100 65535"});
    EXPECT_NE(std::string::npos, shown.find("brand folder..............Morva - /opt/morva\n"))
        << shown;
    Run({"list", "delete tav100 65535"});
    EXPECT_FALSE(fs::exists(Path("/opt/morva")));
    EXPECT_FALSE(fs::exists(Path("/var/morva")));
    EXPECT_TRUE(fs::exists(Path("/opt/acme/acme1/lib")));
    EXPECT_TRUE(fs::exists(Path("/opt/other/x")));
}

TEST_F(Install, DeletesAccessoriesWithoutAScanner)
{
    InstallDriver("/opt/morva/flat7"); // each is an accessory of the other
    InstallDriver("/opt/morva/flat8");
    const std::set<std::string> before = ListFiles();
    const std::string drivers =
        "0\ntav100 uninstallcd\ntav200 online\nflat7 uninstallcd\nflat8 uninstallcd\n";
    // The flatbeds are kept as long as there are scanners, and the command reports 257.
    EXPECT_EQ(drivers + "257\n", Run({"list", "deleteflatbeds"}));
    EXPECT_EQ(std::set<std::string>{}, ListDeletedFiles(before));

    // Without scanners, each flatbed is only an accessory of the other. This must not protect
    // them, and the folder of the brand goes with the last one.
    fs::remove_all(Path("/opt/morva/tav100"));
    fs::remove_all(Path("/opt/morva/tav200"));
    EXPECT_TRUE(Run({"list", "deleteflatbeds"}).ends_with("\n0\n"));
    EXPECT_FALSE(fs::exists(Path("/opt/morva")));
    EXPECT_TRUE(fs::exists(Path("/opt/other/x")));
}

TEST_F(Install, SucceedsIfADriverWasAlreadyDeletedWithAnother)
{
    InstallDriver("/opt/morva/flat7");
    // Both deletions use the same list of drivers. flat7 belongs to tav100 and can already be gone
    // when its own turn comes, which must not count as a failure.
    EXPECT_TRUE(Run({"list", "delete tav100 52", "delete flat7 52"}).ends_with("\n0\n"));
    EXPECT_FALSE(fs::exists(Path("/opt/morva/flat7")));
}

TEST_F(Install, DeletesNothingForInvalidNames)
{
    // tav200 becomes a link to a folder outside the brand's folder.
    fs::rename(Path("/opt/morva/tav200"), Path("/opt/elsewhere"));
    fs::create_symlink("/opt/elsewhere", Path("/opt/morva/tav200"));
    const std::set<std::string> before = ListFiles();
    // As part of a path, these names would lead to other folders: "/opt/.." is the root folder.
    // The list fails with 1 and stays empty, so tav100 isn't found either.
    for (const std::string brand : {"", "/", "..", "other/", "*"}) {
        EXPECT_EQ("1\n257\n3\n",
                  Run({"brand " + brand, "list", "deletebrand", "delete tav100 65535"}))
            << brand;
    }
    // The first 0 is the successful change of the user. Without the rights of root, the deletion
    // is refused with 258.
    EXPECT_TRUE(Run({"list", "user", "delete tav100 65535"}).ends_with("\n0\n258\n"));
    // The products contain this name, but it must not be found as a driver.
    EXPECT_TRUE(Run({"list", "delete .. 65535"}).ends_with("\n3\n"));
    EXPECT_EQ(std::set<std::string>{}, ListDeletedFiles(before));

    Run({"list", "delete tav200 16"});
    EXPECT_EQ(std::set<std::string>{"/opt/morva/tav200"}, ListDeletedFiles(before))
        << "the link alone";
}

TEST_F(Install, KeepsFilesThatAnotherDriverNeeds)
{
    WriteFile("/var/morva/common/x");
    // Only the common files are left in /var/morva now. This folder must not be taken for unused
    // while /opt still contains other drivers.
    fs::remove_all(Path("/var/morva/tav100"));
    InstallDriver("/opt/morva/flat7");
    Run({"list", "delete tav200 65535"});
    EXPECT_TRUE(fs::exists(Path("/var/morva/common")));

    // The uninstaller doesn't know this driver, and its installation is incomplete. The common
    // files must remain nevertheless.
    WriteFile("/opt/morva/tav900/lib/x.so");
    const std::set<std::string> before = ListFiles();
    // Three ways to remove the brand are tried in one run, and none of them may touch the common
    // files or the unknown driver.
    Run({"list", "delete tav100 65535", "deleteflatbeds", "deletebrand"});
    // /var/morva/tav100 isn't in this set because it was removed at the start of the test.
    EXPECT_EQ((std::set<std::string>{"/opt/morva/tav100", "/etc/sane.d/tav100.conf",
                                     "/usr/lib/sane/libsane-tav100.so.1"}),
              ListDeletedFiles(before));
}

TEST_F(Install, KeepsFilesOfUsersInItsFolders)
{
    WriteFile("/home/joe/letter");
    WriteFile("/opt/morva/home/ann/letter");
    WriteFile("/etc/passwd", "ann:x:1000:1000::/opt/morva/home/ann:/bin/sh\n");
    WriteFile("/var/lib/x");
    // This folder becomes a second view of /home, so deleting its contents would delete the letter
    // of joe. The link leads to the same letter from the other folder of the driver.
    fs::create_directories(Path("/var/morva/tav100/out"));
    fs::create_symlink("/home/joe", Path("/opt/morva/tav100/link"));
    // Leaves tav100 as the last driver, after which the folder of the brand would normally be
    // deleted. The home folder of ann, which is named in /etc/passwd, has to prevent this.
    fs::remove_all(Path("/opt/morva/tav200"));
    const std::string shown = Run({"mount /var/morva/tav100/out", "list", "delete tav100 65535",
                                   "brand lib", "list", "deletebrand"});
    // The deletion reports 11 because something had to stay, although the folder of the driver in
    // /opt is gone. The brand "lib" has no drivers, so its list shows only a 0, and deleting it is
    // refused to protect /var/lib.
    EXPECT_TRUE(shown.ends_with("\n11\n0\n257\n")) << shown;
    EXPECT_FALSE(fs::exists(Path("/opt/morva/tav100")));
    EXPECT_TRUE(fs::exists(Path("/home/joe/letter")));
    EXPECT_TRUE(fs::exists(Path("/opt/morva/home/ann/letter")));
    EXPECT_TRUE(fs::exists(Path("/var/lib/x")));
}

TEST_F(Install, KnowsBothSpellingsOfTheBrand)
{
    WriteFile("/usr/local/lib/twain/Acme/acme1/x.ds");
    WriteFile("/var/Acme/acme1/x.log");
    // The folder in /opt is written in lower case, but the others use the brand's own spelling.
    // The second list prints only its status, so no trace of acme1 is found any more.
    EXPECT_TRUE(Run({"brand Acme", "list", "delete acme1 16", "list"}).ends_with("\n0\n0\n"));
    EXPECT_FALSE(fs::exists(Path("/usr/local/lib/twain/Acme/acme1")));
    // Only the folder of the model was requested, so that of the brand stays.
    EXPECT_TRUE(fs::exists(Path("/usr/local/lib/twain/Acme")));
}

} // namespace
