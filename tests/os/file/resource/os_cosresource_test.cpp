// Tests of COsResource: resources that are appended to a file, such as a library.

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <sys/stat.h>

#include "os/file/resource/os_cosresource.h"
#include "tests/support/installed_tree.h"

static constexpr size_t s_directorySize = 3584;
static constexpr size_t s_entrySize = 56;

class COsResourceFile : public testing::Test {
protected:
    COsResourceFile() { TemporaryRoot::Write(m_path, m_image); }

    EOSSTS Set(const std::string& a_name, std::string a_data)
    {
        return COsResource::Update(m_path.c_str(), a_name.c_str(), OS_RESOURCETYPE_TEXT,
                                   a_data.size(), a_data.data(), false, nullptr);
    }
    // Returns the text of a resource, or the status in brackets if there is none.
    std::string Get(const char* a_name)
    {
        COsResource resource;
        const EOSSTS status = resource.Open(m_path.c_str(), a_name);
        return status == OS_STS_SUCCESS ? std::string(resource.GetPointer(), resource.GetSize())
                                        : "[" + std::to_string(status) + "]";
    }
    std::string ListNames()
    {
        COsResource resource;
        std::string names;
        char name[32];
        for (EOSSTS status = resource.FindFirst(m_path.c_str(), name, sizeof(name));
             status == OS_STS_SUCCESS; status = resource.FindNext(name, sizeof(name))) {
            names += name + std::string(" ");
        }
        return names;
    }

    TemporaryRoot m_tree;
    const std::string m_path = m_tree.Path("library.so");
    const std::string m_image = std::string(5000, 'i') + "end";
};

TEST_F(COsResourceFile, WritesTheDefinedFormat)
{
    ASSERT_EQ(OS_STS_SUCCESS, Set("FIRST", "one"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("SECOND", std::string(300, '2')));
    const auto entry = [](std::string a_name, uint8_t a_offset0, uint8_t a_offset1, uint8_t a_size0,
                          uint8_t a_size1) {
        a_name.resize(s_entrySize);
        a_name[32] = static_cast<char>(a_offset0);
        a_name[33] = static_cast<char>(a_offset1);
        a_name[40] = static_cast<char>(a_size0);
        a_name[41] = static_cast<char>(a_size1);
        return a_name;
    };
    EXPECT_EQ(m_image + "one" + std::string(300, '2') + std::string(61 * s_entrySize, '\0') +
                  entry("SECOND", 0x8E, 0x13, 0x2C, 0x01) + entry("FIRST", 0x8B, 0x13, 3, 0) +
                  entry("@!@tav@!@", 0, 0, 0, 0),
              TemporaryRoot::Read(m_path));
}

TEST_F(COsResourceFile, UpdateKeepsEverythingElse)
{
    ASSERT_EQ(0, chmod(m_path.c_str(), 0751));
    EXPECT_EQ("[14]", Get("A"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("A", "alpha"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("B", "beta"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("C", "gamma"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("b", "a longer text"));
    EXPECT_EQ("A B C ", ListNames());
    EXPECT_EQ("alpha", Get("a"));
    EXPECT_EQ("a longer text", Get("B"));
    EXPECT_EQ("gamma", Get("C"));

    ASSERT_EQ(OS_STS_SUCCESS, Set("A", ""));
    EXPECT_EQ("B C ", ListNames());
    EXPECT_EQ("[14]", Get("A"));
    EXPECT_EQ("gamma", Get("C"));
    EXPECT_EQ(OS_STS_NOTAVAILABLE, Set("A", ""));
    ASSERT_EQ(OS_STS_SUCCESS, Set("B", ""));
    ASSERT_EQ(OS_STS_SUCCESS, Set("C", ""));
    EXPECT_EQ("", ListNames());
    EXPECT_EQ(m_image, TemporaryRoot::Read(m_path).substr(0, m_image.size()));
    EXPECT_EQ(m_image.size() + s_directorySize, TemporaryRoot::Read(m_path).size());
    EXPECT_EQ(0751u, TemporaryRoot::GetPermissions(m_path));
}

TEST_F(COsResourceFile, UpdateReadsIntoTheCallersBuffer)
{
    ASSERT_EQ(OS_STS_SUCCESS, Set("A", "alpha"));
    char buffer[6] = "";
    size_t size = 0;
    const auto read = [&](const char* a_name, size_t a_room) {
        return COsResource::Update(m_path.c_str(), a_name, OS_RESOURCETYPE_TEXT, a_room, buffer,
                                   true, &size);
    };
    EXPECT_EQ(OS_STS_NOROOM, read("A", 4));
    EXPECT_EQ(5u, size);
    EXPECT_EQ(OS_STS_SUCCESS, read("A", 5));
    EXPECT_STREQ("alpha", buffer);
    EXPECT_EQ(OS_STS_NOTAVAILABLE, read("B", 5));
}

// If a name doesn't fit into the buffer, the next call returns the same name again.
TEST_F(COsResourceFile, ListsOnlyCompleteNames)
{
    ASSERT_EQ(OS_STS_SUCCESS, Set("FIRST", "1"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("SECOND", "2"));
    COsResource resource;
    char name[7] = "before";
    EXPECT_EQ(OS_STS_NOROOM, resource.FindFirst(m_path.c_str(), name, 5));
    EXPECT_STREQ("", name);
    EXPECT_EQ(OS_STS_SUCCESS, resource.FindNext(name, 6));
    EXPECT_STREQ("FIRST", name);
    EXPECT_EQ(OS_STS_NOROOM, resource.FindNext(name, 6));
    EXPECT_EQ(OS_STS_SUCCESS, resource.FindNext(name, 7));
    EXPECT_STREQ("SECOND", name);
    EXPECT_EQ(OS_STS_NOTHING, resource.FindNext(name, 7));
}

TEST_F(COsResourceFile, LimitsNumberAndLengthOfNames)
{
    for (int number = 0; number < 62; ++number) {
        ASSERT_EQ(OS_STS_SUCCESS, Set("R" + std::to_string(number), "text"));
    }
    EXPECT_EQ(OS_STS_FAILED, Set("ONEMORE", "text"));
    EXPECT_EQ(OS_STS_SUCCESS, Set("R61", "changed"));
    EXPECT_EQ("changed", Get("R61"));
    EXPECT_EQ(OS_STS_SUCCESS, Set("R0", ""));
    EXPECT_EQ(OS_STS_FAILED, Set(std::string(32, 'n'), "text"));
    EXPECT_EQ(OS_STS_SUCCESS, Set(std::string(31, 'n'), "text"));
    EXPECT_EQ("text", Get(std::string(31, 'N').c_str()));
}

TEST_F(COsResourceFile, AnObjectCanOpenOnlyOneResource)
{
    ASSERT_EQ(OS_STS_SUCCESS, Set("A", "\xEF\xBB\xBF<a/>"));
    COsResource resource;
    EXPECT_EQ(OS_STS_FAILED, resource.Open(m_tree.Path("nosuch").c_str(), "A"));
    ASSERT_EQ(OS_STS_SUCCESS, resource.Open(m_path.c_str(), "A"));
    EXPECT_EQ(OS_STS_FAILED, resource.Open(m_path.c_str(), "A"));
    EXPECT_EQ("<a/>", resource.GetText());
    // An open resource stays valid when the file is replaced.
    ASSERT_EQ(OS_STS_SUCCESS, Set("A", "new"));
    EXPECT_EQ("<a/>", resource.GetText());
    resource.Close();
    EXPECT_EQ(0u, resource.GetSize());
    ASSERT_EQ(OS_STS_SUCCESS, resource.Open(m_path.c_str(), "A"));
    EXPECT_EQ("new", resource.GetText());

    const std::string copy = m_tree.Path("copy");
    EXPECT_EQ(OS_STS_SUCCESS, COsResource::Dump(m_path.c_str(), "A", copy.c_str(), false));
    EXPECT_EQ("new", TemporaryRoot::Read(copy));
    EXPECT_EQ(OS_STS_NOTAVAILABLE, COsResource::Dump(m_path.c_str(), "B", copy.c_str(), false));
}

TEST_F(COsResourceFile, RefusesInvalidDirectories)
{
    std::mt19937_64 random(19);
    ASSERT_EQ(OS_STS_SUCCESS, Set("A", "alpha"));
    ASSERT_EQ(OS_STS_SUCCESS, Set("B", "beta"));
    const std::string good = TemporaryRoot::Read(m_path);
    int refused = 0;
    for (int round = 0; round < 500; ++round) {
        std::string bad = good;
        if (round % 10 == 0) {
            bad.erase(random() % 5100, random() % 300); // now the offsets are wrong
        } else {
            // Changes a name, an offset or a size to a random value, which may be small or very
            // large.
            const size_t field = bad.size() - s_entrySize * (2 + random() % 2) + 8 * (random() % 6);
            const uint64_t value = random() >> random() % 64;
            bad.replace(field, 8, reinterpret_cast<const char*>(&value), 8);
        }
        // Deleting the file first is faster than writing to it, which would wait for the disk.
        remove(m_path.c_str());
        TemporaryRoot::Write(m_path, bad);
        ListNames();
        // Reads all bytes of the resources.
        const std::string text = Get("A") + Get("B");
        refused += text == "[1][1]";
        if (text == "[1][1]") {
            EXPECT_EQ(OS_STS_FAILED, Set("C", "new"));
            EXPECT_EQ(bad, TemporaryRoot::Read(m_path));
        }
    }
    EXPECT_GT(refused, 50);
}

TEST(COsResource, TheLibraryContainsItsVersionAndBrand)
{
    const TemporaryRoot tree;
    COsResource resource;
    ASSERT_EQ(OS_STS_SUCCESS, resource.Open(g_osResourceLocal, "version"));
    EXPECT_EQ("03020000", resource.GetText());
    resource.Close();
    ASSERT_EQ(OS_STS_SUCCESS, resource.Open(g_osResourceLocal, "BRAND"));
    EXPECT_NE(std::string::npos,
              resource.GetText().find("<companynameshort>Morva</companynameshort>"));

    char version[32] = "kept";
    EXPECT_EQ(OS_STS_SUCCESS, COsResource::GetVersion(g_osResourceLocal, version, sizeof(version),
                                                      "VERSIONSIMPLE", true));
    EXPECT_STREQ("11.14", version);
    EXPECT_EQ(OS_STS_NOTAVAILABLE,
              COsResource::GetVersion(g_osResourceLocal, version, sizeof(version), "NOSUCH", true));
    EXPECT_STREQ("", version);
    EXPECT_EQ(OS_STS_FILENOTFOUND, COsResource::GetVersion(tree.Path("nosuch").c_str(), version,
                                                           sizeof(version), "VERSION", true));
    // This file contains no version, and its name contains characters that a shell would interpret.
    const std::string odd = tree.Path("a'b\" $(touch x).dll");
    TemporaryRoot::Write(odd, "text");
    EXPECT_EQ(OS_STS_NOTAVAILABLE,
              COsResource::GetVersion(odd.c_str(), version, sizeof(version), "VERSION", false));
}
