// Tests of DbcEntry: how it compiles the sources of the library's resources, and which errors it
// reports.

#include "drv/compiler/drv_dbcentry.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>

#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/running_services.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

constexpr const char* s_success = "<status>success</status>";
constexpr const char* s_fail = "<status>fail</status>";

const std::map<std::string, std::string> s_files = {
    {"os_coslocale.h", "enum EOSLANGUAGE : int {\n    OS_LANGUAGE_FR_FRA = 53,\n};\n"},
    {"db_def.h", "#define DB_ID_NOTHING 99\n"
                 "enum {\n    DB_ID_MODE = 8,\r\n\tDB_ID_TEXT = 9, // words\n"
                 "    DB_ID_MODE_ENUM_OFF = 1,\n    DB_ID_MODE_ENUM_ON = 2,\n"
                 "    DB_ID_MODE_ENUM_FR_FRA = OS_LANGUAGE_FR_FRA,\n"
                 "    DB_BIN_SEARCH = 0,\n    DB_BIN_MACHINE = 1,\n    DB_BIN_BITONAL_FRONT = 2,\n"
                 "    DB_BIN_BITONAL_REAR = 3,\n    DB_BIN_COLOR_FRONT = 4,\n"
                 "    DB_BIN_COLOR_REAR = 5,\n    DB_BIN_LAST,\n"
                 "    DB_ACCESS_READWRITE = 4,\n    DB_ACCESS_UNDEFINED = 0,\n"
                 "    DB_DATATYPE_LONG = 1,\n    DB_DATATYPE_STRING = 2,\n"
                 "    DB_GROUP_PAPER = 0x100,\n    DB_DEVICEDATA_ALL = 0x40,\n};\n"},
    {"lookup.dbc", "<lookup_dbc>\n"
                   "<item><db><id>DB_ID_MODE</id></db><lx><id>mode</id></lx>\n"
                   "<tw><grp>DB_GROUP_PAPER</grp><lx></lx></tw>\n"
                   "<en><db>DB_ID_MODE_ENUM_OFF</db><lx>off</lx>\n"
                   "<db>DB_ID_MODE_ENUM_FR_FRA</db><lx>fr_fra</lx></en></item>\n"
                   "<item><db><id>DB_ID_BOX</id></db><lx><id>box</id></lx>\n"
                   "<tw><grp>DB_GROUP_PAPER</grp><lx>box</lx></tw></item>\n</lookup_dbc>\n"},
    {"labels.dbc", "<labels><item><label>mode</label><comment>Short</comment>\n"
                   "<en_usa>One@nTwo</en_usa><ar_arb>x</ar_arb></item>\n"
                   "<item><label>box</label>"
                   "<en_usa><![CDATA[This & that]]></en_usa><ar_arb></ar_arb></item></labels>"},
    {"database.dbc",
     "\xEF\xBB\xBF<db>\n<header>\n<id>Default</id>\n</header>\n"
     "<enum id='DB_ID_MODE' type='DB_DATATYPE_LONG' device='DB_DEVICEDATA_ALL'>"
     "<bin id='DB_BIN_COLOR_FRONT'><access>DB_ACCESS_READWRITE</access>"
     "<default>DB_ID_MODE_ENUM_ON</default><currentenum>DB_ID_MODE_ENUM_ON</currentenum>"
     "<defaultenum>DB_ID_MODE_ENUM_ON</defaultenum>"
     "<defaultenum>DB_ID_MODE_ENUM_OFF</defaultenum></bin>"
     "<bin id='DB_BIN_BITONAL_FRONT'><access>DB_ACCESS_READWRITE</access></bin>"
     "<bin id='DB_BIN_MACHINE'><access>DB_ACCESS_UNDEFINED</access></bin></enum>\n"
     "<range id='DB_ID_MODE' type='DB_DATATYPE_LONG'>"
     "<bin id='DB_BIN_MACHINE'><access>DB_ACCESS_READWRITE</access><default>200</default>"
     "<min>-10</min><max>600</max><step>1</step></bin></range>\n"
     "<string id='DB_ID_TEXT' type='DB_DATATYPE_STRING'>"
     "<bin id='DB_BIN_MACHINE'><access>DB_ACCESS_READWRITE</access>"
     "<maxstringsize>30</maxstringsize><default></default></bin></string></db>"},
};

class DbcEntryTest : public testing::Test {
protected:
    DbcEntryTest()
    {
        for (const auto& [name, content] : s_files) {
            Write(name, content);
        }
        fs::create_directory(m_services.Tree().Path("out"));
    }

    std::string GetSourcePath(const std::string& a_name) const
    {
        return m_services.Tree().Path("source/" + a_name);
    }
    void Write(const std::string& a_name, const std::string& a_content) const
    {
        TemporaryRoot::Write(GetSourcePath(a_name), a_content);
    }
    std::string ReadOutput(const std::string& a_name) const
    {
        return TemporaryRoot::Read(m_services.Tree().Path("out/" + a_name + ".edres"));
    }
    std::string Compile(const std::string& a_target = "product") const
    {
        const std::string task = "<task><source>" + GetSourcePath("") + "</source><destination>" +
                                 m_services.Tree().Path("out") + "</destination><target>" +
                                 a_target + "</target></task>";
        return DbcEntry(task.c_str());
    }
    std::string Log() const { return TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG)); }

    RunningServices m_services;
};

TEST_F(DbcEntryTest, CreatesThreeResources)
{
    testing::internal::CaptureStdout();
    EXPECT_EQ(s_success, Compile());
    // The id DB_ID_BOX is unknown. DbcEntry reports that, leaves the number of this id empty, and
    // continues.
    EXPECT_EQ("\r\nUnrecognized edbid: <DB_ID_BOX>", testing::internal::GetCapturedStdout());

    EXPECT_EQ("<lookup bytes='000110' records='000001' enums='000001'>"
              "<a>DB_ID_MODE</a><b>8</b><c>mode</c><k>100</k><l></l>"
              "<Z><l>DB_ID_MODE_ENUM_OFF</l><m>1</m><n>off</n>"
              "<l>DB_ID_MODE_ENUM_FR_FRA</l><m>35</m><n>fr_fra</n></Z>"
              "<a>DB_ID_BOX</a><b></b><c>box</c><k>100</k><l>box</l></lookup>",
              ReadOutput("lookup"));
    EXPECT_EQ("<labels bytes='000059' records='000003'><a>bytes=000009,0</a>"
              "<en_usa>bytes=000014,1</en_usa><ar_arb>bytes=000003,2</ar_arb>"
              "<endlangs></endlangs><a>mode</a><c>One\nTwo</c><d>x</d>"
              "<a>box</a><c><![CDATA[This & that]]></c><d></d></labels>",
              ReadOutput("labels"));
    EXPECT_EQ("<db bytes='00015d' records='000002' enums='000002'><H>\n<id>Default</id>\n</H>"
              "<E><a>8</a><b>1</b><c>40</c><BF><d>4</d><e>0</e></BF>"
              "<CF><d>4</d><e>2</e><f>2</f><f>1</f><f>2</f></CF></E>"
              "<R><a>8</a><b>1</b><c>0</c>"
              "<M><d>4</d><e>c8</e><f>fffffff6</f><g>258</g><h>1</h></M></R>"
              "<S><a>9</a><b>2</b><c>0</c><M><d>4</d><e>1e</e><f><![CDATA[]]></f></M></S></db>",
              ReadOutput("database"));
}

TEST_F(DbcEntryTest, TargetsNeedDifferentSources)
{
    EXPECT_EQ(s_success, Compile("component"));
    EXPECT_NE("", ReadOutput("labels"));
    EXPECT_EQ("", ReadOutput("database"));

    // The target "product" doesn't need these files: this library already contains labels and a
    // lookup table.
    fs::remove(GetSourcePath("labels.dbc"));
    fs::remove(GetSourcePath("lookup.dbc"));
    EXPECT_EQ(s_fail, Compile("component"));
    EXPECT_THAT(Log(), HasSubstr("labels.dbc is missing..."));
    EXPECT_EQ(s_success, Compile());
    EXPECT_NE("", ReadOutput("database"));

    fs::remove(GetSourcePath("database.dbc"));
    EXPECT_EQ(s_fail, Compile());
    EXPECT_THAT(Log(), HasSubstr("database.dbc is missing..."));
}

TEST_F(DbcEntryTest, MergesIncludedSources)
{
    const auto item = [](const std::string& a_name, const std::string& a_text) {
        return "<item><label>" + a_name + "</label><en_usa>" + a_text + "</en_usa></item>";
    };
    Write("labels.dbc", "<labels include='more/a.dbc,b.dbc'>" + item("one", "own") + "</labels>");
    Write("more/a.dbc", "<labels include='c.dbc'>" + item("ONE", "a") + item("two", "a") +
                            item("three", "a") + "</labels>");
    Write("more/c.dbc", "<labels>" + item("three", "c") + item("four", "c") + "</labels>");
    Write("b.dbc", "<labels>" + item("two", "b") + "</labels>");
    Write("database.dbc", "<db include='range.dbc'><header>lost</header></db>");
    Write("range.dbc", "<db><range type='DB_DATATYPE_LONG' id='DB_ID_MODE'/></db>");
    EXPECT_EQ(s_success, Compile());
    EXPECT_THAT(ReadOutput("labels"),
                HasSubstr("<a>one</a><c>own</c><a>two</a><c>b</c>"
                          "<a>three</a><c>a</c><a>four</a><c>c</c></labels>"));
    EXPECT_THAT(ReadOutput("database"), HasSubstr("'><R><a>8</a><b>1</b><c>0</c></R></db>"));
}

TEST_F(DbcEntryTest, LogsErrorsInSources)
{
    const std::string item = "<item><db><id>DB_ID_MODE</id></db><lx><id/></lx><tw>";
    const struct {
        const char* file;
        std::string content;
        const char* message;
    } cases[] = {
        {"db_def.h", "", "Lookup failed..."},
        {"db_def.h", "DB_ID_MODE_ENUM_XX = OS_LANGUAGE_XX,\n", "Lookup failed..."},
        {"lookup.dbc", "<lookup_dbc>" + item + "<lx/></tw></item></lookup_dbc>",
         "Missing field...0x7"},
        {"lookup.dbc", "<lookup_dbc>" + item + "<grp/><lx/></tw></item></lookup_dbc>",
         "Item must have a group..."},
        {"lookup.dbc",
         "<lookup_dbc>" + item + "<grp>DB_GROUP_PAPER</grp><lx/></tw><en><db>A</db><lx>a</lx>" +
             "<db>B</db></en></item></lookup_dbc>",
         "Mismatch of db/lx fields in enum...2 1"},
        {"lookup.dbc", "<lookup></lookup>", "Parse failed..."},
        {"lookup.dbc", "<lookup_dbc>", "OpenSource failed..."},
        {"database.dbc", "<db><enum id='DB_ID_MODE'/></db>", "Missing type property in container"},
        {"database.dbc",
         "<db><string id='DB_ID_TEXT' type='DB_DATATYPE_STRING'><bin "
         "id='DB_BIN_MACHINE'><default>" +
             std::string(1024, 'x') + "</default></bin></string></db>",
         "default text is too long"},
        {"database.dbc", "<db include='missing.dbc'/>", "Failed to Open Included File"},
        {"database.dbc", "<db include='./database.dbc'/>", "File Includes Itself"},
        {"labels.dbc", "<labels include='x/../db.dbc'/>", "File Includes Itself"},
        {"labels.dbc", "<labels include='0.dbc'/>", "Too many included files"},
        {"labels.dbc",
         "<labels><item><label>a</label><en_usa>A</en_usa><ch_chn>C</ch_chn></item></labels>",
         "Labels for a language are not in the proper order <ch_chn at 1>..."},
        {"labels.dbc",
         "<labels><item><label>a</label><en_usa>" + std::string(8192, 'x') +
             "</en_usa></item></labels>",
         "label is too long...<a> <en_usa>"},
        // Markup in these places would make the compiled resources invalid, so it is refused.
        {"labels.dbc",
         "<labels><item><label>a</label><en_usa>A</en_usa>"
         "<ar_arb><b/> ]]></ar_arb></item></labels>",
         "label can't hold ]]>...<a> <ar_arb>"},
        {"lookup.dbc",
         "<lookup_dbc><item><db><id>DB_ID_MODE</id></db><lx><id><b/></id></lx></item></lookup_dbc>",
         "markup in a name...<<b/>>"},
        {"lookup.dbc",
         "<lookup_dbc><item><en><db>A</db><lx><![CDATA[a&b]]></lx></en></item></lookup_dbc>",
         "markup in a name...<a&b>"},
        {"database.dbc",
         "<db><string id='DB_ID_TEXT' type='DB_DATATYPE_STRING'><bin id='DB_BIN_MACHINE'>"
         "<default>a ]]> b</default></bin></string></db>",
         "default text can't hold ]]>"},
    };
    Write("db.dbc", "<labels include='labels.dbc'/>");
    fs::create_directory(GetSourcePath("x"));
    for (int file = 0; file < 100; ++file) {
        Write(std::to_string(file) + ".dbc",
              "<labels include='" + std::to_string(file + 1) + ".dbc'/>");
    }
    for (const auto& [file, content, message] : cases) {
        SCOPED_TRACE(content.substr(0, 100));
        fs::remove(COsCfg::GetText(OS_CFGTAG_TAV_LOG));
        Write(file, content);
        EXPECT_EQ(s_fail, Compile());
        EXPECT_THAT(Log(), HasSubstr(message));
        Write(file, s_files.at(file));
    }
    EXPECT_EQ(s_fail, Compile("other"));
    EXPECT_STREQ(s_fail, DbcEntry(nullptr));
    EXPECT_STREQ(s_fail, DbcEntry("<task>"));
    EXPECT_STREQ(s_fail, DbcEntry("<task><source>/tmp</source><target>product</target></task>"));
    EXPECT_THAT(Log(), HasSubstr("Source, destination or target missing..."));
    EXPECT_EQ(s_success, Compile());
}

TEST_F(DbcEntryTest, AcceptsLargeSources)
{
    std::string labels;
    for (int label = 0; label < 500; ++label) {
        labels += "<item><label>" + std::to_string(label) + "</label><en_usa>" +
                  std::string(8000, 'x') + "</en_usa></item>";
    }
    Write("labels.dbc", "<labels>" + labels + "</labels>");
    EXPECT_EQ(s_success, Compile());
    EXPECT_THAT(ReadOutput("labels").substr(0, 100), HasSubstr("<en_usa>bytes=3d0af4,1</en_usa>"));
    // The labels are so long that their size doesn't fit into the header.
    Write("labels.dbc", "<labels>" + labels + labels + labels + labels + labels + "</labels>");
    EXPECT_EQ(s_fail, Compile());
}

TEST(DbcEntry, StartsTheServicesUnlessTheyAreRunning)
{
    TemporaryRoot tree;
    const char* const task = "<task></task>";
    for (int call = 0; call < 2; ++call) {
        EXPECT_STREQ(s_fail, DbcEntry(task));
        EXPECT_EQ(nullptr, g_poslog);
    }
    OsServicesStart(nullptr);
    COsLog* const log = g_poslog;
    const std::string file = COsCfg::GetText(OS_CFGTAG_TAV_LOG);
    EXPECT_STREQ(s_fail, DbcEntry(task));
    EXPECT_EQ(log, g_poslog);
    EXPECT_EQ(file, COsCfg::GetText(OS_CFGTAG_TAV_LOG));
    OsServicesStop();
}

// The header of each resource contains the number of its records, or the index of the last record.
TEST(Resources, AreCompleteInTheLibrary)
{
    const struct {
        const char* name;
        const char* records; // elements whose names begin with one of these letters are records
        int more;            // the number in the header, minus the number of records
    } cases[] = {{"LOOKUP", "a", -1}, {"LABELS", "a", 0}, {"DATABASE", "ERS", -1}};
    for (const auto& [name, records, more] : cases) {
        SCOPED_TRACE(name);
        COsResource resource;
        ASSERT_EQ(OS_STS_SUCCESS, resource.Open(g_osResourceLocal, name));
        COsXml xml;
        ASSERT_EQ(OS_STS_SUCCESS,
                  xml.DocumentLoad(resource.GetText().data(), resource.GetText().size()));
        char text[32];
        ASSERT_EQ(OS_STS_SUCCESS, xml.NodeGetProperty("records", text, sizeof(text)));
        int count = 0;
        for (EOSSTS status = xml.NodeChild(); status == OS_STS_SUCCESS;
             status = xml.NodeSibling()) {
            char element[32];
            ASSERT_EQ(OS_STS_SUCCESS, xml.NodeGetName(element, sizeof(element)));
            count += element[1] == 0 && strchr(records, element[0]) != nullptr ? 1 : 0;
        }
        EXPECT_GT(count, 300);
        EXPECT_EQ(strtol(text, nullptr, 16), count + more);
    }
}

} // namespace
