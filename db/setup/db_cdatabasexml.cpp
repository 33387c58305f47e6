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

using Sender = CDatabase::Sender;

// One of the images of a sheet: that of one camera in one window.
struct Stream {
    int window;
    EDBBIN bin;
    bool operator==(const Stream&) const = default;

    std::string Id() const
    {
        return std::string("window_") + char('0' + window / 10) + char('0' + window % 10) +
               char('0' + bin);
    }
};

// Writes and sends the tasks for one scan. The database lock is released while a task is sent.
class CDbSetup {
public:
    CDbSetup(CDatabase& a_database, const Sender& a_sendToImaging, const Sender& a_sendToDevice)
        : m_database(a_database), m_task(*a_database.GetDbMakeXml()),
          m_sendToImaging(a_sendToImaging), m_sendToDevice(a_sendToDevice)
    {
    }

    EOSSTS Run() OS_REQUIRES(g_dbLock);
    std::vector<std::string> LastWindows() const;

private:
    // The part of the scan setup that is being sent. An error can only mean that the device is
    // offline if it occurs in the first part.
    enum class Phase { MACHINE, IMAGES };

    EOSSTS SendConfigs() OS_REQUIRES(g_dbLock);
    EOSSTS SendMachine(const char* a_command, std::span<const EDBID> a_ids, bool a_isForImaging)
        OS_REQUIRES(g_dbLock);
    EOSSTS SendSortingRules() OS_REQUIRES(g_dbLock);
    EOSSTS SendStamps() OS_REQUIRES(g_dbLock);
    EOSSTS SendCameras() OS_REQUIRES(g_dbLock);
    EOSSTS SendCamera(bool a_isRear) OS_REQUIRES(g_dbLock);
    EOSSTS SendWindows() OS_REQUIRES(g_dbLock);
    EOSSTS SendWindow(const Stream& a_stream) OS_REQUIRES(g_dbLock);
    EOSSTS SendWindowOrder() OS_REQUIRES(g_dbLock);
    EOSSTS Send(const char* a_name, Phase a_phase, bool a_isForImaging) OS_REQUIRES(g_dbLock);
    EOSSTS Call(const Sender& a_sender) OS_REQUIRES(g_dbLock);

    void FindStreams();
    bool IsActive(const Stream& a_stream) const;
    bool IsInPreview(const Stream& a_stream) const;
    const char* CameraOf(bool a_isRear) const;
    std::array<EDBBIN, 4> Order() const;
    std::vector<Stream> WindowOrder() const;
    void Start(const char* a_command);
    void Add(CDbDatum* a_datum);
    void AddWindowValues(const Stream& a_stream) OS_REQUIRES(g_dbLock);

    CDatabase& m_database;
    COsXmlTask& m_task;
    const Sender& m_sendToImaging;
    const Sender& m_sendToDevice;

    const bool m_isPreview = DbIsPreview();
    const bool m_keepsRear = m_database.KeepStampingPreviewImageRear();
    // True for a preview that only delivers the image of the current camera.
    const bool m_isOneImage =
        m_isPreview && !m_keepsRear &&
        DbAt(DB_ID_PREVIEWIMAGEACQUIRE).Number() == DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE;
    // True for the first sheet from which the scanner learns a custom dropout color.
    const bool m_isLearning = CDbDatum::TestDbState(DB_STATE_ECDOLEARNING) &&
                              m_database.GetEcdoCustomSettings()->name == "(none)";
    bool m_isFlatbed = false;
    std::vector<Stream> m_streams;        // the images that the scan delivers
    std::array<bool, 2> m_hasCamera = {}; // whether the front and the rear are scanned
};

EOSSTS CDbSetup::Run()
{
    EOSSTS status = SendConfigs();
    if (status != OS_STS_SUCCESS || CDbDatum::TestDbState(DB_STATE_CONFIGONLY)) {
        return status;
    }
    FindStreams();
    for (const auto step :
         {&CDbSetup::SendSortingRules, &CDbSetup::SendStamps, &CDbSetup::SendCameras,
          &CDbSetup::SendWindows, &CDbSetup::SendWindowOrder}) {
        if (status == OS_STS_SUCCESS) {
            status = (this->*step)();
        }
    }
    return status;
}

// Sends the configuration. If the feeder and the flatbed are separate devices, each gets its own.
// Some settings have different values for them, so DbForPart selects the device.
EOSSTS CDbSetup::SendConfigs()
{
    const DbSetting source = DbAt(DB_ID_PAPERSOURCE);
    const bool isTwice = source && source.Offers(DB_ID_PAPERSOURCE_ENUM_ADF, DbOf::DEFAULT) &&
                         source.Offers(DB_ID_PAPERSOURCE_ENUM_FLATBED, DbOf::DEFAULT) &&
                         m_database.Config().Exists("modeldirectoryflatbed");
    const std::vector<EDBID_FIRMWARE> parts =
        isTwice ? std::vector{DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}
                : std::vector{EDBID_FIRMWARE{}};
    EOSSTS status = OS_STS_SUCCESS;
    for (const EDBID_FIRMWARE part : parts) {
        if (status == OS_STS_SUCCESS) {
            const DbForPart meant(m_database, part);
            status = SendMachine("setconfig", g_dbConfigIds, true);
        }
    }
    return status;
}

EOSSTS CDbSetup::SendMachine(const char* a_command, std::span<const EDBID> a_ids,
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

EOSSTS CDbSetup::SendStamps()
{
    return m_database.Config().Exists("stamp") ? SendMachine("stampconfig", g_dbStampIds, false)
                                               : OS_STS_SUCCESS;
}

EOSSTS CDbSetup::SendCameras()
{
    for (const bool isRear : {false, true}) {
        const EOSSTS status = m_hasCamera[isRear] ? SendCamera(isRear) : OS_STS_SUCCESS;
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSetup::SendCamera(bool a_isRear)
{
    const char* const camera = CameraOf(a_isRear);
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
        // Both cameras on a side have the same values. A model may only have one of them.
        for (const EDBBIN bin : {DB_BIN_MACHINE, color, DbSameSide(color)}) {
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

EOSSTS CDbSetup::SendWindows()
{
    int count = 0;
    for (const Stream& stream : m_streams) {
        const bool isWanted =
            m_hasCamera[DbIsRearBin(stream.bin)] &&
            (IsInPreview(stream) || CDbDatum::TestDbState(DB_STATE_ECDOLEARNING)) &&
            !(m_isLearning && stream.bin == DB_BIN_BITONAL_FRONT);
        if (!isWanted) {
            continue;
        }
        const EOSSTS status = SendWindow(stream);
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

void CDbSetup::AddWindowValues(const Stream& a_stream)
{
    const DbWritingWindow writing(a_stream.window);
    for (const EDBID id : g_dbWindowIds) {
        CDbDatum* const datum = CDbDatum::DbDatumFind(a_stream.window, id, a_stream.bin);
        if (datum != nullptr &&
            (datum->GetAccess() != DB_ACCESS_DISABLED || id == DB_ID_AUTOMATICDESKEW)) {
            Add(datum);
        }
    }
    m_task.AddArgument("patchtogglestate", m_database.GetPatchToggleState(a_stream.bin));
}

EOSSTS CDbSetup::SendWindow(const Stream& a_stream)
{
    const auto& [window, bin] = a_stream;
    Start("windowadd");
    m_task.AddArgument("cameraid", CameraOf(DbIsRearBin(bin)));
    m_task.AddArgument("windowtype", DbIsColorBin(bin) ? "color" : "bitonal");
    m_task.AddArgument("windowid", a_stream.Id().c_str());
    // If the preview shows the whole sheet, the scanner decides whether it searches for regions.
    if (!DbIsWholeSheet(bin)) {
        m_task.AddArgument("findregions", "none");
    }
    AddWindowValues(a_stream);
    m_task.FinalizeCommand("windowadd");
    return Send("windowadd", Phase::IMAGES, true);
}

EOSSTS CDbSetup::SendWindowOrder()
{
    Start("setwindoworder");
    for (const Stream& stream : WindowOrder()) {
        m_task.AddArgument("windowid", stream.Id().c_str());
    }
    m_task.FinalizeCommand("setwindoworder");
    return Send("setwindoworder", Phase::IMAGES, true);
}

std::vector<Stream> CDbSetup::WindowOrder() const
{
    if (m_isOneImage && !CDbDatum::TestDbState(DB_STATE_ECDOLEARNING)) {
        const int current = m_database.GetWindowBin();
        return {{DbWindowOf(current), DbBinOf(current)}};
    }
    std::vector<Stream> order;
    for (int window = 0; window < g_dbWindows; ++window) {
        for (const EDBBIN bin : Order()) {
            const Stream stream = {window, bin};
            if (std::ranges::find(m_streams, stream) != m_streams.end()) {
                order.push_back(stream);
            }
        }
    }
    return order;
}

// Returns the IDs of the windows whose images can be the last one of a sheet. There are two of them
// if the scanner selects the image type of each sheet, by its color or after a patch sheet.
std::vector<std::string> CDbSetup::LastWindows() const
{
    const std::vector<Stream> order = WindowOrder();
    const Stream last = order.empty() ? Stream{} : order.back();
    const Stream other = {0, DbSameSide(last.bin)};
    const bool isChoice = last.window == 0 && order.size() > 1 && order.end()[-2] == other &&
                          !(DbIsCameraOn(0, last.bin) && DbIsCameraOn(0, other.bin));
    return order.empty() ? std::vector<std::string>()
           : isChoice    ? std::vector{other.Id(), last.Id()}
                         : std::vector{last.Id()};
}

EOSSTS CDbSetup::Send(const char* a_name, Phase a_phase, bool a_isForImaging)
{
    m_task.FinalizeTask();
    if (m_task.IsError(true)) {
        OS_LOG_ERROR("%s couldn't be written...", a_name);
        return OS_STS_FAILED;
    }
    const bool isForImaging = a_isForImaging && m_sendToImaging != nullptr;
    // The reply of the device may overwrite the task, so copy it.
    const std::string document = isForImaging ? m_task.GetTaskBuffer() : "";
    const EOSSTS status = Call(m_sendToDevice);
    if (status != OS_STS_SUCCESS) {
        const bool isOffline = a_phase == Phase::MACHINE && status == OS_STS_DISCONNECTED;
        const std::string reason = a_phase == Phase::IMAGES ? ""
                                   : isOffline              ? "offline"
                                                            : std::to_string(status);
        OS_LOG_ERROR("%s for Device DLL failed...%s", a_name, reason.c_str());
        return isOffline ? OS_STS_OFFLINE : OS_STS_FAILED;
    }
    if (!isForImaging) {
        return OS_STS_SUCCESS;
    }
    m_task.SetTaskBuffer(document.c_str());
    if (Call(m_sendToImaging) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("%s for Mirel DLL failed...", a_name);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSetup::Call(const Sender& a_sender)
{
    if (a_sender == nullptr) {
        return OS_STS_SUCCESS;
    }
    const CDbCallOut out;
    return a_sender();
}

void CDbSetup::FindStreams()
{
    m_isFlatbed = m_database.NeedScanFromFlatbed(false);
    const int first = m_isPreview ? m_database.GetWindow() : 0;
    const int end = m_isPreview ? first + 1 : m_database.GetWindowMax();
    for (int window = first; window < end; ++window) {
        for (const EDBBIN bin :
             {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
            const Stream stream = {window, bin};
            if ((m_isFlatbed && DbIsRearBin(bin)) || !IsActive(stream)) {
                continue; // a flatbed has no rear camera
            }
            m_streams.push_back(stream);
            m_hasCamera[DbIsRearBin(bin)] |= IsInPreview(stream);
        }
    }
}

// Returns true if the camera is on, or if the scanner can switch to it from the other camera on its
// side.
bool CDbSetup::IsActive(const Stream& a_stream) const
{
    const auto& [window, bin] = a_stream;
    return DbIsCameraOn(window, bin) || (window == 0 && DbIsCameraOn(window, DbSameSide(bin)) &&
                                         (DbIsAutoColor(bin) || DbIsToggling() || m_isLearning));
}

bool CDbSetup::IsInPreview(const Stream& a_stream) const
{
    return !m_isOneImage || DbWindowBin(a_stream.window, a_stream.bin) == m_database.GetWindowBin();
}

const char* CDbSetup::CameraOf(bool a_isRear) const
{
    return a_isRear ? "rear" : m_isFlatbed ? "flatbed" : "front";
}

// Returns the order of the images of a sheet. It begins with the image type of the first entry in
// the list of WINDOWBIN.
std::array<EDBBIN, 4> CDbSetup::Order() const
{
    const DbSetting windowBin = DbAt(DB_ID_WINDOWBIN);
    EDBBIN first = DB_BIN_COLOR_FRONT;
    if (windowBin) {
        const int listed = static_cast<const CDbEnum&>(*windowBin).GetCurrentItem(0);
        first = DbIsColorBin(DbBinOf(listed)) ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT;
        first = m_isPreview && m_keepsRear ? DbOtherSide(first) : first;
    }
    return DbCamerasFrom(first);
}

void CDbSetup::Start(const char* a_command)
{
    m_task.StartTask(0, 0, nullptr);
    m_task.StartCommand(a_command, 1);
}

// Adds a setting to the task if the device uses the setting. The setting object of the base window
// writes the values of all windows.
void CDbSetup::Add(CDbDatum* a_datum)
{
    if (a_datum == nullptr || !a_datum->IsSupported() ||
        a_datum->GetDeviceData() == DB_DEVICEDATA_NONE) {
        return;
    }
    constexpr EDBDEVICEDATA devices = DB_DEVICEDATA_FWADFFLATBED;
    if (a_datum->GetDataType() == DB_DATATYPE_STRING) {
        static_cast<CDbString&>(a_datum->Twin()).MakeXml(a_datum->GetCurrentString(), devices);
    } else {
        a_datum->Twin().MakeXml(a_datum->GetCurrentLong(), devices);
    }
}

} // namespace

EOSSTS CDatabase::MakeXmlAll(const Sender& a_sendToImaging, const Sender& a_sendToDevice,
                             std::vector<std::string>* a_lastWindows)
{
    const OsGuard guard(g_dbLock);
    CDbSetup setup(*this, a_sendToImaging, a_sendToDevice);
    const EOSSTS status = setup.Run();
    if (a_lastWindows != nullptr) {
        *a_lastWindows = setup.LastWindows();
    }
    return status;
}
