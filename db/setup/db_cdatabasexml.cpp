// CDatabase: writes the tasks of the scan setup, and sends them to the device library and the
// imaging component.

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/paper/db_sizes.h"
#include "db/setup/db_setupids.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

namespace {

using TaskSender = CDatabase::TaskSender;

// An image of a sheet, identified by its camera and its window.
struct SheetImage {
    int window;
    EDBBIN bin;
    bool operator==(const SheetImage&) const = default;

    std::string Id() const
    {
        return std::string("window_") + char('0' + window / 10) + char('0' + window % 10) +
               char('0' + bin);
    }
};

// Writes and sends the tasks for one scan. The database lock is released while a task is sent.
class CDbSetup {
public:
    CDbSetup(CDatabase& a_database, const TaskSender& a_sendToImaging,
             const TaskSender& a_sendToDevice)
        : m_database(a_database), m_task(*a_database.GetDbMakeXml()),
          m_sendToImaging(a_sendToImaging), m_sendToDevice(a_sendToDevice)
    {
    }

    EOSSTS Run() OS_REQUIRES(g_dbLock);
    std::vector<std::string> GetLastWindowIds() const;

private:
    // The part of the scan setup that is being sent. Only an error in the part MACHINE can mean
    // that the device is offline.
    enum class Phase { MACHINE, IMAGES };

    EOSSTS SendConfigToDevices() OS_REQUIRES(g_dbLock);
    EOSSTS SendMachineSettings(const char* a_command, std::span<const EDBID> a_ids,
                               bool a_isForImaging) OS_REQUIRES(g_dbLock);
    EOSSTS SendSortingRules() OS_REQUIRES(g_dbLock);
    EOSSTS SendStampSettings() OS_REQUIRES(g_dbLock);
    EOSSTS SendSettingsOfSides() OS_REQUIRES(g_dbLock);
    EOSSTS SendSettingsOfSide(bool a_isRear) OS_REQUIRES(g_dbLock);
    EOSSTS SendSettingsOfImages() OS_REQUIRES(g_dbLock);
    EOSSTS SendSettingsOfImage(const SheetImage& a_image) OS_REQUIRES(g_dbLock);
    EOSSTS SendWindowOrder() OS_REQUIRES(g_dbLock);
    EOSSTS Send(const char* a_commandName, Phase a_phase, bool a_isForImaging)
        OS_REQUIRES(g_dbLock);
    EOSSTS CallSenderUnlocked(const TaskSender& a_sender) OS_REQUIRES(g_dbLock);

    void DetermineSheetImages();
    bool CanBeDelivered(const SheetImage& a_image) const;
    bool IsInPreview(const SheetImage& a_image) const;
    const char* GetSideKeyword(bool a_isRear) const;
    std::array<EDBBIN, 4> GetCameraOrder() const;
    std::vector<SheetImage> GetWindowOrder() const;
    void Start(const char* a_command);
    void Add(CDbDatum* a_setting);
    void AddSettingsOfImage(const SheetImage& a_image) OS_REQUIRES(g_dbLock);

    CDatabase& m_database;
    COsXmlTask& m_task;
    const TaskSender& m_sendToImaging;
    const TaskSender& m_sendToDevice;

    const bool m_isPreview = DbIsPreviewModeOn();
    const bool m_showsStampedRear = m_database.KeepStampingPreviewImageRear();
    // True for a preview that only delivers the image of the current camera.
    const bool m_isSingleImagePreview =
        m_isPreview && !m_showsStampedRear &&
        DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).GetNumber() == DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE;
    // True for a scan from which the scanner learns a custom dropout color.
    const bool m_isLearningDropoutColor = CDbDatum::TestDbState(DB_STATE_ECDOLEARNING) &&
                                          m_database.GetEcdoCustomSettings()->name == "(none)";
    bool m_isFlatbed = false;
    std::vector<SheetImage> m_images;     // the images that the scan can deliver
    std::array<bool, 2> m_hasCamera = {}; // whether the front and the rear are scanned
};

EOSSTS CDbSetup::Run()
{
    EOSSTS status = SendConfigToDevices();
    if (status != OS_STS_SUCCESS || CDbDatum::TestDbState(DB_STATE_CONFIGONLY)) {
        return status;
    }
    DetermineSheetImages();
    for (const auto step :
         {&CDbSetup::SendSortingRules, &CDbSetup::SendStampSettings, &CDbSetup::SendSettingsOfSides,
          &CDbSetup::SendSettingsOfImages, &CDbSetup::SendWindowOrder}) {
        if (status == OS_STS_SUCCESS) {
            status = (this->*step)();
        }
    }
    return status;
}

// Sends the settings of the whole scanner (<setconfig>). If the feeder and the flatbed are separate
// devices, sends the settings once for each device, because some values differ.
EOSSTS CDbSetup::SendConfigToDevices()
{
    const DbSetting source = DbGetSetting(DB_ID_PAPERSOURCE);
    const bool isTwice =
        source && source.ListContains(DB_ID_PAPERSOURCE_ENUM_ADF, DbValueKind::DEFAULT) &&
        source.ListContains(DB_ID_PAPERSOURCE_ENUM_FLATBED, DbValueKind::DEFAULT) &&
        m_database.Config().Exists("modeldirectoryflatbed");
    const std::vector<EDBID_FIRMWARE> parts =
        isTwice ? std::vector{DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}
                : std::vector{EDBID_FIRMWARE{}};
    EOSSTS status = OS_STS_SUCCESS;
    for (const EDBID_FIRMWARE part : parts) {
        if (status == OS_STS_SUCCESS) {
            const DbDeviceScope meant(m_database, part);
            status = SendMachineSettings("setconfig", g_dbConfigIds, true);
        }
    }
    return status;
}

EOSSTS CDbSetup::SendMachineSettings(const char* a_command, std::span<const EDBID> a_ids,
                                     bool a_isForImaging)
{
    Start(a_command);
    for (const EDBID id : a_ids) {
        Add(CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE));
    }
    m_task.FinalizeCommand(a_command);
    return Send(a_command, Phase::MACHINE, a_isForImaging);
}

EOSSTS CDbSetup::SendSortingRules()
{
    const CDbSorter& sorter = *m_database.GetDbSorter();
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        const std::string rules = sorter.ReconstructXML(feature, false);
        if (rules.empty()) {
            continue;
        }
        m_task.StartTask(0, 0, nullptr);
        m_task.AddPassThrough(rules.c_str(), 0, 0);
        const std::string name = std::string("<") + CDbSorter::GetFeatureName(feature) + ">";
        const EOSSTS status = Send(name.c_str(), Phase::MACHINE, false);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSetup::SendStampSettings()
{
    return m_database.Config().Exists("stamp")
               ? SendMachineSettings("stampconfig", g_dbStampIds, false)
               : OS_STS_SUCCESS;
}

EOSSTS CDbSetup::SendSettingsOfSides()
{
    for (const bool isRear : {false, true}) {
        const EOSSTS status = m_hasCamera[isRear] ? SendSettingsOfSide(isRear) : OS_STS_SUCCESS;
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSetup::SendSettingsOfSide(bool a_isRear)
{
    const char* const camera = GetSideKeyword(a_isRear);
    Start("createcamera");
    m_task.AddArgument("cameratype", camera);
    m_task.AddArgument("cameraid", camera);
    const bool hasFlatbed = m_database.Config().Exists("modeldirectoryflatbed");
    const char* const light = m_database.Config().EnumGetFirst(
        "illumination", m_isFlatbed && hasFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF);
    if (light != nullptr) {
        m_task.AddArgument("illumination", light);
    }
    const EDBBIN color = a_isRear ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT;
    for (const EDBID id : g_dbCameraIds) {
        // Both cameras on a side have the same value, so it is only sent once.
        for (const EDBBIN bin : {DB_BIN_MACHINE, color, DbGetCameraForOtherImageType(color)}) {
            CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, bin);
            if (datum != nullptr && datum->IsSupported()) {
                Add(datum);
                break;
            }
        }
    }
    if (m_database.MakeXmlBarCodeSubCommand(&m_task, camera) != DB_STS_SUCCESS) {
        OS_LOG_ERROR("MakeXmlBarCodeSubCommand() failed...");
    }
    if (m_database.MakeXmlImageRotateOrthogonalCharSetSubCommand(&m_task, camera) !=
        DB_STS_SUCCESS) {
        OS_LOG_ERROR("MakeXmlImageRotateOrthogonalCharSetSubCommand() failed...");
    }
    m_task.FinalizeCommand("createcamera");
    return Send("createcamera", Phase::IMAGES, true);
}

EOSSTS CDbSetup::SendSettingsOfImages()
{
    int count = 0;
    for (const SheetImage& stream : m_images) {
        const bool isWanted =
            m_hasCamera[DbIsRearBin(stream.bin)] &&
            (IsInPreview(stream) || CDbDatum::TestDbState(DB_STATE_ECDOLEARNING)) &&
            !(m_isLearningDropoutColor && stream.bin == DB_BIN_BITONAL_FRONT);
        if (!isWanted) {
            continue;
        }
        const EOSSTS status = SendSettingsOfImage(stream);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
        ++count;
    }
    if (count == 0) {
        OS_LOG_ERROR("windowadd failed, none were enabled...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

void CDbSetup::AddSettingsOfImage(const SheetImage& a_image)
{
    const DbScanSetupWindowScope writing(a_image.window);
    for (const EDBID id : g_dbWindowIds) {
        CDbDatum* const datum = CDbDatum::DbDatumFind(a_image.window, id, a_image.bin);
        if (datum != nullptr &&
            (datum->GetAccess() != DB_ACCESS_DISABLED || id == DB_ID_AUTOMATICDESKEW)) {
            Add(datum);
        }
    }
    m_task.AddArgument("patchtogglestate", m_database.GetPatchToggleState(a_image.bin));
}

EOSSTS CDbSetup::SendSettingsOfImage(const SheetImage& a_image)
{
    const auto& [window, bin] = a_image;
    Start("windowadd");
    m_task.AddArgument("cameraid", GetSideKeyword(DbIsRearBin(bin)));
    m_task.AddArgument("windowtype", DbIsColorBin(bin) ? "color" : "bitonal");
    m_task.AddArgument("windowid", a_image.Id().c_str());
    // Turn off the search for documents and photos on the sheet. During a preview of the whole
    // sheet, the scanner itself decides whether to search.
    if (!DbDoesPreviewShowWholeSheet(bin)) {
        m_task.AddArgument("findregions", "none");
    }
    AddSettingsOfImage(a_image);
    m_task.FinalizeCommand("windowadd");
    return Send("windowadd", Phase::IMAGES, true);
}

EOSSTS CDbSetup::SendWindowOrder()
{
    Start("setwindoworder");
    for (const SheetImage& stream : GetWindowOrder()) {
        m_task.AddArgument("windowid", stream.Id().c_str());
    }
    m_task.FinalizeCommand("setwindoworder");
    return Send("setwindoworder", Phase::IMAGES, true);
}

std::vector<SheetImage> CDbSetup::GetWindowOrder() const
{
    if (m_isSingleImagePreview && !CDbDatum::TestDbState(DB_STATE_ECDOLEARNING)) {
        const int current = m_database.GetWindowBin();
        return {{DbGetWindow(current), DbGetBin(current)}};
    }
    std::vector<SheetImage> order;
    for (int window = 0; window < g_dbWindows; ++window) {
        for (const EDBBIN bin : GetCameraOrder()) {
            const SheetImage stream = {window, bin};
            if (std::ranges::find(m_images, stream) != m_images.end()) {
                order.push_back(stream);
            }
        }
    }
    return order;
}

// Returns the IDs of the windows whose images can be the last one of a sheet. There can be two of
// them if the scanner selects the image type of each sheet.
std::vector<std::string> CDbSetup::GetLastWindowIds() const
{
    const std::vector<SheetImage> order = GetWindowOrder();
    const SheetImage last = order.empty() ? SheetImage{} : order.back();
    const SheetImage other = {0, DbGetCameraForOtherImageType(last.bin)};
    const bool isChoice = last.window == 0 && order.size() > 1 && order.end()[-2] == other &&
                          !(DbIsCameraOn(0, last.bin) && DbIsCameraOn(0, other.bin));
    return order.empty() ? std::vector<std::string>()
           : isChoice    ? std::vector{other.Id(), last.Id()}
                         : std::vector{last.Id()};
}

EOSSTS CDbSetup::Send(const char* a_commandName, Phase a_phase, bool a_isForImaging)
{
    m_task.FinalizeTask();
    if (m_task.IsError(true)) {
        OS_LOG_ERROR("%s couldn't be written...", a_commandName);
        return OS_STS_FAILED;
    }
    const bool isForImaging = a_isForImaging && m_sendToImaging != nullptr;
    // The imaging component gets the same task afterwards. Copy the task now, because the device's
    // reply may overwrite it.
    const std::string document = isForImaging ? m_task.GetTaskBuffer() : "";
    const EOSSTS status = CallSenderUnlocked(m_sendToDevice);
    if (status != OS_STS_SUCCESS) {
        const bool isOffline = a_phase == Phase::MACHINE && status == OS_STS_DISCONNECTED;
        const std::string reason = a_phase == Phase::IMAGES ? ""
                                   : isOffline              ? "offline"
                                                            : std::to_string(status);
        OS_LOG_ERROR("%s for Device DLL failed...%s", a_commandName, reason.c_str());
        return isOffline ? OS_STS_OFFLINE : OS_STS_FAILED;
    }
    if (!isForImaging) {
        return OS_STS_SUCCESS;
    }
    m_task.SetTaskBuffer(document.c_str());
    if (CallSenderUnlocked(m_sendToImaging) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("%s for Mirel DLL failed...", a_commandName);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSetup::CallSenderUnlocked(const TaskSender& a_sender)
{
    if (a_sender == nullptr) {
        return OS_STS_SUCCESS;
    }
    const CDbUnlockScope out;
    return a_sender();
}

void CDbSetup::DetermineSheetImages()
{
    m_isFlatbed = m_database.NeedScanFromFlatbed(false);
    const int first = m_isPreview ? m_database.GetWindow() : 0;
    const int end = m_isPreview ? first + 1 : m_database.GetWindowMax();
    for (int window = first; window < end; ++window) {
        for (const EDBBIN bin :
             {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
            const SheetImage stream = {window, bin};
            if ((m_isFlatbed && DbIsRearBin(bin)) || !CanBeDelivered(stream)) {
                continue; // a flatbed has no rear camera
            }
            m_images.push_back(stream);
            m_hasCamera[DbIsRearBin(bin)] |= IsInPreview(stream);
        }
    }
}

// A camera that is off can also deliver images if the scanner can switch to it.
bool CDbSetup::CanBeDelivered(const SheetImage& a_image) const
{
    const auto& [window, bin] = a_image;
    return DbIsCameraOn(window, bin) ||
           (window == 0 && DbIsCameraOn(window, DbGetCameraForOtherImageType(bin)) &&
            (DbIsColorDetectionOn(bin) || DbIsPatchTogglingOn() || m_isLearningDropoutColor));
}

bool CDbSetup::IsInPreview(const SheetImage& a_image) const
{
    return !m_isSingleImagePreview ||
           DbGetWindowBin(a_image.window, a_image.bin) == m_database.GetWindowBin();
}

const char* CDbSetup::GetSideKeyword(bool a_isRear) const
{
    return a_isRear ? "rear" : m_isFlatbed ? "flatbed" : "front";
}

// Returns the cameras in the order in which the images of a sheet are delivered. If the list of
// WINDOWBIN begins with a bitonal camera, the bitonal image of each side comes first, otherwise the
// color image.
std::array<EDBBIN, 4> CDbSetup::GetCameraOrder() const
{
    const DbSetting windowBin = DbGetSetting(DB_ID_WINDOWBIN);
    EDBBIN first = DB_BIN_COLOR_FRONT;
    if (windowBin) {
        const int listed = static_cast<const CDbEnum&>(*windowBin).GetCurrentItem(0);
        first = DbIsColorBin(DbGetBin(listed)) ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT;
        first = m_isPreview && m_showsStampedRear ? DbGetCameraOnOtherSide(first) : first;
    }
    return DbGetCamerasStartingWith(first);
}

void CDbSetup::Start(const char* a_command)
{
    m_task.StartTask(0, 0, nullptr);
    m_task.StartCommand(a_command, 1);
}

// Adds the value of a_setting to the task if the device uses this setting.
void CDbSetup::Add(CDbDatum* a_setting)
{
    if (a_setting == nullptr || !a_setting->IsSupported() ||
        a_setting->GetDeviceData() == DB_DEVICEDATA_NONE) {
        return;
    }
    constexpr EDBDEVICEDATA devices = DB_DEVICEDATA_FWADFFLATBED;
    if (a_setting->GetDataType() == DB_DATATYPE_STRING) {
        static_cast<CDbString&>(a_setting->GetBaseWindowObject())
            .MakeXml(a_setting->GetCurrentString(), devices);
    } else {
        a_setting->GetBaseWindowObject().MakeXml(a_setting->GetCurrentLong(), devices);
    }
}

} // namespace

EOSSTS CDatabase::MakeXmlAll(const TaskSender& a_sendToImaging, const TaskSender& a_sendToDevice,
                             std::vector<std::string>* a_lastWindows)
{
    const OsGuard guard(g_dbLock);
    CDbSetup setup(*this, a_sendToImaging, a_sendToDevice);
    const EOSSTS status = setup.Run();
    if (a_lastWindows != nullptr) {
        *a_lastWindows = setup.GetLastWindowIds();
    }
    return status;
}
