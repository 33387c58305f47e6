// CDbSorter: manages the rules by which the scanner sorts sheets. There are four sorting features:
// by barcodes, multifeeds, patches and sizes.

#include "db/sorting/db_cdbsorter.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_sortreader.h"
#include "db/sorting/db_sortwriter.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"

// The sorting features, in the order of EDB_SORTER_FEATURE.
static constexpr struct {
    const char* name;
    std::string_view inquiry;
    const DbSortRuleKind& kind;
} s_features[] = {
    {"barcode", "sortbarcode", g_dbSortBarcode},
    {"multifeed", "sortmultifeed", g_dbSortMultifeed},
    {"patch", "sortpatch", g_dbSortPatch},
    {"size", "sortsize", g_dbSortSize},
};
static const auto& GetFeatureRow(EDB_SORTER_FEATURE a_feature) { return s_features[a_feature - 1]; }

static bool IsValidFeature(EDB_SORTER_FEATURE a_feature)
{
    const bool isFeature = std::ranges::count(g_dbSorterFeatures, a_feature) != 0;
    if (!isFeature) {
        OS_LOG_ERROR("Unrecognized Sorter Feature...%d", a_feature);
    }
    return isFeature;
}

static bool IsInScope(int a_features, EDB_SORTER_FEATURE a_feature)
{
    return a_features != g_dbSorterBarcode || a_feature == DB_SORTER_FEATURE_BARCODE;
}

CDbSorter::CDbSorter(CDatabase& a_database)
    : m_database(a_database), m_supportedValues(OS_NEED(CDbSortChoices, a_database))
{
}
CDbSorter::~CDbSorter() = default;

const DbSortRuleKind& CDbSorter::GetRuleKind(EDB_SORTER_FEATURE a_feature)
{
    return GetFeatureRow(a_feature).kind;
}

DbSortFeature* CDbSorter::Find(EDB_SORTER_FEATURE a_feature) const
{
    return IsValidFeature(a_feature) ? m_features[a_feature - 1].get() : nullptr;
}

const char* CDbSorter::GetFeatureName(EDB_SORTER_FEATURE a_feature)
{
    return IsValidFeature(a_feature) ? GetFeatureRow(a_feature).name : nullptr;
}

EOSSTS CDbSorter::Set(int a_features, EDB_SORTER_DATATYPE a_type, const char* a_xml)
{
    const OsGuard guard(g_dbLock);
    const std::string_view text = OsStrOrDefault(a_xml);
    switch (a_type) {
    case DB_SORTER_DATATYPE_INQUIRY:
        for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
            const std::string begin = "<" + std::string(GetFeatureRow(feature).inquiry) + ">";
            if (IsInScope(a_features, feature) && Find(feature) == nullptr &&
                text.find(begin) != text.npos) {
                m_features[feature - 1] = std::make_unique<DbSortFeature>(
                    DbSortFeature{DbSortRule(GetRuleKind(feature), *m_supportedValues)});
            }
        }
        return OS_STS_SUCCESS;
    case DB_SORTER_DATATYPE_CURRENT:
        return SetCurrent(a_features, text);
    case DB_SORTER_DATATYPE_PROFILE:
        return SetProfileRules(a_features, text);
    default:
        OS_LOG_ERROR("Can't set 'Default' value...%d", a_type);
        return OS_STS_FAILED;
    }
}

static EOSSTS Load(std::string_view a_xml, OsXmlDocument* a_document)
{
    return a_xml.empty() ? OS_STS_SUCCESS : a_document->Load(a_xml.data(), a_xml.size());
}

EOSSTS CDbSorter::SetCurrent(int a_features, std::string_view a_xml)
{
    OsXmlDocument document;
    EOSSTS status = Load(a_xml, &document);
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        DbSortFeature* const kept = Find(feature);
        const OsXmlAtom* const block = DbSortReader::Find(document, GetRuleKind(feature).element);
        if (kept == nullptr || block == nullptr || !IsInScope(a_features, feature)) {
            continue;
        }
        DbSortRule rules(GetRuleKind(feature), *m_supportedValues);
        if (DbSortReader(*m_supportedValues, document, DbSortReadMode::RESTORE)
                .Read(*block, rules) == DbSortReadResult::APPLIED) {
            DbSortUpdateAccessAndLimits(rules, *m_supportedValues);
            DbSortResetIsSetByCommand(rules);
            kept->rules = std::move(rules);
        } else {
            status = OS_STS_FAILED;
        }
    }
    return status;
}

// Stores the sorting rules of the profile without checking them. If the scanner doesn't support
// some of them, IsProfileModified returns true, because the rules in use differ from those of the
// profile.
EOSSTS CDbSorter::SetProfileRules(int a_features, std::string_view a_xml)
{
    OsXmlDocument document;
    const EOSSTS status = Load(a_xml, &document);
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        DbSortFeature* const kept = Find(feature);
        if (kept == nullptr || !IsInScope(a_features, feature)) {
            continue;
        }
        const std::string_view name = GetRuleKind(feature).element;
        const OsXmlAtom* const block = DbSortReader::Find(document, name);
        kept->profileRules.clear();
        if (block != nullptr) {
            kept->profileRules.append("<").append(name).append(">").append(document.Data(*block));
            kept->profileRules.append("</").append(name).append(">\n");
        }
    }
    return status;
}

EOSSTS CDbSorter::LoadSorterDbConfig()
{
    const OsGuard guard(g_dbLock);
    const EOSSTS status = m_supportedValues->Load();
    for (const auto& feature : m_features) {
        if (feature != nullptr) {
            DbSortUpdateAccessAndLimits(feature->rules, *m_supportedValues);
        }
    }
    return status;
}

void CDbSorter::Clear(int a_features)
{
    const OsGuard guard(g_dbLock);
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        DbSortFeature* const kept = Find(feature);
        if (kept != nullptr && IsInScope(a_features, feature)) {
            *kept = {DbSortRule(GetRuleKind(feature), *m_supportedValues)};
            DbSortUpdateAccessAndLimits(kept->rules, *m_supportedValues);
        }
    }
}

void CDbSorter::SaveProfile()
{
    const OsGuard guard(g_dbLock);
    for (const auto& feature : m_features) {
        if (feature != nullptr) {
            feature->profileRules = DbSortCreateXmlForScanner(feature->rules);
        }
    }
}

bool CDbSorter::IsProfileModified() const
{
    const OsGuard guard(g_dbLock);
    return std::ranges::any_of(g_dbSorterFeatures, [this](EDB_SORTER_FEATURE a_feature) {
        const std::string saved = Get(a_feature, DB_SORTER_DATATYPE_PROFILE);
        return Get(a_feature, DB_SORTER_DATATYPE_CURRENT) !=
               (saved.empty() ? Get(a_feature, DB_SORTER_DATATYPE_DEFAULT) : saved);
    });
}

std::string CDbSorter::Get(EDB_SORTER_FEATURE a_feature, EDB_SORTER_DATATYPE a_type) const
{
    const OsGuard guard(g_dbLock);
    const DbSortFeature* const feature = Find(a_feature);
    if (feature == nullptr) {
        return "";
    }
    switch (a_type) {
    case DB_SORTER_DATATYPE_INQUIRY:
        return m_supportedValues->GetInquiryXml(GetFeatureRow(a_feature).inquiry);
    case DB_SORTER_DATATYPE_DEFAULT:
        return DbSortCreateXmlForScanner(DbSortRule(GetRuleKind(a_feature), *m_supportedValues));
    case DB_SORTER_DATATYPE_CURRENT:
        return DbSortCreateXmlForScanner(feature->rules);
    case DB_SORTER_DATATYPE_PROFILE:
        return feature->profileRules;
    }
    OS_LOG_ERROR("Unrecognized Sorter Datatype...%d", a_type);
    return "";
}

std::string CDbSorter::ReconstructXML(EDB_SORTER_FEATURE a_feature, bool a_forUser) const
{
    const OsGuard guard(g_dbLock);
    const DbSortFeature* const feature = Find(a_feature);
    return feature == nullptr ? ""
           : a_forUser        ? DbSortCreateXmlForUser(feature->rules, *m_supportedValues, {})
                              : DbSortCreateXmlForScanner(feature->rules);
}

std::string CDbSorter::GetAll(bool a_forUser, int a_features) const
{
    const OsGuard guard(g_dbLock);
    std::string rules;
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        rules += IsInScope(a_features, feature) ? ReconstructXML(feature, a_forUser) : "";
    }
    return rules;
}

EOSSTS CDbSorter::UpdateReportInquiry(COsXmlTask* a_task) const
{
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        const std::string inquiry = Get(feature, DB_SORTER_DATATYPE_INQUIRY);
        if (!inquiry.empty()) {
            a_task->AddPassThrough(inquiry.data(), inquiry.size(), 0);
        }
    }
    return OS_STS_SUCCESS;
}
