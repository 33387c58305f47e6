// CDbSortChoices: reads from the scanner's inquiry how it can sort sheets.

#include "db/sorting/db_sortoffer.h"

#include <algorithm>
#include <climits>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_sortrules.h"
#include "os/document/os_xmlelement.h"

static constexpr EDBCONFIGTARGET s_common = DB_CONFIGTARGET_COMMON;

// Pairs of a setting and a value that inquiries don't contain, because all scanners support them.
static constexpr std::pair<std::string_view, std::string_view> s_fixedWords[] = {
    {"sortbarcodeside", "bothsides"},
    {"sortbarcodeside", "front"},
    {"sortbarcodeside", "rear"},
    {"sortbarcodeenable", "false"},
    {"sortbarcodeenable", "true"},
    {"sortbarcodeuserotatedimage", "false"},
    {"sortbarcodeuserotatedimage", "true"},
    {"sortmultifeedenable", "false"},
    {"sortmultifeedenable", "true"},
    {"sortsizeenable", "false"},
    {"sortsizeenable", "true"},
    {"sortpatchenable", "false"},
    {"sortpatchenable", "true"},
};

static int ToInt(uint64_t a_number)
{
    return static_cast<int>(std::min<uint64_t>(a_number, INT_MAX));
}

EOSSTS CDbSortChoices::Load()
{
    OsPtr<CDbConfig> config = OS_NEED(CDbConfig, CDbConfig::Empty());
    std::string report = "<reportinquiry>";
    for (const char* const feature : {"sortbarcode", "sortmultifeed", "sortpatch", "sortsize"}) {
        report += "\n" + OsXmlReadElement(GetInquiryXml(feature), feature);
    }
    if (!config->ProcessReportInquiryXml("", report + "</reportinquiry>",
                                         DB_ID_FIRMWARE_ENUM_ADF)) {
        OS_LOG_SEVERE("Sorter - ConfigProcessReportInquiry failed...");
        return OS_STS_FAILED;
    }
    for (const auto& [list, word] : s_fixedWords) {
        config->EnumAdd(list, word, s_common);
    }
    m_sorterConfig = std::move(config);
    return OS_STS_SUCCESS;
}

std::string CDbSortChoices::GetInquiryXml(std::string_view a_feature) const
{
    const CDbConfig& model = m_database.Config();
    return model.Exists(a_feature) ? model.GetString(a_feature) : "";
}

const CDbConfig* CDbSortChoices::FindConfig(const DbSortSetting& a_setting) const
{
    return a_setting.isOfFeeder ? &m_database.Config() : m_sorterConfig.get();
}

static std::string_view GetConfigKey(const DbSortSetting& a_setting)
{
    return a_setting.key.empty() ? a_setting.element : a_setting.key;
}
static EDBCONFIGTARGET GetConfigDevice(const DbSortSetting& a_setting)
{
    return a_setting.isOfFeeder ? DB_CONFIGTARGET_ADF : s_common;
}

bool CDbSortChoices::SupportsKeyword(const DbSortSetting& a_setting,
                                     std::string_view a_keyword) const
{
    const CDbConfig* const store = FindConfig(a_setting);
    return store != nullptr && !a_keyword.empty() &&
           store->EnumExists(GetConfigKey(a_setting), a_keyword, GetConfigDevice(a_setting));
}

std::vector<std::string> CDbSortChoices::GetSupportedKeywords(const DbSortSetting& a_setting) const
{
    std::vector<std::string> words;
    if (const CDbConfig* const store = FindConfig(a_setting)) {
        const std::string_view key = GetConfigKey(a_setting);
        const EDBCONFIGTARGET target = GetConfigDevice(a_setting);
        for (const char* word = store->EnumGetFirst(key, target); word != nullptr;
             word = store->EnumGetNext(key, word, target)) {
            words.emplace_back(word);
        }
    }
    return words;
}

DbLimits CDbSortChoices::GetSupportedLimits(std::string_view a_rangeName, int a_step) const
{
    if (m_sorterConfig == nullptr) {
        return {};
    }
    return {ToInt(m_sorterConfig->RangeGetMin(a_rangeName, s_common)),
            ToInt(m_sorterConfig->RangeGetMax(a_rangeName, s_common)), a_step};
}

int CDbSortChoices::GetModelMax(std::string_view a_rangeName, EDBCONFIGTARGET a_device) const
{
    return ToInt(m_database.Config().RangeGetMax(a_rangeName, a_device));
}

std::string CDbSortChoices::GetLabel(const DbSortSetting& a_setting,
                                     const std::string& a_keyword) const
{
    const std::string name =
        (a_setting.isOfFeeder ? "enum_" : "") + std::string(a_setting.element) + "_" + a_keyword;
    return m_database.LabelGet(name.c_str(), "???");
}
