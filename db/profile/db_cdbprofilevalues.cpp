// Applies the values in profiles to the settings.

#include "db/profile/db_cdbprofilevalues.h"

#include <algorithm>
#include <charconv>

#include "db/core/db_cdatabase.h"
#include "db/paper/db_sizes.h"
#include "db/profile/db_cdbprofiledocument.h"
#include "db/profile/db_profilesettings.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlnode.h"
#include "os/file/os_cosfile.h"

// ---- Numbers

std::optional<int> DbParseProfileValue(const CDbDatum& a_setting, std::string_view a_text)
{
    if (a_setting.GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        if (a_text.empty()) {
            return {};
        }
        int64_t number = 0; // stays 0 if the text isn't a number
        std::from_chars(a_text.data(), a_text.data() + a_text.size(), number);
        return static_cast<int>(std::clamp(number, int64_t{INT32_MIN}, int64_t{INT32_MAX}));
    }
    const DbValueNames* const word =
        CDbLookup::FindLexiconEnum(a_setting.GetLookupRecord(), a_text);
    return word == nullptr ? std::nullopt : std::optional(word->value);
}

void DbApplyProfileValue(CDbDatum& a_setting, int a_value)
{
    a_setting.CopyCurrentLong(a_value);
    a_setting.SetProfilesLong(a_value);
}

// Returns a_value if the setting offers it now. Otherwise, returns the nearest limit of a range,
// and no value for an enumeration.
static std::optional<int> FindNearestSupportedValue(CDbDatum& a_setting, int a_value)
{
    if (a_setting.GetContainerType() == DB_CONTAINERTYPE_ENUM) {
        const bool isOffered =
            static_cast<CDbEnum&>(a_setting.GetBaseWindowObject()).HasCurrentItem(a_value);
        return isOffered ? std::optional(a_value) : std::nullopt;
    }
    const DbLimits& limits = static_cast<CDbRange&>(a_setting.GetBaseWindowObject()).GetLimits();
    return std::max(std::min(a_value, limits.max), limits.min);
}

bool DbApplyProfileValueIfSupported(CDbDatum& a_setting, int a_value)
{
    const std::optional<int> value = FindNearestSupportedValue(a_setting, a_value);
    if (!value) {
        return false;
    }
    if (*value != a_value) {
        OS_LOG_DEBUG("SetCurrentWithinRange - '%s' - Snapped Range value %s: %d...",
                     a_setting.GetName(), *value < a_value ? "down to Maximum" : "up to Minimum",
                     *value);
    }
    DbApplyProfileValue(a_setting, *value);
    return true;
}

// ---- The elements of a file

class ProfileApplier {
public:
    ProfileApplier(const CDbProfileDocument& a_document, const CDbProfileItem& a_profile,
                   const DbProfileFolders& a_folders)
        : m_document(a_document), m_profile(a_profile), m_folders(a_folders)
    {
    }

    DbAppliedValues Run()
    {
        for (const OsXmlAtom* element = m_document.FindValues()->FirstChild(); element != nullptr;
             element = element->NextSibling()) {
            const DbLookup2* const lookup = m_document.FindSetting(*element);
            const OsXmlAtom* value = lookup == nullptr ? nullptr : element->FirstChild();
            for (; value != nullptr; value = value->NextSibling()) {
                ApplyValueElement(lookup->id, *value);
            }
        }
        if (m_isResponseMissing) {
            ResetTimeoutResponse();
        }
        // If the scanner doesn't have the paper source that the profile selects, another source is
        // used. Move the frames to where the paper lies in that source.
        if (m_missingSource) {
            DbAdaptFramesToPaperSource(*m_missingSource, DbGetMachineValue(DB_ID_PAPERSOURCE));
        }
        if (HasFramesOfOtherFeeder()) {
            DbAdaptFramesToModel();
        }
        ReplaceMissingRearCameras();
        EnableFirstOfMergeAndSplit();
        return std::move(m_applied);
    }

private:
    // Returns true if the file contains frames for the feeder of another model. On flatbeds, paper
    // has the same position with all models.
    bool HasFramesOfOtherFeeder() const
    {
        return m_missingSource.value_or(DbGetMachineValue(DB_ID_PAPERSOURCE)) !=
                   DB_ID_PAPERSOURCE_ENUM_FLATBED &&
               std::ranges::count(m_applied.numbers, DB_ID_FRAMEXOFFSET, &CDbDatum::GetId) != 0 &&
               IsProfileOfOtherModel();
    }

    bool IsProfileOfOtherModel() const
    {
        const OsXmlNode header(m_document.Xml(), m_document.Header());
        const std::string_view model = header["family"].Content();
        return !model.empty() && model != "???" && // written by old drivers
               model != COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY);
    }

    bool ApplyNumber(CDbDatum& a_setting, int a_value)
    {
        const int before = a_setting.GetCurrentLongNoCallback();
        const bool isTaken = DbApplyProfileValueIfSupported(a_setting, a_value);
        if (isTaken) {
            m_applied.numbers.push_back(&a_setting);
        }
        RecordIfChanged(a_setting.GetCurrentLongNoCallback() != before, a_setting);
        return isTaken;
    }
    void RecordIfChanged(bool a_isChanged, CDbDatum& a_setting)
    {
        if (a_isChanged) {
            m_applied.changed.push_back(&a_setting);
        }
    }

    // Returns the setting object for the element a_name of a profile, or null. For example, the
    // element "fc01" is for the front color camera in window 1.
    CDbDatum* Find(EDBID a_id, std::string_view a_name) const
    {
        static constexpr std::pair<std::string_view, EDBBIN> s_cameras[] = {
            {"fb", DB_BIN_BITONAL_FRONT},
            {"rb", DB_BIN_BITONAL_REAR},
            {"fc", DB_BIN_COLOR_FRONT},
            {"rc", DB_BIN_COLOR_REAR},
        };
        if (a_name.starts_with('m') || a_name == "enum") {
            return g_dbSettingTable.Get(0, a_id, DB_BIN_MACHINE);
        }
        for (const auto& [letters, bin] : s_cameras) {
            if (a_name.starts_with(letters)) {
                int window = 0;
                std::from_chars(a_name.data() + letters.size(), a_name.data() + a_name.size(),
                                window);
                return g_dbSettingTable.Get(window, a_id, bin);
            }
        }
        OS_LOG_SEVERE("unrecognized tag...<%.*s>", static_cast<int>(a_name.size()), a_name.data());
        return nullptr;
    }

    // Applies the values in a_element to the setting a_id. Examples of a_element:
    // - <m>true</m>: the value of a machine setting
    // - <fc01>true</fc01>: the value for the front color camera in window 1
    // - <enum>...</enum>: a list of values of a machine setting
    // - <fc00><enum>...</enum></fc00>: a list of values for the front color camera
    void ApplyValueElement(EDBID a_id, const OsXmlAtom& a_element)
    {
        const std::string_view name = m_document.Name(a_element);
        CDbDatum* const datum = Find(a_id, name);
        if (datum != nullptr && !datum->IsSupported() && a_id == DB_ID_CAMERAENABLE &&
            DbIsRearBin(datum->GetBin()) && m_document.Text(a_element) == "true") {
            m_missingRearCameras.push_back(datum);
        }
        if (datum == nullptr || !datum->IsSupported() || datum->GetAccess() == DB_ACCESS_READONLY ||
            datum->GetAccess() == DB_ACCESS_READONLYHIDDEN) {
            return;
        }
        const OsXmlAtom* const child = a_element.FirstChild();
        const OsXmlAtom* const list = name == "enum" ? &a_element
                                      : child != nullptr && m_document.Name(*child) == "enum"
                                          ? child
                                          : nullptr;
        const std::string_view text = m_document.Text(a_element);
        if (datum->GetContainerType() == DB_CONTAINERTYPE_ENUM && list == nullptr) {
            ApplyKeyword(*datum, text);
        } else if (datum->GetContainerType() == DB_CONTAINERTYPE_ENUM) {
            if (datum->GetWindow() == 0) { // the other windows use the same list
                ApplyValueList(static_cast<CDbEnum&>(*datum), *list);
            }
        } else if (list != nullptr || text.size() > DbStringValues::ms_maxBytes) {
            OS_LOG_ERROR("Discarding unsupported value from profile...%d", a_id);
        } else if (datum->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
            if (const std::optional<int> number = DbParseProfileValue(*datum, text)) {
                ApplyNumber(*datum, *number);
            }
        } else {
            const std::string value =
                a_id == DB_ID_MULTIFEEDSOUND ? GetSoundPath(text) : std::string(text);
            if (a_id == DB_ID_MULTIFEEDSOUND && !OsPathExists(value)) {
                return; // keep the current sound if the file doesn't exist
            }
            RecordIfChanged(value != datum->GetCurrentStringNoCallback(), *datum);
            datum->CopyCurrentString(value.c_str());
            datum->RememberAsProfileValue();
        }
    }

    // Returns the path of a sound. Sounds are always in the user's folder, so the folder in
    // a_savedPath is ignored.
    std::string GetSoundPath(std::string_view a_savedPath) const
    {
        const std::string name(
            a_savedPath.substr(a_savedPath.find_last_of("/\\") + 1)); // npos + 1 is 0
        return name.empty() ? name : m_folders.user + "/sounds/" + name;
    }

    // ---- Single values of enumerations

    void ApplyKeyword(CDbDatum& a_setting, std::string_view a_keyword)
    {
        std::optional<int> value = DbParseProfileValue(a_setting, a_keyword);
        if (!value && a_setting.GetId() == DB_ID_ECDOCUSTOM) {
            value = FindCustomColor(a_keyword);
        }
        if (!value || !ApplyNumber(a_setting, *value)) {
            ApplySimilarValue(a_setting, std::string(a_keyword), value);
        }
    }

    // Returns the value for the custom color with this name, or for no color if the scanner doesn't
    // offer this color.
    static int FindCustomColor(std::string_view a_name)
    {
        const std::vector<DbEcdo>& colors = DbGetDatabase().DeviceGetEcdoCustomHeader();
        const auto color = std::ranges::find(colors, a_name, &DbEcdo::name);
        return color == colors.end() || color->value == 0 ? int{DB_ID_ECDOCUSTOM_ENUM_NONE}
                                                          : color->value;
    }

    // Handles a value that can't be applied: uses a similar value if there is one.
    // a_unsupportedValue is empty if the keyword a_keyword is unknown.
    void ApplySimilarValue(CDbDatum& a_setting, const std::string& a_keyword,
                           const std::optional<int>& a_unsupportedValue)
    {
        const EDBID id = a_setting.GetId();
        if (id == DB_ID_STAMPGRAPHICFILENAME) {
            ApplyStampGraphic(a_setting, a_keyword);
        } else if (id == DB_ID_ECDO && ApplyOldDropoutColor(a_setting, a_keyword)) {
            OS_LOG_DEBUG("Changed ECDO from %s", a_keyword.c_str());
        } else if (!a_unsupportedValue) {
            OS_LOG_SEVERE("LookupLexiconEnum failed...edbid=%d <%s>", id, a_keyword.c_str());
        } else {
            // If a paper source with the flatbed isn't offered, use the same source without the
            // flatbed.
            if (id == DB_ID_PAPERSOURCE) {
                ApplyNumber(a_setting, DbGetFeederOfPaperSource(*a_unsupportedValue));
            }
            const bool isStopping = id == DB_ID_MULTIFEEDRESPONSE &&
                                    ApplyNumber(a_setting, DB_ID_MULTIFEEDRESPONSE_ENUM_STOPFEEDER);
            m_isResponseMissing = m_isResponseMissing || id == DB_ID_TRANSPORTTIMEOUTRESPONSE;
            m_missingSource = id == DB_ID_PAPERSOURCE ? a_unsupportedValue : m_missingSource;
            OS_LOG_DEBUG("Discarding unsupported value from profile%s...%d %d <%s>",
                         isStopping ? " (using 'Pause')" : "", id, *a_unsupportedValue,
                         a_keyword.c_str());
        }
    }

    // Selects the image file for stamps. The profile may be from another computer, so only the
    // file's name is used and not its folder.
    void ApplyStampGraphic(CDbDatum& a_setting, const std::string& a_savedPath)
    {
        const std::string file = m_folders.FindStamp(a_savedPath);
        if (!file.empty()) {
            a_setting.FixDefault(); // updates the list, because the file may be new
        }
        const std::optional<int> value = DbParseProfileValue(a_setting, file);
        if (!value || !ApplyNumber(a_setting, *value)) {
            OS_LOG_DEBUG("Changed STAMPGRAPHICFILENAME from %s to 'undefined'",
                         a_savedPath.c_str());
            DbApplyProfileValue(a_setting, 0);
        }
    }

    // Applies a dropout color that an old driver has saved as a number.
    bool ApplyOldDropoutColor(CDbDatum& a_setting, std::string_view a_savedNumber)
    {
        static constexpr std::pair<std::string_view, const char*> s_words[] = {
            {"128", "McdoMorvaSingleColor"}, {"129", "McdoMorvaMultiColor"}, {"0", "RedDefault"},
            {"1", "GreenDefault"},           {"2", "BlueDefault"},
        };
        const auto word = std::ranges::find(s_words, a_savedNumber,
                                            &std::pair<std::string_view, const char*>::first);
        const std::optional<int> value =
            word == std::end(s_words) ? std::nullopt : DbParseProfileValue(a_setting, word->second);
        return value && ApplyNumber(a_setting, *value);
    }

    // Selects the default response to feeder timeouts, because the scanner doesn't support the
    // response in the profile. If the profile was installed with the driver, also turns off
    // ADFUNIQUE. The profile then uses the feeder settings that all profiles share.
    void ResetTimeoutResponse() const
    {
        const DbSetting response = DbGetSetting(DB_ID_TRANSPORTTIMEOUTRESPONSE);
        const DbSetting unique = DbGetSetting(DB_ID_ADFUNIQUE);
        if (response) {
            DbApplyProfileValue(*response, response->GetDefaultLong());
        }
        if (unique && !m_profile.isInUserFolder &&
            unique.GetNumber() == DB_ID_ADFUNIQUE_ENUM_TRUE) {
            DbApplyProfileValue(*unique, DB_ID_ADFUNIQUE_ENUM_FALSE);
        }
    }

    // The profile may turn on rear cameras that the scanner doesn't have. If no other camera is on,
    // turns on the front cameras instead.
    void ReplaceMissingRearCameras()
    {
        if (DbFindCameraThatIsOn(DB_BIN_COLOR_FRONT) >= 0) {
            return;
        }
        for (const CDbDatum* const camera : m_missingRearCameras) {
            ApplyNumber(*g_dbSettingTable.Get(camera->GetWindow(), DB_ID_CAMERAENABLE,
                                              DbGetCameraOnOtherSide(camera->GetBin())),
                        DB_ID_CAMERAENABLE_ENUM_TRUE);
        }
    }

    // Merging and splitting images disable each other. The one that comes first in the file stays
    // enabled.
    void EnableFirstOfMergeAndSplit() const
    {
        const auto place = [this](EDBID a_id) {
            return std::ranges::find(m_applied.numbers, a_id, &CDbDatum::GetId);
        };
        const auto merge = place(DB_ID_IMAGEMERGE);
        const auto split = place(DB_ID_SPLITDOCUMENTCOUNT);
        if (DbAreImageMergeAndSplitSelected() && merge != m_applied.numbers.end() &&
            split != m_applied.numbers.end()) {
            (*std::min(merge, split))->SetAccess(DB_ACCESS_READWRITE);
            (*std::max(merge, split))->SetAccess(DB_ACCESS_READWRITEDISABLED);
        }
    }

    // ---- Lists

    // Applies a list of values. Ignores values that the model doesn't support. If no value remains,
    // the setting doesn't change.
    void ApplyValueList(CDbEnum& a_setting, const OsXmlAtom& a_list)
    {
        std::vector<int> values;
        for (const OsXmlAtom* item = a_list.FirstChild(); item != nullptr;
             item = item->NextSibling()) {
            const std::string word(m_document.Text(*item));
            const std::optional<int> value = DbParseProfileValue(a_setting, word);
            if (!value) {
                OS_LOG_SEVERE("LookupLexiconEnum failed...edbid=%d <%s>", a_setting.GetId(),
                              word.c_str());
            } else if (a_setting.HasDefaultItem(*value)) {
                values.push_back(*value);
            } else {
                OS_LOG_DEBUG("Discarding unsupported value from profile...%d %d <%s>",
                             a_setting.GetId(), *value, word.c_str());
            }
        }
        if (values.empty()) {
            return;
        }
        if (a_setting.GetId() == DB_ID_WINDOWBIN) {
            return ApplyWindowOrder(a_setting, DbIsColorBin(DbGetBin(values[0])));
        }
        const std::vector<int> before = a_setting.CurrentList();
        a_setting.DeleteAllCurrentItems();
        for (const int value : values) {
            a_setting.AddCurrentItem(value);
        }
        DbApplyProfileValue(a_setting, values[0]);
        RecordIfChanged(a_setting.CurrentList() != before, a_setting);
    }

    // Applies the order of the windows. Only one property of the list in the profile is used:
    // whether the color or the bitonal images of a sheet come first.
    static void ApplyWindowOrder(CDbEnum& a_windows, bool a_isColorFirst)
    {
        if (a_isColorFirst) {
            a_windows.DeleteAllCurrentItems();
        }
        for (const bool isColor : {a_isColorFirst, !a_isColorFirst}) {
            for (const int item : a_windows.DefaultList()) {
                if (DbIsColorBin(DbGetBin(item)) == isColor) {
                    a_windows.AddCurrentItem(item);
                }
            }
        }
    }

    const CDbProfileDocument& m_document;
    const CDbProfileItem& m_profile;
    const DbProfileFolders& m_folders;
    DbAppliedValues m_applied;
    std::optional<int> m_missingSource;
    // The rear cameras that the profile turns on, but that the scanner doesn't have.
    std::vector<const CDbDatum*> m_missingRearCameras;
    bool m_isResponseMissing = false;
};

DbAppliedValues DbApplyProfileValues(const CDbProfileDocument& a_document,
                                     const CDbProfileItem& a_profile,
                                     const DbProfileFolders& a_folders)
{
    return ProfileApplier(a_document, a_profile, a_folders).Run();
}

void DbRunRulesForProfileValues(const DbAppliedValues& a_applied, bool a_isPartialProfile)
{
    if (a_isPartialProfile && a_applied.changed.empty()) {
        return;
    }
    const std::vector<CDbDatum*>& kept = a_applied.numbers;
    std::vector<int> numbers;
    numbers.reserve(kept.size());
    for (const CDbDatum* const datum : kept) {
        numbers.push_back(datum->GetCurrentLongNoCallback());
    }
    DbRunRules(a_isPartialProfile ? &a_applied.changed : nullptr);
    bool isAny = false;
    for (size_t i = 0; i < kept.size(); ++i) {
        if (kept[i]->GetCurrentLongNoCallback() != numbers[i]) {
            if (const std::optional<int> number = FindNearestSupportedValue(*kept[i], numbers[i])) {
                kept[i]->StoreValue(*number);
                isAny = true;
            }
        }
    }
    if (isAny) {
        DbGetDatabase().FixAccessAll();
    }
}
