// Tests of CDbStamps: graphics for stamps are listed, added, deleted and restored.

#include <gtest/gtest.h>

#include <string>

#include "db/print/db_cdbstamps.h"
#include "db/values/db_cdbenum.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "tests/support/loaded_database.h"

namespace {

class Stamps : public testing::Test {
protected:
    Stamps()
    {
        EXPECT_EQ(DB_STS_SUCCESS, m_database.Load());
        m_database.Config().Add("stamp");
        m_database.Config().EnumAdd("stampgraphicfileformat", "png");
        m_database.Config().RangeSetMax("stampgraphicsize", 20'000);
    }

    static void WritePng(const std::string& a_path, uint32_t a_width, uint32_t a_height)
    {
        std::string head("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR", 16);
        for (const uint32_t side : {a_width, a_height}) {
            for (int shift = 24; shift >= 0; shift -= 8) {
                head += static_cast<char>(side >> shift);
            }
        }
        TemporaryRoot::Write(a_path, head + "rest");
    }
    static std::string CreateTask(const std::string& a_path)
    {
        return "<task><stampgraphicfilename><![CDATA[" + a_path +
               "]]></stampgraphicfilename></task>";
    }

    CDbEnum* GetGraphicSetting()
    {
        return static_cast<CDbEnum*>(
            CDbDatum::DbDatumFind(0, DB_ID_STAMPGRAPHICFILENAME, DB_BIN_MACHINE));
    }
    // Returns the name of the selected graphic, followed by the names of all available graphics.
    std::string DescribeGraphics()
    {
        CDbEnum* const datum = GetGraphicSetting();
        m_stamps.BuildListFromFolderContents(datum);
        const auto name = [&](int a_value) {
            const std::string path = DbSetting(datum).FindValueNames(a_value)->lexicon;
            return path.substr(path.rfind('/') + 1) + " ";
        };
        std::string names = name(datum->GetCurrentLong()) + ": ";
        for (int index = 0; index < datum->GetCurrentItemCount(); ++index) {
            names += name(datum->GetCurrentItem(index));
        }
        EXPECT_EQ(datum->GetCurrentItemCount(), m_stamps.CountFolderContents());
        return names;
    }

    LoadedDatabase m_loaded{"tav900"};
    CDatabase& m_database = m_loaded.db;
    CDbStamps& m_stamps = *m_database.GetDbStamps();
    const std::string m_installedGraphicPath =
        m_loaded.Tree().Path("opt/morva/tav100/lib/profiles/stamps/paid.png");
    const std::string m_newGraphicPath = m_loaded.Tree().Path("logo.png");
};

TEST_F(Stamps, RefuseTooLargeGraphicsAndOtherFormats)
{
    const struct {
        uint32_t width;
        uint32_t height;
        bool isValid;
    } cases[] = {
        {100, 200, true}, {100, 201, false}, {0x10000, 0x10000, false}, {0x80000000, 2, false}};
    for (const auto& [width, height, isValid] : cases) {
        WritePng(m_newGraphicPath, width, height);
        EXPECT_EQ(isValid,
                  m_database.GetDbStamps()->IsStampGraphicSizeValid(m_newGraphicPath.c_str()))
            << width;
    }
    TemporaryRoot::Write(m_newGraphicPath, "GIF89a");
    EXPECT_FALSE(m_database.GetDbStamps()->IsStampGraphicSizeValid(m_newGraphicPath.c_str()));
    EXPECT_EQ(DB_STS_FAILED,
              m_database.GetDbStamps()->StampGraphicAdd(CreateTask(m_newGraphicPath).c_str()));
    EXPECT_EQ(DB_STS_FAILED,
              m_database.GetDbStamps()->StampGraphicAdd(CreateTask("/nosuch.png").c_str()));
    const std::string unlisted = m_loaded.Tree().Path("logo.gif");
    WritePng(unlisted, 10, 10);
    EXPECT_EQ(DB_STS_FAILED,
              m_database.GetDbStamps()->StampGraphicAdd(CreateTask(unlisted).c_str()));
    EXPECT_EQ(DB_STS_FAILED, m_database.GetDbStamps()->StampGraphicAdd(nullptr));
    EXPECT_EQ(" : ", DescribeGraphics());
}

TEST_F(Stamps, AcceptFileFormatInCapitals)
{
    const std::string path = m_loaded.Tree().Path("LOGO.PNG");
    WritePng(path, 10, 10);
    EXPECT_EQ(DB_STS_SUCCESS, m_stamps.StampGraphicAdd(CreateTask(path).c_str()));
    EXPECT_EQ("LOGO.PNG : LOGO.PNG ", DescribeGraphics());
}

TEST_F(Stamps, OnlyGraphicsOfTheModelAreRestored)
{
    WritePng(m_installedGraphicPath, 10, 10);
    WritePng(m_newGraphicPath, 10, 10);
    EXPECT_EQ("paid.png : paid.png ", DescribeGraphics());
    ASSERT_EQ(DB_STS_SUCCESS,
              m_database.GetDbStamps()->StampGraphicAdd(CreateTask(m_newGraphicPath).c_str()));
    ASSERT_EQ(DB_STS_SUCCESS,
              m_database.GetDbStamps()->StampGraphicAdd(CreateTask(m_newGraphicPath).c_str()));
    const std::string names = DescribeGraphics();
    EXPECT_EQ("paid.png : paid.png ", names.substr(0, 20));
    EXPECT_NE(names.npos, names.find(" logo.png "));
    EXPECT_NE(names.npos, names.find(" logo_copy.png "));

    const auto remove = [this](const std::string& a_path) {
        return m_database.GetDbStamps()->StampGraphicDelete(CreateTask(a_path).c_str());
    };
    const std::string user =
        COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY_SHARED) + std::string("/profiles/stamps/");
    WritePng(user + "paid.png", 10, 10); // a user's graphic with the same name as one of the model
    EXPECT_EQ(DB_STS_SUCCESS, remove(m_installedGraphicPath));
    EXPECT_EQ(DB_STS_SUCCESS, remove(user + "logo.png"));
    EXPECT_EQ(DB_STS_SUCCESS, remove(user + "logo_copy.png"));
    EXPECT_EQ(DB_STS_FAILED, remove(m_newGraphicPath)); // isn't in a folder for stamps
    EXPECT_EQ(DB_STS_FAILED, remove(user + "../../../../../logo.png"));
    EXPECT_TRUE(COsFile::Exists(m_newGraphicPath.c_str()));
    EXPECT_TRUE(COsFile::Exists(m_installedGraphicPath.c_str()));
    EXPECT_EQ("paid.png : paid.png ", DescribeGraphics());
    EXPECT_EQ(DB_STS_SUCCESS, remove(user + "paid.png"));
    EXPECT_EQ(" : ", DescribeGraphics());
    EXPECT_EQ(0, GetGraphicSetting()->GetCurrentLong());

    EXPECT_TRUE(m_stamps.StampGraphicRestore(true, false, false));
    EXPECT_EQ(" : ", DescribeGraphics());
    EXPECT_TRUE(m_stamps.StampGraphicRestore(false, false, false));
    EXPECT_FALSE(m_stamps.StampGraphicRestore(false, false, false));
    EXPECT_EQ("paid.png : paid.png ", DescribeGraphics());
}

} // namespace
