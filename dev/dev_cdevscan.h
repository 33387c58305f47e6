// CDevScan: the scans of a session.

#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dev/dev_cdev.h"
#include "dev/dev_cimgqueue.h"
#include "dev/dev_parts.h"
#include "os/base/os_costime.h"
#include "os/base/os_mutex.h"
#include "os/process/os_costhread.h"

class COsImage;

// The numbers that the next image gets. `image` and `page` continue from one scan to the next, but
// previews and scans for learning colors reset them to 1.
struct DevImageNumbers {
    int image = 1;
    int page = 1;         // number of the sheet
    int imageOnSheet = 1; // number of the image on its sheet
    int sheetInScan = 0;  // number of the sheet in this scan
};

// The progress of a scan, to show to the user.
struct DevScanStatistics {
    int images = 0;    // number of images that GetOutput has returned in this scan
    std::string page;  // label of the last image, such as "Page 7"
    std::string sheet; // sheet and side of the last image, such as "Sheet 4 : Rear"
};

// Runs the scans of a session, one at a time. The scan thread fetches the images from the scanner
// and puts them into a queue, from which GetOutput returns them. The image data stays in files.
//
// Only one thread at a time may call these functions, except for WakeThread, RequestStop,
// GetStatistics, QueueOutput, ReleaseDiscardedImage and SendUserAnswerToScanner. End may be called
// with the driver's task lock held, because the scan thread never acquires this lock.
class CDevScan {
public:
    explicit CDevScan(const DevSessionParts& a_parts);
    ~CDevScan();

    // ---- Defined in dev_cdevscanbegin.cpp

    // Starts a scan with the settings that were sent to the scanner. Returns immediately.
    EDEVSTS Begin();
    // Returns the maximum number of images in a scan with the current settings. Front ends can
    // query this number as `outputimagecount`. A result below 1 means that the number is unknown.
    int GetOutputImageCount();
    // Returns how many images GetOutput is expected to return in this scan. A result below 1 means
    // that the number is unknown.
    int GetExpectedScanImageCount();
    // Sets the IDs of the windows whose image can be the last one of a sheet. There can be two such
    // windows if the scanner selects the image type of each sheet. Call this before Begin.
    void SetLastWindowsOfSheet(std::vector<std::string> a_windowIds)
    {
        m_lastWindows = std::move(a_windowIds);
    }

    // ---- Defined in dev_cdevscanoutput.cpp

    // Gets the next image, or the user's answer to a question of the scanner. Waits 20 milliseconds
    // at most, and returns DEV_STS_NOIMAGEAVAILABLE if there is no output yet. Other statuses
    // report the end of a sheet or of the scan.
    EDEVSTS GetOutput(DevScanOutput* a_output);
    // Releases the oldest image that isn't released yet. a_image is the name of its file, or a text
    // with an <imagefilename> element. If a_image names another image, logs an error, but still
    // releases the oldest one.
    void ImageEnd(std::string_view a_image);
    // Adds a record with a_status and a_text to the queue from which GetOutput reads.
    EDEVSTS QueueOutput(EDEVSTS a_status, const char* a_text);
    // Releases an image that was discarded before GetOutput could return it. a_fileName is the name
    // of the image's file. Always pass DEV_STS_SUCCESS as a_status.
    EDEVSTS ReleaseDiscardedImage(EDEVSTS a_status, const char* a_fileName);
    // Sends the user's answer to the scanner. Call this function when GetOutput has returned
    // DEV_STS_USERINPUT, and pass DevScanOutput::text, which contains the answer.
    EDEVSTS SendUserAnswerToScanner(const char* a_taskContent);
    // Ends the scan and releases all its images. Waits up to 30 seconds for the scan thread.
    void End();
    DevScanStatistics GetStatistics()
    {
        const OsGuard guard(m_statisticsLock);
        return m_statistics;
    }
    void ResetStatistics()
    {
        const OsGuard guard(m_statisticsLock);
        m_statistics = {};
    }

    // Requests the end of the scan. Returns immediately.
    EDEVSTS RequestStop(EDEVSTOPACTION a_action);
    // Wakes the scan thread if it is waiting, for example for the next image.
    void WakeThread() { m_thread.SetEvent(1); }
    bool IsScanning() const { return m_isScanning; }
    // Returns true if there are images that the caller hasn't released.
    bool HasUnreleasedImages() { return m_unreleasedImages.Count() != 0; }
    // Returns true if the scan has discarded an image because it was blank.
    bool HasDiscardedBlankImage() const { return m_hasDiscardedBlank; }
    // Returns how many more images GetOutput is expected to return. Returns -1 or 0 if the number
    // is unknown. 0 can also mean that there are no more images.
    int GetUndeliveredImageCount() const { return std::max(m_remainingImages.load(), -1); }
    // Sets the callback that notifies the front end of new output. In spite of this function's
    // name, the callback isn't only called for the first image.
    void RegisterFirstImageCallback(std::function<void()> a_callback)
    {
        m_notifyOutput = std::move(a_callback);
    }

    // Returns whether the next scan can use the feeder, as a value of DB_ID_FEEDERLOADED.
    // a_isPreview is true if the next scan is a preview.
    //
    // When a scan has found the feeder empty and continues on the flatbed, the next call returns
    // DB_ID_FEEDERLOADED_ENUM_FALSE (CDevEvents::ExchangeIsContinuingOnFlatbed).
    int IsFeederLoaded(bool a_isPreview);
    // Returns whether there is paper in the feeder, as a value of DB_ID_FEEDERLOADED. If this is
    // unknown, the feeder is reported as loaded. For the result during a scan, see
    // CDevDevice::IsFeederLoaded.
    int QueryFeederLoaded();

private:
    // Defines which images count as blank.
    struct BlankRule {
        int mode = 0;    // a value of DB_ID_BLANKPAGEMODE, which selects `size`, `content` or none
        int size = 0;    // maximum size of the image in bytes
        int content = 0; // maximum value of <blankimagecontent> in the image's report, in percent
    };
    // The settings of the scan. Begin sets them before the scan thread starts. They don't change
    // while it runs.
    struct ScanOptions {
        EDBID_FIRMWARE part = DB_ID_FIRMWARE_ENUM_ADF;
        bool isFromFlatbed = false;
        bool isFromFeeder = true; // only from the feeder, even if the device has a flatbed built in
        bool isPreview = false;
        bool isPreviewOfLastSheet = false; // shows the last scanned sheet, without a new scan
        bool isToggling = false;           // patch sheets switch between color and bitonal images
        bool isOnDemand = false;           // a sheet is only fed when GetOutput is called
        bool usesMirel = false;            // the imaging component processes the images
        bool returnsEndOfSheet = true;     // GetOutput returns DEV_STS_ENDOFSHEET after each sheet
        bool isSheetEndMarked = false;     // the last image of a sheet is marked in its report
        bool isFlatbedSheetEndMarked = false; // like isSheetEndMarked, for images from the flatbed
        std::vector<std::string> lastWindows; // see SetLastWindowsOfSheet
        int cache = 1;                        // maximum number of unreleased images in the scanner
        std::array<BlankRule, 6> blankRules = {}; // indexed by EDBBIN
    };
    // What the scan thread has found out about the current sheet.
    struct SheetState {
        bool hasImage = false;           // an image of the sheet was delivered
        bool hasBackgroundImage = false; // there was an image of the scanner's background
        bool hasQuestion = false;        // the scanner has asked the user a question
        bool hasMultifeed = false; // already counted: both sides of the sheet report a multifeed
        bool isParked = false;     // the sheet waits in the scanner until its output tray is chosen
    };
    // The images that the imaging component has created from one of the scanner's images.
    struct MirelOutputs {
        std::string last; // file name of the latest image
        // True if the imaging component hasn't created a new file, but has returned the file of the
        // device library. This file must then exist until the front end releases the image.
        bool hasDeviceLibraryFile = false;
    };
    // What the scan thread has found out about the current scan.
    struct Progress {
        SheetState sheet;
        unsigned multifeeds = 0;
        int images = 0; // images from the scanner; the imaging component may deliver more or fewer
        bool isStopSent = false; // the request to stop was sent to the scanner
    };

    // ---- Defined in dev_cdevscanbegin.cpp

    void ReadOptionsFromSettings();
    int GetMaxUnreleasedImages() const;
    int GetConfiguredMaxUnreleasedImages(int a_default, bool a_isTwoSided) const;
    void PrepareImageSaving();

    // ---- Defined in dev_cdevscanthread.cpp

    void Run();
    bool WaitForPaper(EDEVSTS* a_endStatus);
    bool BeginScanInDevice(EDEVSTS* a_status);
    EDEVSTS WaitForLampsAndBegin();
    EDEVSTS FetchImages(Progress* a_progress);
    bool SendQueuedTasksToScanner();
    void NotifyFrontEndOfScanEnd(EDEVSTS a_status);
    void FinishScan(EDEVSTS a_status, const Progress& a_progress,
                    const DevImageNumbers& a_firstNumbers, const OsTimeRecord& a_startTime);
    void NotifyOtherDeviceOfScan(bool a_isScanBeginning);
    bool IsEndRequested() const;
    void Push(EDEVSTS a_status);
    void Push(const DevScanRecord& a_record);
    void NotifyFrontEndOfOutput() const;
    void StoreNextPrintedNumber();

    // ---- Defined in dev_cdevscanimage.cpp

    // Processes the device's reply to <getoutput>. Returns false if the scan is over.
    // m_lastPushedStatus is then the status with which the scan has ended.
    bool ProcessOutput(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                       Progress* a_progress);
    // Processes an image from the scanner. For the result, see ProcessOutput.
    bool ProcessImage(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                      Progress* a_progress);
    void QueueImage(EDEVSTS a_deviceStatus, const std::string& a_deliveredImageReport,
                    const std::string& a_scannerImageReport, Progress* a_progress);
    // Processes the end of a sheet. For the result, see ProcessOutput.
    bool ProcessSheetEnd(Progress* a_progress);
    void EndScanOrContinueOnFlatbed();
    void UpdateCounts(const std::string& a_imageReport, Progress* a_progress);
    bool IsImageBlank(const std::string& a_imageReport) const;
    EDEVSTS EjectParkedSheet();

    // ---- Defined in dev_cdevscanmirel.cpp: scans with an imaging component

    // Does the work of ProcessImage for scans with an imaging component.
    bool ProcessImageWithMirel(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                               Progress* a_progress);
    EDEVSTS QueueNextMirelImage(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                                Progress* a_progress, MirelOutputs* a_outputs);
    bool IsOutputQueueFull();

    // ---- Defined in dev_cdevscanoutput.cpp

    DevSheetEnd CheckIfNextImageEndsSheet();
    DevSheetEnd CheckIfQueuedImageEndsSheet()
    {
        return m_output.CheckIfNextImageEndsSheet(m_options.isSheetEndMarked,
                                                  m_options.isFlatbedSheetEndMarked);
    }
    EDEVSTS ReturnNextImage(DevScanOutput* a_output);
    EDEVSTS GetStatusForEmptyQueue();
    void SaveImage(const std::string& a_imageReport);

    const DevSessionParts m_parts;
    ScanOptions m_options;
    std::vector<std::string> m_lastWindows; // for the next scan
    DevImageNumbers m_imageNumbers;
    OsMutex m_statisticsLock;
    DevScanStatistics m_statistics OS_GUARDED_BY(m_statisticsLock);
    std::function<void()> m_notifyOutput;
    OsPtr<COsImage> m_savedImage; // only if delivered images are saved for debugging
    std::string m_savedImagePath;

    CImgQueue m_output{96};                  // records for GetOutput
    CImgQueue m_unreleasedImages{96, false}; // images for GetOutput that ImageEnd hasn't released
    CImgQueue m_releasedImages{96, false};   // released images; the scanner must still be notified
    CImgQueue m_scannerMessages{8};          // other messages for the scanner
    // The driver waits until it knows whether the next image is the last of its sheet. This is the
    // start of this wait, or 0 if the driver isn't waiting.
    std::chrono::steady_clock::time_point m_undecidedSince;
    bool m_hasReducedStorage = false; // the scanner stores fewer images than requested
    // The image that GetOutput returns next. It stays here until GetOutput has succeeded.
    std::optional<std::pair<DevScanRecord, DevSheetEnd>> m_nextImage;

    std::atomic<bool> m_isScanning = false; // from Begin to End
    std::atomic<bool> m_isStopRequested = false;
    std::atomic<bool> m_isWaitingForCaller = false; // the scan thread waits for a call of GetOutput
    std::atomic<bool> m_isWaitingForScanner = false; // the scan thread waits for the next image
    std::atomic<bool> m_hasDeliveredImage = false;
    std::atomic<bool> m_hasDiscardedBlank = false;
    std::atomic<EDEVSTS> m_stopReason = DEV_STS_CANCEL; // what GetOutput returns after a halt
    std::atomic<EDEVSTS> m_lastPushedStatus = DEV_STS_SUCCESS;
    std::atomic<int> m_feederLoaded; // a value of DB_ID_FEEDERLOADED
    std::atomic<int> m_remainingImages = 0;
    int m_printerIndex = 0;
    COsThread m_thread; // declared last, so that it ends before the other members are destroyed
};
