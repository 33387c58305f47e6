// Scans for learning custom colors, and for learning how much color a color page contains.

#include <algorithm>
#include <optional>

#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "drv/drv_cdriver.h"
#include "os/base/text/os_strnumber.h"
#include "os/document/os_xmlelement.h"

namespace {

// Turns on the mode for learning how much color a color page contains. The destructor turns the
// mode off again.
class ColorLearningScope {
public:
    explicit ColorLearningScope(CDev& a_device)
        : m_device(a_device), m_logState(g_poslog->GetDsState())
    {
        m_device.Events().LimitToButtonEvents(true);
        DbGetSetting(DB_ID_ACDLEARNMODE).SetIfSupported(DB_ID_ACDLEARNMODE_ENUM_TRUE);
    }
    ~ColorLearningScope()
    {
        DbGetSetting(DB_ID_ACDLEARNMODE).SetIfSupported(DB_ID_ACDLEARNMODE_ENUM_FALSE);
        g_poslog->SetDsState(m_logState);
        m_device.Events().LimitToButtonEvents(false);
    }
    ColorLearningScope(const ColorLearningScope&) = delete;
    ColorLearningScope& operator=(const ColorLearningScope&) = delete;

private:
    CDev& m_device;
    const int m_logState;
    const CDbStateScope m_state{DB_STATE_COLORLEARNING};
};

// How much color the scanned sample pages contain (`autocoloramount`), and how strong this color is
// (`autocolorthreshold`). Both numbers are the lowest that the scanner has reported for a page.
struct LearnedColorLimits {
    std::optional<int> amount;
    std::optional<int> threshold;
    int sheets = 0;

    void UpdateFromImage(const DevScanOutput& a_image)
    {
        const auto least = [&](const char* a_element, std::optional<int> a_before) {
            const std::optional<int> number =
                OsStrToNumber<int>(OsXmlReadElement(a_image.text, a_element)); // may be "unknown"
            return number ? std::min(a_before.value_or(*number), *number) : a_before;
        };
        amount = least("autocoloramount", amount);
        threshold = least("autocolorthreshold", threshold);
        sheets = a_image.sheetCount;
    }
};

} // namespace

static void ReplaceNumberPlaceholder(std::string* a_text, int a_number)
{
    const size_t place = a_text->find("%d");
    if (place != a_text->npos) {
        a_text->replace(place, 2, std::to_string(a_number));
    }
}

// Stores a value that was learned from sample sheets. Also stores it for the other cameras that
// must have the same value.
static void StoreLearnedValue(EDBID a_settingId, EDBBIN a_bin, int a_value)
{
    if (DbGetSetting(a_settingId, a_bin).Set(a_value) != DB_STS_SUCCESS) {
        return;
    }
    const bool isSame =
        DbGetSetting(DB_ID_SIDESDIFFERENT).GetNumber() == DB_ID_SIDESDIFFERENT_ENUM_FALSE;
    for (const EDBBIN bin : {DbGetCameraForOtherImageType(a_bin), DbGetCameraOnOtherSide(a_bin),
                             DbGetCameraForOtherTypeAndSide(a_bin)}) {
        if (const DbSetting other = DbGetSetting(a_settingId, bin);
            other && (isSame || bin == DbGetCameraForOtherImageType(a_bin))) {
            other->StoreValue(a_value);
        }
    }
}

// Fetches all images of a scan, passes each one to a_processImage, and releases it. Returns the
// status with which the scan has ended.
EDEVSTS
CDriver::FetchAllImages(const std::function<void(const DevScanOutput& a_image)>& a_processImage)
{
    constexpr int pause = 50; // milliseconds
    for (;;) {
        DevScanOutput image;
        const EDEVSTS status = m_gui.IsScanCanceled() ? DEV_STS_CANCEL : GetOutput(&image);
        if (status == DEV_STS_SUCCESS) {
            if (a_processImage) {
                a_processImage(image);
            }
            m_device.Scan().ImageEnd(OsXmlReadElement(image.text, "imagefilename"));
        } else if (status != DEV_STS_NOIMAGEAVAILABLE && status != DEV_STS_BUSY) {
            return status;
        } else if (!m_gui.SleepAllowingTasks(pause)) {
            return DEV_STS_CANCEL;
        }
    }
}

// ---- Color pages

EDEVSTS CDriver::AutoColorLearn()
{
    constexpr int fewest = 5; // sheets
    OS_LOG_DEBUG(">>> AutoColorLearn...");
    if (!DbGetSetting(DB_ID_ACDLEARNMODE)) {
        return DEV_STS_FAIL;
    }
    const EDBBIN bin = DbGetBin(m_database.GetWindowBin());
    LearnedColorLimits learnt;
    const auto end = [this](EDEVSTS a_status, const char* a_label) {
        m_device.Messages().SetLastError(m_database.LabelGet(a_label, a_label).c_str());
        return a_status;
    };

    const ColorLearningScope learning(m_device);
    m_database.Config().SetNumber("useendofsheet", 0);
    if (ScanBegin(DRV_SCANTYPE_COLORLEARN) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("StartScan failed...");
        return end(DEV_STS_FAIL, "messageerror");
    }
    g_poslog->SetDsState(5);
    const EDEVSTS status =
        FetchAllImages([&](const DevScanOutput& a_image) { learnt.UpdateFromImage(a_image); });
    ScanEnd();
    switch (status) {
    case DEV_STS_ENDOFJOB:
    case DEV_STS_NOMEDIA:
        break;
    case DEV_STS_DOUBLEDOCUMENT:
        return end(status, "messagemultifeed");
    case DEV_STS_PAPERJAM:
        return end(status, "messagepaperjam");
    default:
        return end(status, "messageerror");
    }
    if (learnt.sheets < fewest) {
        return end(DEV_STS_NOTENOUGHPAGES, "autocolorlearn_messagelessdoc");
    }
    if (learnt.amount.value_or(0) == 0) {
        return end(DEV_STS_NOTENOUGHCOLOR, "autocolorlearn_messagezeroamount");
    }
    // Limits a learned value to the maximum of its setting.
    const auto cut = [bin](EDBID a_id, int a_value) {
        return std::min(a_value, DbGetSetting(a_id, bin).GetLimits().max);
    };
    const int amount = cut(DB_ID_AUTOCOLORAMOUNT, *learnt.amount);
    const int threshold =
        cut(DB_ID_AUTOCOLORTHRESHOLD,
            learnt.threshold.value_or(
                DbGetSetting(DB_ID_AUTOCOLORTHRESHOLD, bin).GetNumber(DbValueKind::STORED)));
    StoreLearnedValue(DB_ID_AUTOCOLORAMOUNT, bin, amount);
    StoreLearnedValue(DB_ID_AUTOCOLORTHRESHOLD, bin, threshold);
    std::string text = m_database.LabelGet("autocolorlearn_messagesuccess", "");
    ReplaceNumberPlaceholder(&text, amount);
    ReplaceNumberPlaceholder(&text, threshold);
    m_device.Messages().SetLastError(text.c_str());
    return DEV_STS_SUCCESS;
}

// ---- Custom colors. The driver discards the images, because only the scanner or the imaging
// component evaluates them.

EDEVSTS CDriver::EcdoCustomLearn()
{
    OS_LOG_DEBUG(">>> EcdoCustomLearn...");
    std::optional<CDbStateScope> flatbed;
    if (m_database.GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED) {
        flatbed.emplace(DB_STATE_FLATBEDSCAN);
    }
    m_database.Config().SetNumber("useendofsheet", 0);
    m_device.Events().LimitToButtonEvents(true);
    EDEVSTS status = DEV_STS_FAIL;
    if (ScanBegin(DRV_SCANTYPE_SCAN) == OS_STS_SUCCESS) {
        status = FetchAllImages();
        ScanEnd();
    }
    m_device.Events().LimitToButtonEvents(false);
    return status == DEV_STS_ENDOFJOB ? DEV_STS_SUCCESS : status;
}
