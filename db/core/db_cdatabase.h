// CDatabase, the database: all settings of the scanner.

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

// The database. There is one in the process. Any thread may call it. The functions acquire the
// database lock, and release it while they call a device.
//
// To find, read or change a single setting, use DbGetSetting (db_setting.h). This class contains
// the functions that concern many settings.
//
// The records that this class returns (db_records.h) are protected by the task lock, not by the
// database lock.
class CDatabase {
public:
    // ---- Defined in load/db_cdatabase.cpp

    // Creates all settings. They have no values and count as unsupported until Load is called. If
    // the process already has a database, this one has no settings, and Load fails.
    CDatabase();
    ~CDatabase();
    static bool Exists(); // whether this process has a database
    CDatabase(const CDatabase&) = delete;
    CDatabase& operator=(const CDatabase&) = delete;
    // Loads the keywords, the labels, the built-in values and the list of profiles.
    EDBSTS Load();
    // Adds to Config() what the devices have reported in their inquiries, and passes the feeder's
    // inquiry to CDbSorter. Returns false after an error. For the arguments, see
    // CDbConfig::ProcessReportInquiry.
    bool ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline);

    // Returns the object that writes the replies to tasks. Several threads can use it at the same
    // time, because it keeps a separate reply for each thread.
    COsXmlTask* GetXmlTask() { return m_reply.get(); }
    // Returns the object that writes tasks for the device libraries and the imaging component.
    // Several threads can use it at the same time, because it keeps a separate task for each
    // thread.
    COsXmlTask* GetDbMakeXml() { return m_setup.get(); }
    // Sets the number of the next reply, which becomes the attribute `id` of <task> in the reply.
    void SetTaskId(int a_id);
    int GetTaskId() const;
    // Sets the number of the task that the next reply answers. This number becomes the attribute
    // `reply` of <task> in the reply.
    void SetReplyId(int64_t a_id);
    int64_t GetReplyId() const;
    // Begins a new reply with the status a_status. If a_isComplete is true, also ends the reply.
    // a_task is the object that writes the reply, or null for GetXmlTask().
    void CreateTaskReportStatus(const char* a_status, COsXmlTask* a_task, bool a_isComplete);

    // Stores a message from the imaging component to the device library if a_isFromImaging is true,
    // otherwise a message in the other direction. Null deletes the message.
    void SetData(const char* a_message, bool a_isFromImaging);
    // Returns the message that SetData has stored for the same a_isFromImaging, or an empty string.
    std::string GetData(bool a_isFromImaging) const;

    // See the functions of CDbDatum with the same names.
    static void SetDbState(EDBSTATE a_state) { CDbDatum::SetDbState(a_state); }
    static void ClearDbState(EDBSTATE a_state) { CDbDatum::ClearDbState(a_state); }
    static bool TestDbState(EDBSTATE a_state) { return CDbDatum::TestDbState(a_state); }
    // Stores from which device the current scan takes its sheets.
    void SetScanSource(EDBSCANSOURCE a_source);
    // Returns the device from which the current or last scan takes its sheets.
    EDBSCANSOURCE GetScanSource() const;

    // ---- The parts of the database

    CDbConfig& Config() { return *m_config; }             // the features that the model supports
    CDbProfileList& GetProfiles() { return *m_profiles; } // the saved settings
    CDbSorter* GetDbSorter() { return m_sorter.get(); }   // the sorting rules
    CDbIa* GetDbIa() { return m_ia.get(); } // image addresses; null if the model has none
    CDbStamps* GetDbStamps() { return m_stamps.get(); }    // graphics for stamps
    CDbVersion* GetDbVersion() { return m_version.get(); } // versions of the scanner and the driver
    // Returns the values that the scan setup contains instead of the settings' own values.
    DbOverride* GetOverride() { return &m_override; }
    // Returns the settings for the scan from which the scanner learns a custom dropout color.
    DbEcdoCustomSettings* GetEcdoCustomSettings() { return &m_ecdoCustomSettings; }
    // Returns which logs and images are written to diagnose faults.
    DbDebugSettings* GetDebugSettings() { return &m_debugSettings; }
    // Returns the options of the simulator that users have selected.
    DbSimulatorOptions* GetSimulatorOptions() { return &m_simulatorOptions; }
    // Returns the options of the simulator from which users can select. The device library has
    // reported them.
    DbSimulatorOptions* GetSupportedSimulatorOptions() { return &m_supportedSimulatorOptions; }

    // ---- Defined in db_cdatabasefind.cpp

    // Returns true if the model supports the setting a_id.
    bool IsIdSupported(int a_id);
    // Like IsIdSupported, but ignores cameras for which the access is DB_ACCESS_DISABLED or
    // DB_ACCESS_HIDDEN.
    bool IsIdSupportedAndNotHidden(int a_id);
    // Like IsIdSupported, but only checks the cameras for color images.
    bool IsIdColor(int a_id);
    // Like IsIdSupported, but only checks the cameras for bitonal images.
    bool IsIdBitonal(int a_id);
    // Finds a setting by its name, such as XRESOLUTION, or by its name in tasks for the device
    // library, such as imageresolutionx.
    DbSetting FindFromName(int a_bin, const char* a_name);
    // Returns the current window, to which commands apply if they name no window.
    EDBID_WINDOW GetWindow();
    // Returns the number that stands for the current camera and its window (see DbGetWindowBin).
    // Commands apply to this camera if they name no camera.
    EDBID_WINDOWBIN GetWindowBin();
    int GetWindowMax() const; // number of windows that the model has
    // Returns the keyword for a_access in replies.
    static const char* GetAccessTag(EDBACCESS a_access);
    // Returns the record of the setting with the number a_id, or null if there is none.
    DbLookup2* LookupEdbid(int a_id);
    // Returns the record of a setting, or null if there is none. a_keyword is the name of the
    // setting in tasks for the device library, such as "ecdo".
    DbLookup2* LookupLexicon(const char* a_keyword);
    // Returns the record of a setting, or null if there is none. a_keyword is the name of the
    // setting in profiles and in commands of front ends, such as "ecdoenum".
    DbLookup2* LookupDriverLexicon(const char* a_keyword);
    // Returns the object that contains the records of all settings.
    CDbLookup* GetSettingLookup() { return m_lookup.get(); }
    void LookupDump(const char* a_fileName); // see CDbLookup::Dump
    // Registers a callback that exchanges the value of a setting with the device (see
    // CDbDatum::RegisterCallback). Does nothing if the model doesn't support the setting.
    void RegisterCallback(EDBCALLBACK a_occasion, int a_id, int a_bin,
                          DbDeviceCallback* a_callback);

    // ---- Defined in db_cdatabaselabel.cpp

    // Loads the labels of all settings and values in the current language.
    void UpdateLabels();
    // Returns the text named a_name in the user's language, or a_fallback if there is no such text.
    //
    // If a_index is 0 or higher, a_name is ignored. The result then consists of the name of the
    // text with this index, a null character and the text itself.
    std::string LabelGet(const char* a_name, const char* a_fallback, int a_index = -1);

    // ---- Defined in load/db_cdatabasepass.cpp

    // Determines for all settings whether they can be changed now.
    void FixAccessAll();
    // Adapts all settings to the connected model, and applies the current profile. Call this when
    // the model is known.
    void FixDefaultAll();
    // Undoes FixDefaultAll, so that another front end can use the database. The settings have their
    // built-in lists, limits and values again.
    void ResetForNewSession();
    // Remembers all settings, so that RestoreAll can restore them, for example if the user cancels
    // the settings window.
    void RememberAll(DbSnapshotKind a_purpose);
    // Restores the settings that RememberAll has remembered for the same purpose.
    void RestoreAll(DbSnapshotKind a_purpose);

    // ---- Defined in db_cdatabasenotify.cpp

    // Returns the first setting for which CDbNotify has recorded the change a_change, such as
    // DB_NOTIFY_VALUE for a new value. The result is empty if there is none.
    DbSetting NotifyGetFirst(EDBNOTIFY a_change);
    // Searches the settings after a_setting, and returns the first one for which the change
    // a_change is recorded. The result is empty if there is none.
    DbSetting NotifyGetNext(EDBNOTIFY a_change, const DbSetting& a_setting);
    // Records that a_setting has changed. a_changes says what has changed, as bits of EDBNOTIFY.
    void NotifySet(unsigned a_changes, CDbDatum* a_setting);
    // Makes CDbNotify forget which values, access, lists and limits have changed.
    void NotifyResetAll();
    // Makes CDbNotify forget which settings differ from the current profile.
    void NotifyResetProfiles();

    // ---- Defined in db_cdatabasedump.cpp

    // Writes all settings of the base window to a file in the log folder. a_fileName is the name of
    // the file, or null for TavDbFixed.txt. The time is added to the name.
    void Dump(const char* a_fileName);

    // ---- Defined in db_cdatabasedefault.cpp

    // Makes a_enum offer all supported values, except "none" if a_isNoneSkipped is true. If
    // a_prefix is "mirel", these are the values that the imaging component supports. If a_prefix is
    // null, these are the values that the scanner supports.
    //
    // Sets the access of a_enum to DB_ACCESS_READWRITE, or to DB_ACCESS_UNDEFINED if a_enum then
    // offers no value.
    void BuildDefaultEnumFromDbConfig(CDbEnum& a_enum, const char* a_prefix, bool a_isNoneSkipped);
    // Removes unsupported values from a_enum. If a_prefix is "mirel", these are the values that the
    // imaging component doesn't support. If a_prefix is null, these are the values that the scanner
    // doesn't support.
    void FixDefaultEnumFromDbConfig(CDbEnum& a_enum, EDBCONFIGTARGET a_device,
                                    const char* a_prefix = nullptr);
    // Makes a_enum offer the values from a_first to a_last that the model supports. Config() lists
    // the supported values under the name a_listName.
    void BuildOrderedListFromDbConfig(CDbEnum& a_enum, int a_first, int a_last,
                                      const char* a_listName, EDBCONFIGTARGET a_device);
    // Returns the values of a_enum that the model lists under a_listName, in the alphabetical order
    // of their keywords.
    std::vector<int> GetModelValues(const CDbEnum& a_enum, const char* a_listName,
                                    EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Loads the dropout colors from the device again, and updates the settings that offer them.
    void ReloadEcdo();
    // Returns true if a_value, a value of the setting ECDO, drops several colors.
    bool IsEcdoMultipleColor(int a_value);

    // ---- Defined in db_cdatabasedevice.cpp

    // Returns the name of the model of the feeder or the flatbed.
    std::string GetModelName(EDBID_FIRMWARE a_device) const;
    // Stores the name of the model of the feeder or the flatbed. Only the first 31 bytes are
    // stored.
    void SetModelName(EDBID_FIRMWARE a_device, const char* a_name);
    // Returns the connection of the feeder or the flatbed, such as "usb".
    std::string GetWire(EDBID_FIRMWARE a_device) const;
    // Stores the connection of the feeder or the flatbed. Only the first 31 bytes are stored.
    void SetWire(EDBID_FIRMWARE a_device, const char* a_wire);
    // Returns the device that DbDeviceScope has selected for the scan setup, or 0 if the paper
    // source selects the device.
    EDBID_FIRMWARE GetEdbidFirmwareForceDownload() const;
    // Selects the device for the scan setup. Use DbDeviceScope instead of calling this function.
    void SetEdbidFirmwareForceDownload(EDBID_FIRMWARE a_device);
    // Returns the device that is selected in the setting FIRMWARE. Commands for maintenance, such
    // as diagnostic tests, apply to this device.
    EDBID_FIRMWARE GetFirmware();
    // Returns the type of the device that is selected in the setting FIRMWARE, such as "adf".
    std::string GetCurrentDeviceType();
    // Returns the keyword of the user's language, or that of English if the device library doesn't
    // support this language. If a_isForDeviceLibrary is false, checks the imaging component
    // instead.
    const char* UseLanguage(bool a_isForDeviceLibrary, EDBID_FIRMWARE a_device);
    // Returns true if the scan uses the flatbed. If a_isAnyFlatbed is false, only a flatbed
    // with its own device library counts.
    bool NeedScanFromFlatbed(bool a_isAnyFlatbed);
    // Returns true if the flatbed can be used instead of the feeder, or after it. It has only front
    // cameras, so it isn't used if only rear sides are selected.
    static bool CanScanFromFlatbed();
    // Returns true if the paper source doesn't include the flatbed.
    bool IsPapersourceADFSpecific();
    // Returns the front end's settings for encrypted images. These settings can contain passwords,
    // so don't log them.
    std::string GetEncryptionProfile() const;
    void SetEncryptionProfile(const char* a_text);
    // Returns the color tables that the scanner offers.
    std::vector<DbColorTable>& DeviceGetColorTableHeader() { return m_colorTables; }
    // Returns the dropout colors that the scanner offers, except custom colors.
    std::vector<DbEcdo>& DeviceGetEcdoHeader() { return m_ecdo; }
    // Returns the custom dropout colors, which the scanner has learned.
    std::vector<DbEcdo>& DeviceGetEcdoCustomHeader() { return m_ecdoCustom; }
    // Sets the access of a_setting to DB_ACCESS_READWRITE if the selected device (GetFirmware) has
    // the meter or calibration a_keyword, otherwise to DB_ACCESS_HIDDEN.
    //
    // The list a_listName in Config() contains the meters or calibrations of the device. This list
    // is only used if Config() contains the key a_key. Otherwise, the device is assumed to have
    // a_keyword, unless it is a flatbed and a_isFeederOnly is true.
    void SetAccessMetersAndCals(CDbDatum& a_setting, const char* a_keyword, bool a_isFeederOnly,
                                const char* a_key, const char* a_listName);
    // Sets the access of a_setting to DB_ACCESS_READWRITE if the selected device has the meter
    // a_keyword, otherwise to DB_ACCESS_HIDDEN.
    //
    // A device that doesn't report its meters is assumed to have the meter, unless the device is a
    // flatbed and a_isFeederOnly is true.
    void SetAccessMeters(CDbDatum& a_setting, const char* a_keyword, bool a_isFeederOnly);
    // Sets the access of a_setting to DB_ACCESS_READWRITE if the selected device (GetFirmware)
    // supports the diagnostic test a_keyword, otherwise to DB_ACCESS_HIDDEN.
    void SetAccessDiag(CDbDatum& a_setting, const char* a_keyword);

    // ---- Defined in setup/db_cdatabasexml.cpp

    // A function that sends a task to the device library or to the imaging component.
    // GetDbMakeXml() contains the task. The function is called without the database lock. With an
    // empty TaskSender, nothing is sent.
    using TaskSender = std::function<EOSSTS()>;
    // Writes the tasks of the scan setup. Calls a_sendToDevice for each task, and then
    // a_sendToImaging if the imaging component needs the task, too.
    //
    // a_lastWindows receives the IDs of the windows whose images can be the last ones of a sheet.
    EOSSTS MakeXmlAll(const TaskSender& a_sendToImaging, const TaskSender& a_sendToDevice,
                      std::vector<std::string>* a_lastWindows = nullptr);

    // ---- Defined in setup/db_cdatabasexmlparts.cpp

    // Adds an element with the value of a setting to a_task. a_elementName is the name of the
    // element, by default the keyword of the setting. Fails if the value is a string. Does nothing
    // if the model doesn't support the setting.
    EDBSTS MakeXmlAddArgument(COsXmlTask* a_task, int a_id, int a_bin, const char* a_elementName);
    // Adds the element <barcode> to a_task, with the settings for the search for barcodes on one
    // side. a_sideKeyword is "front", "rear" or "flatbed".
    EDBSTS MakeXmlBarCodeSubCommand(COsXmlTask* a_task, const char* a_sideKeyword);
    // Adds the element <imagerotateorthogonalcharsetlist> to a_task, with the characters by which
    // the scanner finds out how the text on one side is oriented.
    EDBSTS MakeXmlImageRotateOrthogonalCharSetSubCommand(COsXmlTask* a_task,
                                                         const char* a_sideKeyword);
    // Returns true if a scan can deliver images of this camera in this window. A camera that is off
    // also counts if the scanner can switch to it during the scan. If the result is true,
    // a_pixelType receives the image format, such as "rgb_24".
    bool GetNeedSendWindowAdd(EDBBIN a_bin, EDBID_WINDOW a_window, const char** a_pixelType);
    // Returns the value of the element <patchtogglestate> for a camera: "off", "on" or "alwayson".
    const char* GetPatchToggleState(EDBBIN a_bin);

    // ---- Defined in print/db_cdatabaseprint.cpp

    // Returns the parts of the text that the imprinter prints, such as the time or a counter. The
    // strings in the result are valid until the caller releases the database lock.
    DbPrintedText GetImprinterText();
    // Like GetImprinterText, but for the text that is stamped into images.
    DbPrintedText GetImageStampText();
    // Creates the lines that the imprinter prints. a_printedText contains the parts of the text,
    // such as the time or a counter. Returns DB_STS_BADVALUE if a part is invalid, or if a line is
    // too long.
    //
    // The lines contain formats such as "YYYY-MM-DD" instead of the date and the time.
    EDBSTS ConstructPrinterStrings(std::array<std::string, 4>* a_lines,
                                   const DbPrintedText& a_printedText);
    // Each part of the printed text has a code, such as S for the counter. Returns in a_text what
    // the imprinter prints for the code a_code.
    EDBSTS ConvertPrinterSequenceToSimulation(char a_code, std::string* a_text);
    // Like ConstructPrinterStrings, but for the lines that are stamped into images. Their length
    // isn't checked.
    EDBSTS ConstructStampTextStrings(std::array<std::string, 3>* a_lines,
                                     const DbPrintedText& a_printedText);
    // Returns DB_STS_BADVALUE if the lines that ConstructStampTextStrings creates from
    // a_printedText are invalid or too long. Checks nothing while a profile is being loaded.
    EDBSTS ValidateStampTextStrings(const DbPrintedText& a_printedText);
    // Stores why a value for the imprinter or for stamps was refused. a_label is the name of a
    // message for users, such as "E_EXCEEDSMAXIMUM". Null or "" deletes the message.
    void SetLastPrinterError(const char* a_label);
    // Returns the message that SetLastPrinterError has stored, in the user's language.
    std::string GetLastPrinterError() const;
    // Stores why a value for the image address was refused. a_label is the name of a message for
    // users, as in SetLastPrinterError.
    void SetLastImageAddressError(const char* a_label);
    // Returns the message that SetLastImageAddressError has stored, in the user's language.
    std::string GetLastImageAddressError() const;

    // ---- Defined in print/db_cdatabaseprinter.cpp

    // Adapts the imprinter's text to a_indexingFormat, the new value of the setting INDEXINGFORMAT.
    // Adds the numbers of the document and the sheet if the new format prints them, and removes
    // them otherwise.
    void UpdatePrintString(int a_indexingFormat);
    // Turns printing on or off after a change of the indexing format. Printing is only turned on if
    // the new format requires that the numbers of documents are printed. Printing is only turned
    // off if the new format has no such numbers and nothing else is printed.
    //
    // a_setting is the setting to change: PRINTERENABLED, PRINTONIMAGEFRONT or PRINTONIMAGEREAR.
    void TurnPrintingOnOff(CDbDatum* a_setting, int a_indexingFormat);
    // Returns true if the imprinter prints its text on the sheets.
    bool IsPhysicalPrintingEnabled();
    // Returns true if the imprinter's text is printed into the images.
    bool IsDigitalPrintingEnabled();
    // Returns true if a text or a graphic is stamped into the images.
    bool IsDigitalStampingEnabled();
    // Returns the current value of the counter that is stamped into images.
    int GetStampCounter();
    // Returns true if a text or a graphic is stamped into the images of the rear, so that a preview
    // has to show the rear.
    bool KeepStampingPreviewImageRear();

    // ---- Defined in cameras/db_cdatabasewindow.cpp

    // Selects the current window, to which commands apply if they name no window.
    EDBSTS SetWindow(int a_window);
    // Selects the current camera from those that are on. Commands apply to the current camera if
    // they name no camera. Call this function after cameras have been turned on or off.
    EDBSTS SetCurrentWindowBin();
    // Turns on the cameras in a_windowBins, and turns off all others. The numbers are those that
    // DbGetWindowBin returns.
    EDBSTS SetEnabledCameras(const std::set<int>& a_windowBins);
    // Returns true if the camera a_bin is on in the current window.
    bool GetCameraEnable(int a_bin);
    // Deletes the window that a_windowBin stands for (see DbGetWindowBin), for all cameras. The
    // numbers of the following windows decrease by one. Returns DB_STS_NOTMODIFIABLE if the window
    // can't be deleted, for example because no other window delivers images.
    EDBSTS DeleteCurrentWindow(int a_windowBin);
    // Sets the area of the sheet that the camera a_bin scans for the window a_window. Lengths are
    // in 1/1200 inch, and the angle is in 1/10000 degree.
    void SetFrameAngle(int a_window, int a_bin, int a_x, int a_y, int a_width, int a_height,
                       int a_angle);
    // Sets the region of the sheet in which a camera searches for barcodes, in 1/1200 inch. The
    // region applies to all windows, so a_window is ignored.
    void SetBarcodeSearchRegion(int a_window, int a_bin, int a_x, int a_y, int a_width,
                                int a_height);

    // ---- Defined in cameras/db_cdatabaseside.cpp

    // Returns the setting for the camera on the other side that must have the same value as
    // a_setting. The result is empty if there is no such setting.
    DbSetting GetLinkedSide(const DbSetting& a_setting);
    // Returns the setting for the other image type that must have the same value as a_setting. The
    // result is empty if there is no such setting.
    DbSetting GetLinkedImage(const DbSetting& a_setting);
    // Sets IMAGESDIFFERENT to true if a scan with the current settings can deliver both bitonal and
    // color images of the same side. Otherwise, sets IMAGESDIFFERENT to false.
    //
    // If IMAGESDIFFERENT changes to false, the next CopyImagesDifferent(false) copies the settings
    // of one image type to the other. Pass true as a_isCopySkipped to prevent this, for example
    // after a profile was applied.
    void FixImagesDifferent(bool a_isCopySkipped);
    // If the model can't fill edges, sets the access of a_setting, which is a setting for filled
    // edges, to DB_ACCESS_UNDEFINED. Returns the access of a_setting.
    EDBACCESS FixAccessEdgeFill(CDbDatum* a_setting);
    // Returns how many images a scan of a_sheetCount sheets delivers, or 0 if this is unknown.
    int GetOutputImageCountGivenPageCount(int a_sheetCount);

    // ---- Defined in cameras/db_cdatabasecopy.cpp

    // Copies the value of a_source to a_target, and usually also the list of values or the limits.
    // a_source and a_target are the same setting for the same image type, but on different sides.
    EDBSTS CopySideToSide(const DbSetting& a_target, const DbSetting& a_source);
    // Copies a setting from one image type to the other. a_source and a_target are the same setting
    // on the same side.
    EDBSTS CopyImageToImage(const DbSetting& a_target, const DbSetting& a_source);
    // Copies the settings of the camera a_source to the camera a_target, as far as a_target
    // supports the values.
    void CopyFromSrcBinToDstBin(EDBBIN a_source, EDBBIN a_target);
    // If the setting SIDESDIFFERENT is false, copies the settings of the front to the rear. If only
    // the rear is scanned, copies them from the rear to the front instead. If a_keepsCameras is
    // true, doesn't turn cameras on or off.
    void CopySidesDifferent(bool a_keepsCameras = false);
    // If only one image type is scanned, copies its settings to the other type. If a_isForced is
    // false, only does this after FixImagesDifferent has changed IMAGESDIFFERENT to false.
    void CopyImagesDifferent(bool a_isForced);

    // ---- Defined in paper/db_cdatabaseframe.cpp (lengths in 1/1200 inch)

    // Does the same as CDbFrame::IsValidFrame.
    bool IsValidFrame(int a_x, int a_y, int a_width, int a_height, int a_angle, int a_minWidth,
                      int a_minHeight, int a_maxWidth, int a_maxHeight);
    // Returns the paper size of a frame, such as A4, or "none" if the frame matches no paper size.
    int ConvertWindowSizeFromFrame(int a_x, int a_y, int a_width, int a_height);
    // Does the same as CDbFrame::Cvt1200FromSupportedSizes.
    int Convert1200FromSupportedSizes(int a_paperSize, bool a_isCentered, int a_width, int a_height,
                                      int a_id);
    // Returns the usual paper size in the user's country.
    int GetDefaultSupportedSizes();
    // Removes paper sizes that are too large for the scanner from the supported values of a_sizes.
    void EnumSizeConstrainDefaultList(CDbDatum* a_sizes);
    // Returns the paper size of the areas that the cameras scan. Returns "none" if the areas differ
    // or match no paper size.
    int ConvertSupportedSizesFromCurrentFrame();
    // Limits a_range, which is a length on the sheet, to the length of the longest sheet (the
    // setting PHYSICALHEIGHTADJUST). If a_canOnlyShrink is true, the limit can only become
    // smaller.
    void FixRangeFromPhysicalHeightAdjust(CDbDatum* a_range, bool a_canOnlyShrink);
    // Makes a_sizes offer the paper sizes that the model supports, except those that are longer
    // than the setting PHYSICALHEIGHTADJUST.
    void FixImagePresetFromPhysicalHeightAdjust(CDbDatum* a_sizes);
    // Returns the value that is sent to the device for a_frame, a setting for the scanned area such
    // as FRAMEWIDTH. If the area extends beyond the largest sheet, the area is reduced.
    int GetAdjustedFrame(CDbDatum* a_frame);
    // If a_setting is PAGESIZELIMIT, returns the distance from the top of the sheet to the lowest
    // edge of the areas that the cameras scan. If a_setting is SUPPORTEDSIZES or WINDOWSIZE,
    // returns the height of the selected paper size.
    int GetHeightMax(CDbDatum* a_setting);
    // Returns true if the cropping mode a_croppingMode uses the settings for the scanned area, such
    // as FRAMEWIDTH.
    static bool IsCroppingBoxAllow(int a_croppingMode);
    // Returns true if the cropping mode a_croppingMode centers the scanned area horizontally on the
    // sheet when the user selects a paper size, such as A4. The result also depends on the current
    // paper source.
    static bool IsCroppingBoxAlignmentCenter(int a_croppingMode);
    // Returns the cropping mode that a preview uses instead of a_croppingMode. Only call this
    // during a preview.
    int GetCroppingForPreview(int a_croppingMode);
    // Returns true if the camera uses the settings for the scanned area, such as FRAMEWIDTH, in the
    // current window.
    bool IsDefinedCropbox(int a_bin);
    // If SLEEVEDOCUMENT is "folded", but another setting doesn't allow this value, changes
    // SLEEVEDOCUMENT to "none", or to its default if the model doesn't offer "none".
    void ValidateSleeveDocument();

private:
    struct CreatePartsTag {};
    explicit CDatabase(CreatePartsTag);

    struct DeviceNames {
        std::string model;
        std::string wire;
    };

    void BuildReactionTable();
    void DetermineAvailableCameras();
    void SetSheetLengthLimits();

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
    // Whether the settings are adapted to a model.
    bool m_isAdaptedToModel OS_GUARDED_BY(g_dbLock) = false;
    std::vector<OsPtr<CDbDatum>> m_settings; // in the order in which they are created and deleted
    DbReactionTable m_reactionTable;         // see DbReactionTable

    int m_taskId OS_GUARDED_BY(g_dbLock) = 0;
    int64_t m_replyId OS_GUARDED_BY(g_dbLock) = 0;
    std::array<std::string, 2> m_messages OS_GUARDED_BY(g_dbLock);
    EDBSCANSOURCE m_scanSource OS_GUARDED_BY(g_dbLock) = DB_SCANSOURCE_NONE;
    bool m_mustCopyImageSettings OS_GUARDED_BY(g_dbLock) = false; // see CopyImagesDifferent
    std::string m_imageAddressError OS_GUARDED_BY(g_dbLock);
    std::string m_printerError OS_GUARDED_BY(g_dbLock);
    std::array<DeviceNames, 3> m_deviceNames OS_GUARDED_BY(g_dbLock); // indexed by EDBID_FIRMWARE
    EDBID_FIRMWARE m_setupDevice OS_GUARDED_BY(g_dbLock) = {};
    std::string m_encryptionProfile OS_GUARDED_BY(g_dbLock);

    // These members are protected by the task lock, not by the database lock.
    std::vector<DbColorTable> m_colorTables;
    std::vector<DbEcdo> m_ecdo;
    std::vector<DbEcdo> m_ecdoCustom;
    DbOverride m_override;
    DbEcdoCustomSettings m_ecdoCustomSettings;
    DbDebugSettings m_debugSettings;
    DbSimulatorOptions m_simulatorOptions;
    DbSimulatorOptions m_supportedSimulatorOptions;
};

// Selects the feeder or the flatbed for the scan setup while this object exists. The scan setup
// then contains the settings' values for the selected device.
class DbDeviceScope {
public:
    DbDeviceScope(CDatabase& a_database, EDBID_FIRMWARE a_device)
        : m_database(a_database), m_before(a_database.GetEdbidFirmwareForceDownload())
    {
        m_database.SetEdbidFirmwareForceDownload(a_device);
    }
    ~DbDeviceScope() { m_database.SetEdbidFirmwareForceDownload(m_before); }
    DbDeviceScope(const DbDeviceScope&) = delete;
    DbDeviceScope& operator=(const DbDeviceScope&) = delete;

private:
    CDatabase& m_database;
    const EDBID_FIRMWARE m_before;
};
