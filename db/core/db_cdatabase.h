// CDatabase: the capabilities of a scanner, and the one door to them.

#pragma once

#include <array>
#include <functional>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "db/model/db_cdbconfig.h"
#include "db/model/db_cdblookup.h"
#include "db/model/db_records.h"
#include "db/values/db_bins.h"
#include "db/values/db_setting.h"

class CDbEnum;
class CDbIa;
class CDbLabel;
class CDbProfileList;
class CDbSorter;
class CDbStamps;
class CDbVersion;
class COsXmlTask;

// One exists in a process. Any thread may call it: each operation takes the database's lock, and
// lets go of it while it calls the device.
//
// Settings are found, read and changed with db_setting.h; what concerns them all is here. Above
// each group stands the file that has it.
class CDatabase {
public:
    // load/db_cdatabase.cpp: loading, replies, and what it keeps for others.
    CDatabase();
    ~CDatabase();
    static bool Exists(); // one in this process
    CDatabase(const CDatabase&) = delete;
    CDatabase& operator=(const CDatabase&) = delete;
    EDBSTS Load(); // from the library's resources
    // What the device has reported also becomes the sorter's.
    bool ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline);

    // The reply to a task, and a document of a scan's set-up: each thread writes a text of its own.
    COsXmlTask* GetXmlTask() { return m_reply.get(); }
    COsXmlTask* GetDbMakeXml() { return m_setup.get(); }
    void SetTaskId(int a_id);
    int GetTaskId() const;
    void SetReplyId(int64_t a_id); // the number of the task that is answered
    int64_t GetReplyId() const;
    void CreateTaskReportStatus(const char* a_status, COsXmlTask* a_task, bool a_isWhole);

    // What the device library (false) and the imaging component (true) have to tell each other.
    // Null empties it.
    void SetData(const char* a_text, bool a_isFromImaging);
    std::string GetData(bool a_isFromImaging) const;

    static void SetDbState(EDBSTATE a_state) { CDbDatum::SetDbState(a_state); }
    static void ClearDbState(EDBSTATE a_state) { CDbDatum::ClearDbState(a_state); }
    static bool TestDbState(EDBSTATE a_state) { return CDbDatum::TestDbState(a_state); }
    void SetScanSource(EDBSCANSOURCE a_source);
    EDBSCANSOURCE GetScanSource() const;

    // Its parts, each with operations of its own.
    CDbConfig& Config() { return *m_config; }           // what the model supports
    CDbProfileList& Profiles() { return *m_profiles; }  // the saved settings
    CDbSorter* GetDbSorter() { return m_sorter.get(); } // the rules of sorting
    CDbIa* GetDbIa() { return m_ia.get(); }             // null on models without image addresses
    CDbStamps* GetDbStamps() { return m_stamps.get(); }
    CDbVersion* GetDbVersion() { return m_version.get(); }
    DbOverride* GetOverride() { return &m_override; }
    DbEcdoCustomSettings* GetEcdoCustomSettings() { return &m_ecdoCustomSettings; }
    DbDebugSettings* GetDebugSettings() { return &m_debugSettings; }
    DbSimulation* GetSimulation() { return &m_simulation; }             // the caller's choice
    DbSimulation* GetDeviceSimulation() { return &m_deviceSimulation; } // the device's offer

    // db_cdatabasefind.cpp: what the model has, and its words. db_setting.h finds and changes it.
    bool IsIdSupported(int a_id); // by the machine or any camera
    bool IsIdSupportedAndNotHidden(int a_id);
    bool IsIdColor(int a_id);
    bool IsIdBitonal(int a_id);
    DbSetting FindFromName(int a_bin, const char* a_name); // or its word in tasks
    EDBID_WINDOW GetWindow(); // that everybody talks about, with a camera in it
    EDBID_WINDOWBIN GetWindowBin();
    int GetWindowMax() const; // how many windows the model has
    static const char* GetAccessTag(EDBACCESS a_access);
    DbLookup2* LookupEdbid(int a_id);
    DbLookup2* LookupLexicon(const char* a_word);       // of tasks
    DbLookup2* LookupDriverLexicon(const char* a_word); // of profiles and commands
    CDbLookup* GetDbLookup() { return m_lookup.get(); }
    void LookupDump(const char* a_name);
    void RegisterCallback(EDBCALLBACK a_kind, int a_id, int a_bin, DbDevice* a_device);

    // db_cdatabaselabel.cpp
    void UpdateLabels(); // to the language in force
    // With an index: that label's name and, behind the name's end, its text.
    std::string LabelGet(const char* a_name, const char* a_fallback, int a_index = -1);

    // load/db_cdatabasepass.cpp: the passes over all capabilities.
    void FixAccessAll();
    void FixDefaultAll(); // once the model is known
    // All is as it was before that: what it has cut is there again, and nothing of what the last
    // caller has set or chosen.
    void StartOver();
    void RememberAll(DbMemory a_for);
    void RestoreAll(DbMemory a_for);

    // db_cdatabasenotify.cpp: what has changed since it was last asked and reset.
    DbSetting NotifyGetFirst(EDBNOTIFY a_kind); // by window, then camera, then id
    DbSetting NotifyGetNext(EDBNOTIFY a_kind, const DbSetting& a_setting);
    void NotifySet(unsigned a_kinds, CDbDatum* a_datum);
    void NotifyResetAll(); // values, accesses and constraints
    void NotifyResetProfiles();

    // db_cdatabasedump.cpp: a file in the log folder; without a name TavDbFixed with the time.
    void Dump(const char* a_name);

    // db_cdatabasedefault.cpp: cuts a capability's list to what the model supports.
    void BuildDefaultEnumFromDbConfig(CDbEnum& a_enum, const char* a_prefix, bool a_isWithoutNone);
    void FixDefaultEnumFromDbConfig(CDbEnum& a_enum, EDBCONFIGTARGET a_target,
                                    const char* a_prefix = nullptr);
    void BuildOrderedListFromDbConfig(CDbEnum& a_enum, int a_first, int a_last, const char* a_key,
                                      EDBCONFIGTARGET a_target);
    // What the model lists of them under that key, in its own order.
    std::vector<int> ConfigEnumValues(const CDbEnum& a_enum, const char* a_key,
                                      EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    void ReloadEcdo();
    bool IsEcdoMultipleColor(int a_value);

    // db_cdatabasedevice.cpp: the feeder, the flatbed, and which of them is meant.
    std::string GetModelName(EDBID_FIRMWARE a_part) const;
    void SetModelName(EDBID_FIRMWARE a_part, const char* a_name);
    std::string GetWire(EDBID_FIRMWARE a_part) const;
    void SetWire(EDBID_FIRMWARE a_part, const char* a_wire);
    EDBID_FIRMWARE GetEdbidFirmwareForceDownload() const; // 0 is none
    void SetEdbidFirmwareForceDownload(EDBID_FIRMWARE a_part);
    EDBID_FIRMWARE GetFirmware();
    std::string GetCurrentDeviceType();
    // The user's, if it speaks it (or the imaging component); a word of the lexicon.
    const char* UseLanguage(bool a_isForDeviceLibrary, EDBID_FIRMWARE a_part);
    bool NeedScanFromFlatbed(bool a_isWithoutConfig);
    bool IsPapersourceADFSpecific();
    std::string GetEncryptionProfile() const;
    void SetEncryptionProfile(const char* a_text);
    std::vector<DbColorTable>& DeviceGetColorTableHeader() { return m_colorTables; }
    std::vector<DbEcdo>& DeviceGetEcdoHeader() { return m_ecdo; }
    std::vector<DbEcdo>& DeviceGetEcdoCustomHeader() { return m_ecdoCustom; }
    void SetAccessMetersAndCals(CDbDatum& a_datum, const char* a_word, bool a_isFeederOnly,
                                const char* a_key, const char* a_list);
    void SetAccessMeters(CDbDatum& a_datum, const char* a_word, bool a_isFeederOnly);
    void SetAccessDiag(CDbDatum& a_datum, const char* a_word);

    // setup/db_cdatabasexml.cpp: the documents of a scan's set-up. The senders read GetDbMakeXml().
    // The image of one of the last windows ends a sheet.
    using Sender = std::function<EOSSTS()>; // empty: nobody wants them
    EOSSTS MakeXmlAll(const Sender& a_sendToImaging, const Sender& a_sendToDevice,
                      std::vector<std::string>* a_lastWindows = nullptr);
    // setup/db_cdatabasexmlparts.cpp
    EDBSTS MakeXmlAddArgument(COsXmlTask* a_task, int a_id, int a_bin, const char* a_name);
    EDBSTS MakeXmlBarCodeSubCommand(COsXmlTask* a_task, const char* a_camera);
    EDBSTS MakeXmlImageRotateOrthogonalCharSetSubCommand(COsXmlTask* a_task, const char* a_camera);
    bool GetNeedSendWindowAdd(EDBBIN a_bin, EDBID_WINDOW a_window, const char** a_pixelType);
    const char* GetPatchToggleState(EDBBIN a_bin);

    // print/db_cdatabaseprint.cpp: the texts of imprinter and stamps. Their present values are
    // there to have one replaced by a new one; their texts hold as long as the caller holds the
    // lock.
    DbPrintFields GetPrinterFields();
    DbPrintFields GetStampFields();
    EDBSTS ConstructPrinterStrings(std::array<std::string, 4>* a_lines,
                                   const DbPrintFields& a_fields);
    EDBSTS ConvertPrinterSequenceToSimulation(char a_code, std::string* a_text);
    EDBSTS ConstructStampTextStrings(std::array<std::string, 3>* a_lines,
                                     const DbPrintFields& a_fields);
    EDBSTS ValidateStampTextStrings(const DbPrintFields& a_fields);
    void SetLastPrinterError(const char* a_label); // null or "" clears it
    std::string GetLastPrinterError() const;
    void SetLastImageAddressError(const char* a_label);
    std::string GetLastImageAddressError() const;

    // print/db_cdatabaseprinter.cpp: whether something is printed, and what depends on it.
    void UpdatePrintString(int a_indexingFormat); // the codes that print an index
    void TurnPrintingOnOff(CDbDatum* a_datum, int a_indexingFormat);
    bool IsPhysicalPrintingEnabled();
    bool IsDigitalPrintingEnabled();
    bool IsDigitalStampingEnabled();
    int GetStampCounter();
    bool KeepStampingPreviewImageRear();

    // cameras/db_cdatabasewindow.cpp: windows and their cameras.
    EDBSTS SetWindow(int a_window);
    EDBSTS SetCurrentWindowBin(); // after any change of which cameras are on
    // These are on from now on, and no others.
    EDBSTS SetCameras(const std::set<int>& a_windowBins);
    bool GetCameraEnable(int a_bin);
    EDBSTS DeleteCurrentWindow(int a_windowBin);
    void SetFrameAngle(int a_window, int a_bin, int a_x, int a_y, int a_width, int a_height,
                       int a_angle);
    void SetBarcodeSearchRegion(int a_window, int a_bin, int a_x, int a_y, int a_width,
                                int a_height);

    // cameras/db_cdatabaseside.cpp: what front and rear, bitonal and color images share.
    // The one that follows it; empty while they may differ.
    DbSetting GetLinkedSide(const DbSetting& a_setting);
    DbSetting GetLinkedImage(const DbSetting& a_setting);
    void FixImagesDifferent(bool a_isWithoutCopy);
    EDBACCESS FixAccessEdgeFill(CDbDatum* a_datum);
    int GetOutputImageCountGivenPageCount(int a_pages);

    // cameras/db_cdatabasecopy.cpp
    EDBSTS CopySideToSide(const DbSetting& a_target, const DbSetting& a_source);
    EDBSTS CopyImageToImage(const DbSetting& a_target, const DbSetting& a_source);
    void CopyFromSrcBinToDstBin(EDBBIN a_source, EDBBIN a_target);
    void CopySidesDifferent();
    void CopyImagesDifferent(bool a_isForced);

    // paper/db_cdatabaseframe.cpp: frames, in 1/1200 inch, and paper sizes.
    bool IsValidFrame(int a_x, int a_y, int a_width, int a_height, int a_angle, int a_minWidth,
                      int a_minHeight, int a_maxWidth, int a_maxHeight);
    int ConvertWindowSizeFromFrame(int a_x, int a_y, int a_width, int a_height);
    int Convert1200FromSupportedSizes(int a_size, bool a_isCentered, int a_width, int a_height,
                                      int a_id);
    int GetDefaultSupportedSizes();
    void EnumSizeConstrainDefaultList(CDbDatum* a_sizes);
    int ConvertSupportedSizesFromCurrentFrame();
    void FixRangeFromPhysicalHeightAdjust(CDbDatum* a_range, bool a_isOnlyNarrowed);
    void FixImagePresetFromPhysicalHeightAdjust(CDbDatum* a_sizes);
    int GetAdjustedFrame(CDbDatum* a_frame);
    int GetHeightMax(CDbDatum* a_changed);
    static bool IsCroppingBoxAllow(int a_mode);
    static bool IsCroppingBoxAlignmentCenter(int a_mode);
    int GetCroppingForPreview(int a_mode);
    bool IsDefinedCropbox(int a_bin);
    void ValidateSleeveDocument();

private:
    struct WithParts {};
    explicit CDatabase(WithParts);

    struct Part {
        std::string model;
        std::string wire;
    };

    void ListReacting();
    void FindCameras();
    void FixDefaultHeight();

    OsPtr<COsXmlTask> m_reply;
    OsPtr<COsXmlTask> m_setup;
    OsPtr<CDbVersion> m_version;
    OsPtr<CDbLookup> m_lookup;
    OsPtr<CDbLabel> m_labels;
    OsPtr<CDbStamps> m_stamps;
    OsPtr<CDbProfileList> m_profiles;
    OsPtr<CDbConfig> m_config;
    OsPtr<CDbSorter> m_sorter;
    OsPtr<CDbIa> m_ia;
    bool m_isOfModel OS_GUARDED_BY(g_dbLock) = false; // lists and limits are cut to it
    std::vector<OsPtr<CDbDatum>> m_datums;            // in the order in which they come and go
    DbReactions m_reacting;

    int m_taskId OS_GUARDED_BY(g_dbLock) = 0;
    int64_t m_replyId OS_GUARDED_BY(g_dbLock) = 0;
    std::array<std::string, 2> m_data OS_GUARDED_BY(g_dbLock);
    EDBSCANSOURCE m_scanSource OS_GUARDED_BY(g_dbLock) = DB_SCANSOURCE_NONE;
    bool m_isCopyingImages OS_GUARDED_BY(g_dbLock) = false; // once images may no longer differ
    std::string m_imageAddressError OS_GUARDED_BY(g_dbLock);
    std::string m_printerError OS_GUARDED_BY(g_dbLock);
    std::array<Part, 3> m_parts OS_GUARDED_BY(g_dbLock); // by EDBID_FIRMWARE
    EDBID_FIRMWARE m_forcedPart OS_GUARDED_BY(g_dbLock) = {};
    std::string m_encryptionProfile OS_GUARDED_BY(g_dbLock);

    // Each is filled by one thread while the device is opened or learns, and read afterwards.
    std::vector<DbColorTable> m_colorTables;
    std::vector<DbEcdo> m_ecdo;
    std::vector<DbEcdo> m_ecdoCustom;
    DbOverride m_override;
    DbEcdoCustomSettings m_ecdoCustomSettings;
    DbDebugSettings m_debugSettings;
    DbSimulation m_simulation;
    DbSimulation m_deviceSimulation;
};

// While it lives, capabilities speak of that device, of the feeder and the flatbed beside it.
class DbForPart {
public:
    DbForPart(CDatabase& a_database, EDBID_FIRMWARE a_part)
        : m_database(a_database), m_before(a_database.GetEdbidFirmwareForceDownload())
    {
        m_database.SetEdbidFirmwareForceDownload(a_part);
    }
    ~DbForPart() { m_database.SetEdbidFirmwareForceDownload(m_before); }
    DbForPart(const DbForPart&) = delete;
    DbForPart& operator=(const DbForPart&) = delete;

private:
    CDatabase& m_database;
    const EDBID_FIRMWARE m_before;
};
