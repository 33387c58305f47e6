/*
 * Tests COsFile::Sound with a shell script as the player. The script records its arguments in a
 * file and then sleeps for TEST_SECONDS. Play stores a command in the global configuration, with
 * the program and its arguments separated by "|", and then calls Sound; the tests check the
 * status, the record and the time taken. One test uses the player of the system instead.
 */
#include "os/file/os_cosfile.h"

#include <chrono>
#include <filesystem>
#include <gtest/gtest.h>

#include "os/config/os_coscfg.h"
#include "tests/support/running_services.h"

namespace {

namespace fs = std::filesystem;

class Sound : public testing::Test {
protected:
    // Installs a player that writes its arguments to a file.
    Sound()
    {
        // Each argument is written in angle brackets on a line of its own, so that it is visible
        // where one ends. The shell is replaced by sleep through exec, so stopping the player's
        // process also ends the sleep.
        TemporaryRoot::Write(Path("player"), "#!/bin/sh\nfor a; do echo \"<$a>\"; done > " +
                                                 Path("played") +
                                                 "\nexec /bin/sleep $TEST_SECONDS\n");
        fs::permissions(Path("player"), fs::perms::owner_all);
        setenv("TEST_SECONDS", "0", 1);
        TemporaryRoot::Write(m_sound, "RIFF");
    }
    EOSSTS Play(const std::string& a_options, int a_milliseconds = 0)
    {
        m_player = "|" + Path("player") + a_options;
        EXPECT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                                OS_CFGTAG_FORCE_PLAY_SOUND, m_player.c_str()));
        return COsFile::Sound(m_sound.c_str(), a_milliseconds);
    }
    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }
    std::string ReadPlayedData() const { return TemporaryRoot::Read(Path("played")); }

    RunningServices m_services;
    std::string m_player;
    // The name has characters that a shell, the splitting at "|" or a second replacement of %s
    // would change. Path uses m_services, which must therefore be declared earlier.
    std::string m_sound = Path("a 'b'|%s;$HOME.wav");
};

TEST_F(Sound, ThePathIsPassedToThePlayerAsOneArgument)
{
    EXPECT_EQ(OS_STS_SUCCESS, Play("|--quiet||file=%s|"));
    // The doubled and the trailing separator don't produce empty arguments.
    EXPECT_EQ("<--quiet>\n<file=" + m_sound + ">\n", ReadPlayedData());
}

// ALSA is configured so that it writes the samples to a file instead of playing them.
TEST_F(Sound, IsPlayedByTheSystemsPlayer)
{
    const std::string samples(8000, 'x');
    // The length is given because the header contains NULs. Its sizes are little-endian: 0x1f40 is
    // 8000, the number of samples, and 0x1f64 is 8036, which adds the 36 header bytes after the
    // first size field.
    const std::string header("RIFF\x64\x1f\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0"
                             "\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x40\x1f\0\0",
                             44);
    TemporaryRoot::Write(m_sound, header + samples);
    TemporaryRoot::Write(Path(".asoundrc"), "pcm.!default { type file slave.pcm null format raw "
                                            "file \"" +
                                                Path("played") + "\" }\n");
    ASSERT_EQ(OS_STS_SUCCESS, COsFile::Sound(m_sound.c_str(), 0));
    EXPECT_EQ(samples, ReadPlayedData().substr(0, samples.size()));
}

TEST_F(Sound, FailsIfItCannotBePlayed)
{
    // Six arguments are too many. The empty record shows that the player wasn't even started.
    EXPECT_EQ(OS_STS_FAILED, Play("|1|2|3|4|5|%s"));
    EXPECT_EQ("", ReadPlayedData());
    // The text is appended to the name of the script, which gives a program that doesn't exist.
    EXPECT_EQ(OS_STS_FAILED, Play("-that-is-missing|%s"));
    EXPECT_EQ(OS_STS_FILENOTFOUND, COsFile::Sound(Path("none.wav").c_str(), 0));
}

TEST_F(Sound, StopsThePlayerAfterTheTimeOut)
{
    setenv("TEST_SECONDS", "30", 1);
    const auto start = std::chrono::steady_clock::now();
    // The player would run for 30 seconds but is stopped after 300 ms, which still counts as
    // success. The limit of ten seconds leaves room for a slow machine.
    EXPECT_EQ(OS_STS_SUCCESS, Play("|%s", 300));
    EXPECT_GT(start + std::chrono::seconds(10), std::chrono::steady_clock::now());
}

TEST_F(Sound, DoesNotCreateAMissingAudioDevice)
{
    TemporaryRoot::Write(fs::path(m_sound).replace_extension(".au"), "");
    // A machine may have this device, so the test compares the state before and after instead of
    // expecting it to be absent.
    const bool hasDevice = fs::exists("/dev/audio");
    EXPECT_EQ(OS_STS_SUCCESS, Play("|%s"));
    EXPECT_EQ("", ReadPlayedData());
    EXPECT_EQ(hasDevice, fs::exists("/dev/audio")) << "a file took the place of the device";
}

} // namespace
