// CDbSortOffer: reads from the scanner's inquiry how it can sort sheets.

#include "db/sorting/db_sortoffer.h"

#include <algorithm>
#include <climits>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_sortrules.h"
#include "os/document/os_xmlelement.h"

static constexpr EDBCONFIGTARGET s_common = DB_CONFIGTARGET_COMMON;

// Values that all scanners support, so that their inquiries don't contain them.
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

EOSSTS CDbSortOffer::Load()
{
    OsPtr<CDbConfig> config = OS_NEED(CDbConfig, CDbConfig::Empty());
    std::string report = "<reportinquiry>";
    for (const char* const feature : {"sortbarcode", "sortmultifeed", "sortpatch", "sortsize"}) {
        report += "\n" + OsXmlElement(Inquiry(feature), feature);
    }
    if (!config->ProcessReportInquiryXml("", report + "</reportinquiry>",
                                         DB_ID_FIRMWARE_ENUM_ADF)) {
        OS_LOG_SEVERE("Sorter - ConfigProcessReportInquiry failed...");
        return OS_STS_FAILED;
    }
    for (const auto& [list, word] : s_fixedWords) {
        config->EnumAdd(list, word, s_common);
    }
    m_config = std::move(config);
    return OS_STS_SUCCESS;
}

std::string CDbSortOffer::Inquiry(std::string_view a_feature) const
{
    const CDbConfig& model = m_database.Config();
    return model.Exists(a_feature) ? model.GetString(a_feature) : "";
}

const CDbConfig* CDbSortOffer::Store(const DbSortSetting& a_setting) const
{
    return a_setting.isOfModel ? &m_database.Config() : m_config.get();
}

static std::string_view KeyOf(const DbSortSetting& a_setting)
{
    return a_setting.key.empty() ? a_setting.element : a_setting.key;
}
static EDBCONFIGTARGET TargetOf(const DbSortSetting& a_setting)
{
    return a_setting.isOfModel ? DB_CONFIGTARGET_ADF : s_common;
}

bool CDbSortOffer::Has(const DbSortSetting& a_setting, std::string_view a_word) const
{
    const CDbConfig* const store = Store(a_setting);
    return store != nullptr && !a_word.empty() &&
           store->EnumExists(KeyOf(a_setting), a_word, TargetOf(a_setting));
}

std::vector<std::string> CDbSortOffer::Words(const DbSortSetting& a_setting) const
{
    std::vector<std::string> words;
    if (const CDbConfig* const store = Store(a_setting)) {
        const std::string_view key = KeyOf(a_setting);
        const EDBCONFIGTARGET target = TargetOf(a_setting);
        for (const char* word = store->EnumGetFirst(key, target); word != nullptr;
             word = store->EnumGetNext(key, word, target)) {
            words.emplace_back(word);
        }
    }
    return words;
}

DbLimits CDbSortOffer::Limits(std::string_view a_key, int a_step) const
{
    if (m_config == nullptr) {
        return {};
    }
    return {ToInt(m_config->RangeGetMin(a_key, s_common)),
            ToInt(m_config->RangeGetMax(a_key, s_common)), a_step};
}

int CDbSortOffer::ModelMax(std::string_view a_key, EDBCONFIGTARGET a_target) const
{
    return ToInt(m_database.Config().RangeGetMax(a_key, a_target));
}

std::string CDbSortOffer::Label(const DbSortSetting& a_setting, const std::string& a_word) const
{
    const std::string name =
        (a_setting.isOfModel ? "enum_" : "") + std::string(a_setting.element) + "_" + a_word;
    return m_database.LabelGet(name.c_str(), "???");
}
