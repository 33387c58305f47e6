/*
 * Converts text from the settings window to a value that fits the type of a setting, and stores it
 * there. Read chooses between string, number and named value by the container type, and
 * ReadChoices can then add a list of permitted values. Comparing and storing choose their member
 * by the container type again, so pass them the same kind of setting that was used for reading.
 * Storing writes one side first, and copies to the linked cameras only after that has succeeded.
 */
#include "drv/window/drv_uisetvalue.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdrvsetter.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strnumber.h"

// Settings for which the scanner does something each time they are set, even if the value is the
// same as before.
static constexpr EDBID s_acting[] = {
    DB_ID_LOG,           DB_ID_SERIALNUMBER, DB_ID_METERFIRSTSCAN, DB_ID_METERLAMPFRONT,
    DB_ID_METERLAMPREAR, DB_ID_METERPOWER,   DB_ID_METERREAREXIT,  DB_ID_METERTRANSPORT,
    DB_ID_METERTRAY,
};

bool DrvUiContainsSetting(std::span<const EDBID> a_ids, const DbSetting& a_setting)
{
    return std::ranges::count(a_ids, a_setting->GetId()) != 0;
}

static bool IsStringSetting(const DbSetting& a_setting)
{
    return a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING;
}

std::optional<DrvUiValue> DrvUiValue::Read(const DbSetting& a_setting, const std::string& a_text)
{
    DrvUiValue value;
    // Any text is accepted for a string, even an empty one.
    if (IsStringSetting(a_setting)) {
        value.m_text = a_text;
        return value;
    }
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        // An empty text gives a valid 0, whereas a text that isn't a number gives no value. The
        // limits of the setting aren't checked here.
        const std::optional<int> number = a_text.empty() ? 0 : OsStrToNumber<int>(a_text);
        value.m_number = number.value_or(0);
        return number ? std::optional(value) : std::nullopt;
    }
    // Other settings accept only the names they know, so an empty text has no special meaning
    // here.
    const DbValueNames* const word = a_setting.FindValueNames(a_text);
    value.m_number = word == nullptr ? 0 : word->value;
    return word == nullptr ? std::nullopt : std::optional(value);
}

bool DrvUiValue::ReadChoices(const DbSetting& a_setting, const OsXmlNode& a_enumElement)
{
    if (a_setting->GetContainerType() != DB_CONTAINERTYPE_ENUM || a_enumElement.Name() != "enum") {
        OS_LOG_ERROR("Wrong subcomand <%s> for the ID <%s>",
                     std::string(a_enumElement.Name()).c_str(), a_setting->GetName());
        return false;
    }
    for (OsXmlNode item = a_enumElement.GetFirstChild(); item; item = item.Next()) {
        const DbValueNames* const word = a_setting.FindValueNames(item.Text());
        // A known name isn't enough: the value must also be in the setting's default list. After a
        // failure, m_choices still holds the items read before the wrong one, so discard the
        // object.
        if (word == nullptr || !a_setting.ListContains(word->value, DbValueKind::DEFAULT)) {
            OS_LOG_ERROR("Unrecognized lexicon enum %s...", item.Text().c_str());
            return false;
        }
        m_choices.push_back(word->value);
    }
    // An empty list is refused, because empty m_choices means that the choices don't change.
    return !m_choices.empty();
}

bool DrvUiValue::WouldChangeSetting(const DbSetting& a_setting) const
{
    // The first three cases count as a change without comparing values. A new list of choices, for
    // example, must be stored even if the selected value stays the same.
    return DrvUiContainsSetting(s_acting, a_setting) || a_setting.IsSelectionList() ||
           !m_choices.empty() ||
           (IsStringSetting(a_setting) ? a_setting.GetString() != m_text
                                       : a_setting.GetNumber() != m_number);
}

EDBSTS DrvUiValue::Set(const DbSetting& a_setting) const
{
    // Strings never have choices, because ReadChoices accepts only enum settings. With choices,
    // the list and the selected number are stored together.
    return IsStringSetting(a_setting) ? a_setting.Set(m_text)
           : m_choices.empty()        ? a_setting.Set(m_number)
                                      : CDrvSetter::SetList(a_setting, m_choices, m_number);
}

bool DrvUiValue::StoreInSettingAndLinkedCameras(CDatabase& a_database, CDev& a_device,
                                                DbSetting a_setting) const
{
    // This can make a_setting refer to another side, so it must come before the ID is read and the
    // value is stored. The parameter is a copy, so the caller's object stays as it is.
    const DbSetting otherSide = CDrvSetter::SelectFirstSideAndGetOther(a_database, &a_setting);
    const EDBID id = a_setting->GetId();
    // A serial number also needs a successful device status, which is requested only after the
    // value was set. In that case, false can be returned although the setting has accepted the
    // value, but nothing has been copied yet.
    if (Set(a_setting) != DB_STS_SUCCESS ||
        (id == DB_ID_SERIALNUMBER && a_device.GetDeviceStatusCallback() != DEV_STS_SUCCESS)) {
        return false;
    }
    if (!m_choices.empty()) {
        a_database.NotifySet(DB_NOTIFY_PROFILES, a_setting.GetSettingObject());
    }
    CDrvSetter::CopyToLinkedCameras(a_database, a_setting, otherSide);
    if (id == DB_ID_SIDESDIFFERENT) {
        a_database.CopySidesDifferent();
    } else {
        a_database.CopyImagesDifferent(false);
    }
    return true;
}
