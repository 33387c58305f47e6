// Tests of CDbSorter, which stores the sorting rules. The scanner supports all ways to sort.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "db/profile/db_cdbprofilelist.h"
#include "db/profile/db_profilesettings.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/base/memory/os_cosmem.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_xmlelement.h"
#include "tests/support/placed_values.h"

using testing::HasSubstr;
using testing::Not;

namespace {

std::string CreateElement(const std::string& a_name, const std::string& a_content)
{
    return "<" + a_name + ">" + a_content + "</" + a_name + ">";
}
std::string CreateIdElement(int a_id) { return CreateElement("sortmgrid", std::to_string(a_id)); }

class Sorter : public testing::Test, public DirectAccessDatabase {
protected:
    Sorter() : DirectAccessDatabase("tav900")
    {
        Report("<sortbarcode><sortmultifeed><sortpatch><sortsize>");
    }

    void Report(const char* a_features)
    {
        EXPECT_EQ(OS_STS_SUCCESS,
                  sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_INQUIRY, a_features));
        EXPECT_EQ(OS_STS_SUCCESS, sorter.LoadSorterDbConfig());
    }
    DbSorterReply Send(const std::string& a_command, const std::string& a_rules)
    {
        return sorter.ProcessSortmgrSend(CreateElement("sortmgr" + a_command, a_rules));
    }
    // Sends a command to the sorter. Returns the status that the front end would receive.
    std::string ExecuteCommand(const std::string& a_command, const std::string& a_rules)
    {
        const DbSorterReply reply = Send(a_command, a_rules);
        return !reply.isSuccessful ? "fail" : reply.isBadValue ? "badvalue" : "success";
    }
    static std::string CreateBarcodeRules(const std::string& a_rule)
    {
        return CreateElement("sortbarcodeconfig", CreateElement("sortbarcoderulegroup", a_rule));
    }
    // Sets the rules in the same way as loading a profile does. Returns false if the scanner
    // doesn't support some of them.
    static bool Load(int a_scope, const std::string& a_rules)
    {
        return DbSetSortingRules(a_scope, a_rules, a_rules);
    }
    // Saves and loads the current rules, and returns "success" if they are still the same.
    std::string SaveAndLoad()
    {
        const std::string rules = GetRules();
        const bool isTaken = Load(g_dbSorterAll, rules);
        return !isTaken ? "refused" : GetRules() != rules ? "changed: " + GetRules() : "success";
    }
    std::string GetRules() const { return sorter.GetAll(false); }
    // Returns the values of an element in the rules, such as "5 6 ".
    std::string GetValues(const std::string& a_element) const
    {
        return GetValues(GetRules(), a_element);
    }
    static std::string GetValues(const std::string& a_xml, const std::string& a_element)
    {
        std::string values;
        for (OsXmlElementIterator elements(a_xml, a_element); elements.Next();) {
            values += std::string(elements.Content()) + " ";
        }
        return values;
    }
    // Returns an element from the report about a setting, such as its value or access.
    static std::string Report(const std::string& a_xml, const std::string& a_id,
                              const std::string& a_element)
    {
        const size_t at = a_xml.find(CreateElement("id", a_id));
        return at == a_xml.npos ? "(none)" : OsXmlReadElement(a_xml.substr(at), a_element);
    }

    CDbSorter& sorter = *db.GetDbSorter();
};

// A test case: a list of sorting rules, and two values for a setting in these rules.
struct ListCase {
    const char* name;
    std::string before; // group that must exist first
    std::string begin;  // start tags around the rule
    std::string rule;
    std::string end;
    std::string setting;
    std::string first;
    std::string second;
    size_t maxCount;
    const char* replyToEnd;
};
void PrintTo(const ListCase& a_case, std::ostream* a_stream) { *a_stream << a_case.name; }

class SorterList : public Sorter, public testing::WithParamInterface<ListCase> {
protected:
    std::string ExecuteCommand(const std::string& a_command, const std::string& a_content,
                               const std::string& a_otherElements = "")
    {
        const ListCase& list = GetParam();
        return Sorter::ExecuteCommand(a_command, list.begin + CreateElement(list.rule, a_content) +
                                                     list.end + a_otherElements);
    }
    std::string CreateSettingElement(const std::string& a_value)
    {
        return CreateElement(GetParam().setting, a_value);
    }
    void Add(const std::string& a_value)
    {
        ASSERT_EQ("success", ExecuteCommand("addbegin", CreateSettingElement(a_value)));
        ASSERT_EQ("success", ExecuteCommand("addend", ""));
    }
    std::string GetValues() const { return Sorter::GetValues(GetParam().setting); }
    static constexpr const char* ms_cancel = "<cancel>true</cancel>";
};
INSTANTIATE_TEST_SUITE_P(
    Lists, SorterList,
    testing::Values(
        ListCase{"patch", "", "<sortpatchconfig>", "sortpatchrule", "</sortpatchconfig>",
                 "sortpatchtype", "patchtype2", "patchtype3", 13, "completelist"},
        ListCase{"size", "", "<sortsizeconfig>", "sortsizerule", "</sortsizeconfig>",
                 "sortsizelengthmode", "greaterthan", "lessthan", 2, "completelist"},
        ListCase{"group", "", "<sortbarcodeconfig>", "sortbarcoderulegroup", "</sortbarcodeconfig>",
                 "sortbarcodepaperdestination", "lowertray", "rearexit", 8, "completelist"},
        ListCase{"rule", "<sortbarcodeconfig><sortbarcoderulegroup/></sortbarcodeconfig>",
                 "<sortbarcodeconfig><sortbarcoderulegroup>", "sortbarcoderule",
                 "</sortbarcoderulegroup></sortbarcodeconfig>", "sortbarcodetype", "ean8", "upca",
                 4, "completeitem"}),
    [](const auto& a_info) { return std::string(a_info.param.name); });

TEST_P(SorterList, AcceptsRulesUntilItIsFull)
{
    const ListCase& list = GetParam();
    if (!list.before.empty()) {
        ASSERT_EQ("success", Sorter::ExecuteCommand("addbegin", list.before));
        ASSERT_EQ("success", Sorter::ExecuteCommand("addend", list.before));
    }
    Add(list.first);
    EXPECT_EQ(list.first + " ", GetValues());

    // A change can be cancelled or confirmed.
    ASSERT_EQ("success", ExecuteCommand("changebegin", CreateIdElement(0)));
    EXPECT_EQ("success", ExecuteCommand("settingchanged",
                                        CreateIdElement(0) + CreateSettingElement(list.second)));
    EXPECT_EQ("success", ExecuteCommand("changeend", CreateIdElement(0), ms_cancel));
    EXPECT_EQ(list.first + " ", GetValues());
    ASSERT_EQ("success", ExecuteCommand("changebegin", CreateIdElement(0)));
    EXPECT_EQ("fail", ExecuteCommand("changebegin", CreateIdElement(0))) << "somebody is at it";
    EXPECT_EQ("success", ExecuteCommand("settingchanged",
                                        CreateIdElement(0) + CreateSettingElement(list.second)));
    const DbSorterReply reply =
        Send("changeend", list.begin + CreateElement(list.rule, CreateIdElement(0)) + list.end);
    EXPECT_STREQ(list.replyToEnd, reply.kind);
    EXPECT_EQ(list.second + " ", GetValues());

    // If the user cancels a new rule, nothing of it remains, regardless of what it contained.
    for (const std::string& content : {CreateSettingElement(list.first), std::string()}) {
        const std::string before = GetRules();
        ASSERT_EQ("success", ExecuteCommand("addbegin", content));
        EXPECT_NE(before, GetRules());
        EXPECT_EQ("success", ExecuteCommand("addend", "", ms_cancel));
        EXPECT_EQ(before, GetRules());
        EXPECT_EQ("success", ExecuteCommand("addend", "", ms_cancel))
            << "there is nothing more to take back";
        EXPECT_EQ(before, GetRules());
    }
    EXPECT_EQ("fail", ExecuteCommand("changebegin", CreateIdElement(7)));
    EXPECT_EQ("fail", ExecuteCommand("changeend", CreateIdElement(0), ms_cancel))
        << "nobody has begun";
    EXPECT_EQ("success", ExecuteCommand("changebegin", CreateIdElement(0)))
        << "that failure is over";
    EXPECT_EQ("success", ExecuteCommand("changeend", CreateIdElement(0)));

    while (ExecuteCommand("addbegin", "") == "success") {
        ASSERT_EQ("success", ExecuteCommand("addend", ""));
    }
    const auto count = [&] {
        const std::string values = GetValues();
        return static_cast<size_t>(std::ranges::count(values, ' '));
    };
    EXPECT_EQ(list.maxCount, count());
    EXPECT_EQ("success", ExecuteCommand("delete", CreateIdElement(0), ms_cancel));
    EXPECT_EQ("fail", ExecuteCommand("delete", ""));
    EXPECT_EQ("fail", ExecuteCommand("delete", CreateIdElement(list.maxCount)));
    EXPECT_EQ(list.maxCount, count());
    EXPECT_EQ("success", ExecuteCommand("delete", CreateIdElement(list.maxCount - 1)));
    EXPECT_EQ(list.maxCount - 1, count());

    // After the rules were saved and loaded, they are the same.
    const std::string rules = GetRules();
    sorter.Clear(g_dbSorterAll);
    EXPECT_EQ("", GetValues());
    ASSERT_TRUE(Load(g_dbSorterAll, rules));
    EXPECT_EQ(rules, GetRules());
    EXPECT_FALSE(sorter.IsProfileModified());
}

TEST_F(Sorter, BeginsWithoutRules)
{
    EXPECT_EQ("<sortbarcodeconfig>\n\t<sortbarcodeenable>false</sortbarcodeenable>\n"
              "\t<sortbarcodeuserotatedimage>false</sortbarcodeuserotatedimage>\n"
              "</sortbarcodeconfig>\n"
              "<sortmultifeedconfig>\n\t<sortmultifeedenable>false</sortmultifeedenable>\n"
              "\t<sortmultifeedpaperdestination>uppertray</sortmultifeedpaperdestination>\n"
              "</sortmultifeedconfig>\n"
              "<sortpatchconfig>\n\t<sortpatchenable>false</sortpatchenable>\n</sortpatchconfig>\n"
              "<sortsizeconfig>\n\t<sortsizeenable>false</sortsizeenable>\n</sortsizeconfig>\n",
              GetRules());
    EXPECT_FALSE(sorter.IsProfileModified());
}

// ---- Strings in rules

TEST_F(Sorter, EscapesTextsAndRefusesInvalidOnes)
{
    ASSERT_EQ("success",
              ExecuteCommand("set", CreateBarcodeRules(CreateElement("sortbarcoderule", ""))));
    std::string umlauts;
    for (int i = 0; i < 32; ++i) {
        umlauts += "\xC3\xBC";
    }
    const struct {
        std::string text;
        bool isTaken;
    } cases[] = {
        {"a < b & c > d", true},
        {"</sortbarcodeconfig><sortmgrget>", true},
        {"sortpatchconfig sortsizeconfig", true},
        {umlauts, true},
        {umlauts + "x", false},
        {std::string(200, 'x'), false},
        {"", false},
    };
    std::string kept = "?";
    for (const auto& [text, isTaken] : cases) {
        const std::string rule = CreateElement(
            "sortbarcoderule", CreateElement("sortbarcodecomparemode", "string") +
                                   OsXmlCreateElement("sortbarcodecomparestring", text, true));
        const DbSorterReply reply = Send("settingchanged", CreateBarcodeRules(rule));
        EXPECT_EQ(isTaken || text.empty() ? !text.empty() : true, reply.isSuccessful) << text;
        EXPECT_EQ(isTaken, reply.isSuccessful && !reply.isBadValue) << text;
        kept = isTaken ? text : kept;
        EXPECT_EQ(kept + " ", GetValues("sortbarcodecomparestring"));
        EXPECT_EQ("success", SaveAndLoad());
    }
    // A string with "]]>" can't be stored, so it is refused.
    EXPECT_EQ("badvalue", ExecuteCommand("settingchanged",
                                         CreateBarcodeRules(CreateElement(
                                             "sortbarcoderule",
                                             CreateElement("sortbarcodecomparestring", "a]]>b")))));
    EXPECT_EQ(kept + " ", GetValues("sortbarcodecomparestring"));

    // A value can look like the end of the rules. The rules must still be saved and loaded
    // correctly.
    for (const char* const setting : {"sortmultifeedpaperdestination", "sortmultifeedenable"}) {
        std::ignore = ExecuteCommand(
            "set", CreateElement("sortmultifeedconfig",
                                 OsXmlCreateElement(setting, "</sortmultifeedconfig>", true)));
        EXPECT_EQ("success", SaveAndLoad()) << setting;
    }
    EXPECT_EQ("false ", GetValues("sortmultifeedenable"));
    EXPECT_EQ("</sortmultifeedconfig> ", GetValues("sortmultifeedpaperdestination"));
}

TEST_F(Sorter, HandlesRandomCommands)
{
    const std::string commands[] = {
        CreateElement("sortmgrset",
                      "<sortbarcodeconfig><sortbarcodeenable>true</sortbarcodeenable>"
                      "<sortbarcoderulegroup><sortmgrid>0</sortmgrid><sortbarcoderule>"
                      "<barcode><region><imagewidth>2400</imagewidth></region></barcode>"
                      "</sortbarcoderule></sortbarcoderulegroup></sortbarcodeconfig>"),
        CreateElement("sortmgraddbegin", "<sortpatchconfig><sortpatchrule/></sortpatchconfig>"),
        CreateElement("sortmgraddend", "<sortpatchconfig><sortpatchrule/></sortpatchconfig>"),
        CreateElement("sortmgrsettingchanged",
                      "<sortsizeconfig><sortsizerule><sortsizelength1>9"
                      "</sortsizelength1></sortsizerule></sortsizeconfig>"),
        CreateElement("sortmgrdelete",
                      "<sortbarcodeconfig><sortbarcoderulegroup><sortmgrid>0</sortmgrid>"
                      "</sortbarcoderulegroup></sortbarcodeconfig>"),
        CreateElement("sortmgrmoveup",
                      "<sortbarcodeconfig><sortbarcoderulegroup><sortmgrid>0</sortmgrid>"
                      "</sortbarcoderulegroup></sortbarcodeconfig>"),
    };
    for (const std::string& command : commands) {
        for (size_t length = 0; length < command.size(); length += 5) {
            std::ignore = sorter.ProcessSortmgrSend(command.substr(0, length));
            std::ignore = sorter.ProcessSortmgrSend(command.substr(length));
        }
    }
    ASSERT_EQ("success", SaveAndLoad());

    // Send random combinations of commands, rules and settings.
    const struct {
        const char* begin;
        std::vector<const char*> settings;
        const char* end;
    } lists[] = {
        {"<sortpatchconfig><sortpatchrule>",
         {"<sortpatchtype>all</sortpatchtype>", "<sortpatchtype>patchtype1</sortpatchtype>",
          "<sortpatchtype>none</sortpatchtype>",
          "<sortpatchfollowingmode>some</sortpatchfollowingmode>",
          "<sortpatchfollowingcount>8</sortpatchfollowingcount>",
          "<sortpatchfollowingcount>99999999999999999999</sortpatchfollowingcount>"},
         "</sortpatchrule></sortpatchconfig>"},
        {"<sortsizeconfig><sortsizerule>",
         {"<sortsizelengthmode>between</sortsizelengthmode>",
          "<sortsizelengthmode>lessthan</sortsizelengthmode>",
          "<sortsizelengthmode>greaterthan</sortsizelengthmode>",
          "<sortsizelength1>0</sortsizelength1>", "<sortsizelength1>9000</sortsizelength1>",
          "<sortsizelength2>8000</sortsizelength2>", "<sortsizelength2>-1</sortsizelength2>",
          "<sortsizelength2>99999999999999999999</sortsizelength2>",
          "<sortsizepaperdestination>rearexit</sortsizepaperdestination>"},
         "</sortsizerule></sortsizeconfig>"},
        {"<sortbarcodeconfig><sortbarcoderulegroup>",
         {"<sortbarcodefollowingcount>3</sortbarcodefollowingcount>", "<sortbarcoderule/>",
          "<sortbarcoderule><sortmgrid>1</sortmgrid><sortbarcodetype>nonedetected</sortbarcodetype>"
          "</sortbarcoderule>",
          "<sortbarcoderule><sortbarcodelengthmode>between</sortbarcodelengthmode>"
          "<sortbarcodelength2>3</sortbarcodelength2></sortbarcoderule>"},
         "</sortbarcoderulegroup></sortbarcodeconfig>"},
    };
    const char* const words[] = {
        "set",    "addbegin", "addend",   "changebegin",    "changeend",
        "delete", "moveup",   "movedown", "settingchanged", "settingchanged"};
    std::minstd_rand random(19);
    const auto pick = [&](const auto& a_list) { return a_list[random() % std::size(a_list)]; };
    int done = 0;
    for (int i = 0; i < 2000; ++i) {
        const auto& [begin, settings, end] = lists[random() % std::size(lists)];
        std::string rule = random() % 4 == 0 ? "" : CreateIdElement(random() % 3);
        for (size_t count = random() % 3; count > 0; --count) {
            rule += pick(settings);
        }
        const char* const cancel = random() % 4 == 0 ? "<cancel>true</cancel>" : "";
        const std::string before = GetRules();
        const DbSorterReply reply = Send(pick(words), begin + rule + end + cancel);
        done += reply.isSuccessful && !reply.isBadValue ? 1 : 0;
        ASSERT_TRUE(reply.isSuccessful || before == GetRules())
            << "a failure changes nothing: " << rule;
        ASSERT_EQ("success", SaveAndLoad()) << rule;
    }
    EXPECT_GT(done, 500);
}

// ---- Rules for each way to sort

TEST_F(Sorter, RulesBySizeDoNotOverlap)
{
    const auto rule = [](const char* a_mode, int a_length1, int a_length2) {
        return CreateElement("sortsizerule",
                             CreateElement("sortsizelengthmode", a_mode) +
                                 CreateElement("sortsizelength1", std::to_string(a_length1)) +
                                 CreateElement("sortsizelength2", std::to_string(a_length2)));
    };
    const struct {
        std::string first;
        std::string second;
        const char* lengths;
    } cases[] = {
        {rule("between", 10000, 12000), rule("between", 5000, 9000), "10000 5000 / 12000 9000 "},
        {rule("between", 5000, 9000), rule("between", 10000, 12000), "5000 10000 / 9000 12000 "},
        {rule("between", 5000, 9000), rule("between", 3000, 4000), "5000 3000 / 9000 4000 "},
        {rule("between", 5000, 9000), rule("between", 8000, 12000), "5000 9000 / 9000 12000 "},
        {rule("lessthan", 7200, 18000), rule("greaterthan", 6000, 18000),
         "7200 7200 / 18000 18000 "},
        {rule("greaterthan", 9000, 18000), rule("lessthan", 12000, 3000),
         "9000 9000 / 18000 3000 "},
    };
    for (const auto& [first, second, lengths] : cases) {
        ASSERT_EQ("success",
                  ExecuteCommand("set", CreateElement("sortsizeconfig", first + second)));
        EXPECT_EQ(lengths, GetValues("sortsizelength1") + "/ " + GetValues("sortsizelength2"));
        EXPECT_EQ("success", SaveAndLoad());
    }
}
TEST_F(Sorter, TheRuleForAllPatchesComesLast)
{
    const auto rule = [](const std::string& a_content) {
        return CreateElement("sortpatchconfig", CreateElement("sortpatchrule", a_content));
    };
    ASSERT_EQ("success",
              ExecuteCommand("set", CreateElement("sortpatchconfig",
                                                  CreateElement("sortpatchenable", "true"))));
    ASSERT_EQ("success", ExecuteCommand("addbegin", rule("")));
    ASSERT_EQ("success", ExecuteCommand("addend", rule("")));
    EXPECT_EQ("all ", GetValues("sortpatchtype"));

    // A patch type that another rule uses isn't offered, and isn't accepted.
    DbSorterReply reply = Send("addbegin", rule(CreateElement("sortpatchtype", "all")));
    EXPECT_STREQ("completeitem", reply.kind);
    EXPECT_EQ("patchtransfer", Report(reply.rules, "sortpatchtype", "valuecurrent"));
    EXPECT_THAT(reply.rules, Not(HasSubstr("<value>all</value>\n\t\t\t\t<text><![CDATA[All]]>")));
    EXPECT_EQ("1 ", GetValues(reply.rules, "sortmgrid"));

    reply = Send("settingchanged",
                 rule(CreateIdElement(1) + CreateElement("sortpatchfollowingmode", "some") +
                      CreateElement("sortpatchfollowingcount", "3")));
    EXPECT_STREQ("changes", reply.kind);
    EXPECT_EQ("enabled", Report(reply.rules, "sortpatchfollowingcount", "access"));
    EXPECT_EQ("(none)", Report(reply.rules, "sortpatchtype", "access"));
    EXPECT_EQ("fail", ExecuteCommand("settingchanged",
                                     rule(CreateIdElement(1) +
                                          CreateElement("sortpatchfollowingcount", "9"))));
    EXPECT_EQ("fail", ExecuteCommand("settingchanged",
                                     rule(CreateIdElement(1) +
                                          CreateElement("sortpatchtype", "patchtype99"))));
    ASSERT_EQ("success", ExecuteCommand("addend", rule("")));
    EXPECT_EQ("patchtransfer all ", GetValues("sortpatchtype"));
    EXPECT_EQ("3 1 ", GetValues("sortpatchfollowingcount"));

    // Cancelling a change doesn't move the rule to another position.
    const auto patch = [](const char* a_type) {
        return CreateElement("sortpatchrule", CreateElement("sortpatchtype", a_type));
    };
    ASSERT_EQ("success", ExecuteCommand("set", CreateElement("sortpatchconfig",
                                                             patch("all") + patch("patchtype1"))));
    ASSERT_EQ("success", ExecuteCommand("changebegin", rule(CreateIdElement(1))));
    EXPECT_EQ("success",
              ExecuteCommand("changeend", rule(CreateIdElement(1)) + "<cancel>true</cancel>"));
    EXPECT_EQ("all patchtype1 ", GetValues("sortpatchtype"));
}

TEST_F(Sorter, GroupsOfBarcodeRulesCanBeMoved)
{
    const auto group = [](const std::string& a_content) {
        return CreateElement("sortbarcodeconfig", CreateElement("sortbarcoderulegroup", a_content));
    };
    const auto destination = [](const char* a_tray) {
        return CreateElement("sortbarcoderulegroup",
                             CreateElement("sortbarcodepaperdestination", a_tray));
    };
    const DbSorterReply set = Send(
        "set", CreateElement("sortbarcodeconfig",
                             CreateElement("sortbarcodeenable", "true") + destination("uppertray") +
                                 destination("lowertray") + destination("rearexit")));
    EXPECT_EQ("disabled enabled enabled ", GetValues(set.rules, "sortmgraccessmoveup"));
    EXPECT_EQ("enabled enabled disabled ", GetValues(set.rules, "sortmgraccessmovedown"));

    const DbSorterReply moved = Send("movedown", group(CreateIdElement(0)));
    EXPECT_EQ("1", OsXmlReadElement(moved.rules, "sortmgridselected"));
    EXPECT_EQ("lowertray uppertray rearexit ", GetValues("sortbarcodepaperdestination"));
    EXPECT_EQ("fail", ExecuteCommand("moveup", group(CreateIdElement(0))));
    EXPECT_EQ("fail", ExecuteCommand("movedown", group(CreateIdElement(2))));
    EXPECT_EQ("success",
              ExecuteCommand("moveup", group(CreateIdElement(2)) + "<cancel>true</cancel>"));
    EXPECT_EQ("fail",
              ExecuteCommand("moveup", "<sortpatchconfig><sortpatchrule><sortmgrid>1</sortmgrid>"
                                       "</sortpatchrule></sortpatchconfig>"));
    EXPECT_EQ("lowertray uppertray rearexit ", GetValues("sortbarcodepaperdestination"));
}

// While a group is being changed, its rules can be changed, too. Cancelling the change of the group
// also restores these rules.
TEST_F(Sorter, CancellingAGroupChangeRestoresItsRules)
{
    const auto group = [](const std::string& a_content) {
        return CreateElement("sortbarcodeconfig", CreateElement("sortbarcoderulegroup", a_content));
    };
    const auto rule = [&](const std::string& a_content) {
        return group(CreateIdElement(0) + CreateElement("sortbarcoderule", a_content));
    };
    ASSERT_EQ(
        "success",
        ExecuteCommand("set", CreateElement("sortbarcodeconfig",
                                            CreateElement("sortbarcoderulegroup",
                                                          CreateElement("sortbarcoderule", "")) +
                                                "<sortbarcoderulegroup/>")));
    const std::string before = GetRules();
    ASSERT_EQ("success", ExecuteCommand("changebegin", group(CreateIdElement(0))));
    ASSERT_EQ("success",
              ExecuteCommand("addbegin", rule(CreateElement("sortbarcodetype", "ean13"))));
    ASSERT_EQ("success", ExecuteCommand("addend", rule("")));
    ASSERT_EQ("success", ExecuteCommand("changebegin", rule(CreateIdElement(0))));
    ASSERT_EQ("success",
              ExecuteCommand("settingchanged",
                             rule(CreateIdElement(0) + CreateElement("sortbarcodetype", "upce"))));
    ASSERT_EQ("success", ExecuteCommand("changeend", rule(CreateIdElement(0))));
    EXPECT_EQ("upce ean13 ", GetValues("sortbarcodetype"));
    ASSERT_EQ("success", ExecuteCommand("delete", rule(CreateIdElement(0))));
    EXPECT_EQ("ean13 ", GetValues("sortbarcodetype"));
    ASSERT_EQ("success",
              ExecuteCommand("changeend", group(CreateIdElement(0)) + "<cancel>true</cancel>"));
    EXPECT_EQ(before, GetRules());
}

TEST_F(Sorter, BarcodeLengthsStayInOrder)
{
    ASSERT_EQ("success", ExecuteCommand("set", CreateBarcodeRules("<sortbarcoderule/>")));
    const auto set = [this](const std::string& a_setting, const char* a_value) {
        EXPECT_EQ("success",
                  ExecuteCommand("settingchanged",
                                 CreateBarcodeRules(CreateElement(
                                     "sortbarcoderule", CreateElement(a_setting, a_value)))));
        return GetValues("sortbarcodelength1") + GetValues("sortbarcodelength2");
    };
    EXPECT_EQ("", set("sortbarcodelength1", "10"));
    EXPECT_EQ("10 ", set("sortbarcodelengthmode", "equal"));
    EXPECT_EQ("10 10 ", set("sortbarcodelengthmode", "between"));
    EXPECT_EQ("20 20 ", set("sortbarcodelength1", "20"));
    EXPECT_EQ("3 3 ", set("sortbarcodelength2", "3"));
    EXPECT_EQ("", set("sortbarcodetype", "nonedetected"));

    const DbSorterReply refused =
        Send("settingchanged", CreateBarcodeRules(CreateElement(
                                   "sortbarcoderule", CreateElement("sortbarcodelength1", "33"))));
    EXPECT_TRUE(refused.isSuccessful && refused.isBadValue);
    EXPECT_EQ("3", Report(refused.rules, "sortbarcodelength1", "valuecurrent"));
}

// ---- Profiles

TEST_F(Sorter, LoadedRulesAreLimitedToTheLongestSheet)
{
    const std::string region =
        CreateElement("sortbarcoderule", "<barcode><barcodesearcharea>partialdocument"
                                         "</barcodesearcharea><region><imageoffsety>9600"
                                         "</imageoffsety></region></barcode>");
    SetNumberDirectly(DB_ID_PHYSICALHEIGHTADJUST, 20400);
    ASSERT_EQ("success", ExecuteCommand("set", CreateBarcodeRules(region)));
    EXPECT_EQ("9600 ", GetValues("imageoffsety"));
    EXPECT_EQ("20400 ", GetValues("imageheight"));
    const std::string kept = GetRules();

    // If the user cancels the settings window, the longest sheet is restored together with the
    // rules, so it doesn't limit them.
    db.RememberAll(DbSnapshotKind::WINDOW);
    SetNumberDirectly(DB_ID_PHYSICALHEIGHTADJUST, 8400);
    sorter.Clear(g_dbSorterAll);
    db.RestoreAll(DbSnapshotKind::WINDOW);
    EXPECT_EQ(kept, GetRules());

    SetNumberDirectly(DB_ID_PHYSICALHEIGHTADJUST, 8400);
    EXPECT_TRUE(Load(g_dbSorterAll, kept));
    EXPECT_EQ("7200 ", GetValues("imageoffsety"));
    EXPECT_EQ("8400 ", GetValues("imageheight"));
    EXPECT_TRUE(sorter.IsProfileModified());
    EXPECT_EQ("badvalue", ExecuteCommand("set", CreateBarcodeRules(region))) << "people are told";
}

// After a profile was selected, it isn't modified, even if some of its rules had to be limited.
TEST_F(Sorter, SelectingAProfileDoesNotModifyIt)
{
    CDbProfileList& profiles = db.GetProfiles();
    ASSERT_EQ(DB_STS_SUCCESS, profiles.SetCurrent("Default"));
    const char* const rule = "<sortbarcoderule><barcode><barcodesearcharea>partialdocument"
                             "</barcodesearcharea></barcode></sortbarcoderule>";
    ASSERT_EQ("success", ExecuteCommand("set", CreateBarcodeRules(rule)));
    SetNumberDirectly(DB_ID_PHYSICALHEIGHTADJUST, 8400);
    ASSERT_EQ(DB_STS_SUCCESS, profiles.Create("Short", ""));
    ASSERT_EQ(DB_STS_SUCCESS, profiles.SetCurrent("Default"));
    ASSERT_EQ(DB_STS_SUCCESS, profiles.SetCurrent("Short"));
    EXPECT_EQ("8400 ", GetValues("imageheight"));
    EXPECT_FALSE(sorter.IsProfileModified());
}

TEST_F(Sorter, RulesOfAProfileCanBeLoadedSeparately)
{
    const std::string patch = "<sortpatchconfig>\n\t<sortpatchenable>true</sortpatchenable>\n"
                              "</sortpatchconfig>\n";
    const std::string barcode = "<sortbarcodeconfig>\n\t<sortbarcodeenable>true"
                                "</sortbarcodeenable>\n\t<sortbarcodeuserotatedimage>false"
                                "</sortbarcodeuserotatedimage>\n</sortbarcodeconfig>\n";
    // Loading only the barcode rules doesn't change the others.
    ASSERT_TRUE(Load(g_dbSorterAll, patch));
    ASSERT_TRUE(Load(g_dbSorterBarcode, (barcode + patch)));
    EXPECT_EQ("true false true false ",
              GetValues("sortbarcodeenable") + GetValues("sortmultifeedenable") +
                  GetValues("sortpatchenable") + GetValues("sortsizeenable"));
    EXPECT_FALSE(sorter.IsProfileModified());
    sorter.Clear(g_dbSorterBarcode);
    EXPECT_EQ("false true ", GetValues("sortbarcodeenable") + GetValues("sortpatchenable"));

    // If a rule of the profile is turned off, the profile is reported as modified until it is
    // saved.
    ASSERT_EQ("success", ExecuteCommand("settingchanged",
                                        CreateElement("sortpatchconfig",
                                                      CreateElement("sortpatchenable", "false"))));
    EXPECT_TRUE(sorter.IsProfileModified());
    sorter.SaveProfile();
    EXPECT_FALSE(sorter.IsProfileModified());

    // Rules that this scanner doesn't support aren't loaded, but remain in the profile.
    const std::string strange = "<sortpatchconfig><sortpatchrule><sortpatchtype>patchtype99"
                                "</sortpatchtype></sortpatchrule></sortpatchconfig>";
    EXPECT_FALSE(Load(g_dbSorterAll, strange));
    EXPECT_EQ("", GetValues("sortpatchtype"));
    EXPECT_TRUE(sorter.IsProfileModified());
}

// The scan history stores the rules in a compact binary format.
TEST_F(Sorter, RulesCanBePacked)
{
    ASSERT_EQ("success",
              ExecuteCommand("set", CreateBarcodeRules(CreateElement("sortbarcoderule", ""))));
    const std::string rules = CreateElement("sortmgr", GetRules());
    unsigned char* packed = nullptr;
    unsigned length = 0;
    ASSERT_TRUE(COsXml::Pack(&packed, &length, rules.c_str(), CDbSorter::GetStringList()));
    EXPECT_LT(length, rules.size() / 10);
    char* unpacked = nullptr;
    ASSERT_TRUE(COsXml::Unpack(&unpacked, packed, length, CDbSorter::GetStringList(), 0));
    EXPECT_EQ(GetValues("sortbarcodetype"), GetValues(unpacked, "sortbarcodetype"));
    EXPECT_TRUE(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, unpacked) == OS_STS_SUCCESS);
    OsMemFree(packed);
    OsMemFree(unpacked);
}

} // namespace
