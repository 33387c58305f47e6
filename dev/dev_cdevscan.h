// CDevScan: one scan after the other. A thread fetches the images from the scanner, and the caller
// takes them out of a queue; the bytes stay in the files that the device library has written.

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

// Where the next image stands in the scan. Numbers run on through a session.
struct DevCounts {
    int image = 1;
    int page = 1;
    int pageImage = 1; // in its sheet
    int pageSide = 0;
};

// What was delivered, for people who watch.
struct DevStatistics {
    int images = 0;
    std::string page;  // "Page 7"
    std::string sheet; // "Sheet 4 : Rear"
};

// The caller's operations come from one thread at a time. The scan thread takes no lock of theirs,
// so they may wait for its end. Wake and Stop may come from anywhere.
class CDevScan {
public:
    explicit CDevScan(const DevParts& a_parts);
    ~CDevScan();

    // dev_cdevscanbegin.cpp
    EDEVSTS Begin();
    int GetOutputImageCount(); // that the settings ask for
    int CountImages();         // the same; -1 where there is no limit
    void SetLastWindows(std::vector<std::string> a_ids) { m_lastWindows = std::move(a_ids); }

    // dev_cdevscanoutput.cpp
    EDEVSTS GetOutput(DevOutput* a_output); // DEV_STS_NOIMAGEAVAILABLE: ask again. Never waits long
    void ImageEnd(std::string_view a_image); // a file's name, or a text with <imagefilename>
    EDEVSTS PushForCaller(EDEVSTS a_status, const char* a_text);
    EDEVSTS PushForScanner(EDEVSTS a_status, const char* a_text);
    EDEVSTS PushInput(const char* a_text);
    void End();
    DevStatistics GetStatistics() // from any thread
    {
        const OsGuard guard(m_statisticsLock);
        return m_statistics;
    }
    void ResetStatistics()
    {
        const OsGuard guard(m_statisticsLock);
        m_statistics = {};
    }

    EDEVSTS RequestStop(EDEVSTOPACTION a_action);
    void Wake() { m_thread.SetEvent(1); }
    bool IsScanning() const { return m_isScanning; }
    bool IsImageHeld() { return m_delivered.Count() != 0; }
    bool HasDiscardedBlank() const { return m_hasDiscardedBlank; }
    // Images to come; -1 when nobody knows.
    int GetRemaining() const { return std::max(m_remaining.load(), -1); }
    // For each image, in truth.
    void RegisterFirstImageCallback(std::function<void()> a_callback)
    {
        m_tellImage = std::move(a_callback);
    }

    // Values of DB_ID_FEEDERLOADED. The first is for callers, who may ask about a preview.
    int IsFeederLoaded(bool a_isPreview);
    int RefreshFeeder();

private:
    // An image is blank when its size or content is at most that.
    struct BlankRule {
        int mode = 0;
        int size = 0;
        int content = 0;
    };
    // What the settings say when a scan begins; the thread reads it, and nobody changes it then.
    struct Plan {
        EDBID_FIRMWARE part = DB_ID_FIRMWARE_ENUM_ADF;
        bool isFromFlatbed = false;
        bool isFromFeeder = true; // and from nothing else: a device may have a flatbed inside
        bool isPreview = false;
        bool isPreviewOfLast = false; // made from what was scanned before
        bool isToggling = false;
        bool isOnDemand = false;  // each sheet waits for the caller
        bool isWithMirel = false; // the imaging component works on the images
        bool tellsEndOfSheet = true;
        bool isMarked = false; // the last image of a sheet says so; and one from a flatbed:
        bool isMarkedOfFlatbed = false;
        std::vector<std::string> lastWindows; // whose image ends a sheet; none: nobody can say
        int cache = 1;                        // how many images the scanner may hold for us
        std::array<BlankRule, 6> blank = {};  // by EDBBIN
    };
    // What the thread knows of the sheet and the scan at hand.
    struct Sheet {
        bool hasImage = false; // for the caller
        bool hasBaffle = false;
        bool hasQuestion = false;
        bool hasMultifeed = false; // of which both sides tell
        bool isParked = false;
    };
    // What the imaging component has made of one image.
    struct MirelOutputs {
        std::string last;    // the latest one's file
        bool isKept = false; // the scanner's own file is among them
    };
    struct Progress {
        Sheet sheet;
        unsigned multifeeds = 0;
        int images = 0; // from the scanner; the caller may get more or fewer
        bool isStopPassedOn = false;
    };

    // dev_cdevscanbegin.cpp
    void MakePlan();
    int CacheSize() const;
    int ForcedCacheSize(int a_size, bool a_isTwoSided) const;
    void PrepareSavedImages();

    // dev_cdevscanthread.cpp
    void Run();
    bool AwaitPaper(EDEVSTS* a_status);
    bool BeginDevice(EDEVSTS* a_status);
    EDEVSTS AwaitLamps();
    EDEVSTS FetchImages(Progress* a_progress);
    bool DoRequests();
    void TellEnd(EDEVSTS a_status);
    void Finish(EDEVSTS a_status, const Progress& a_progress, const DevCounts& a_before,
                const OsTimeRecord& a_start);
    void TellOther(bool a_isBeginning);
    bool IsToEnd() const;
    void Push(EDEVSTS a_status);
    void Push(const DevRecord& a_record);
    void TellImage() const;
    void StorePrinterIndex();

    // dev_cdevscanimage.cpp
    bool TakeOutput(EDEVSTS a_status, const std::string& a_report, Progress* a_progress);
    bool TakeImage(EDEVSTS a_status, const std::string& a_report, Progress* a_progress);
    void DeliverImage(EDEVSTS a_status, const std::string& a_image, const std::string& a_report,
                      Progress* a_progress);
    bool EndSheet(Progress* a_progress);
    void EndJob();
    void Count(const std::string& a_report, Progress* a_progress);
    bool IsBlank(const std::string& a_report) const;
    EDEVSTS EjectParkedSheet();

    // dev_cdevscanmirel.cpp: with an imaging component
    bool PassImage(EDEVSTS a_status, const std::string& a_report, Progress* a_progress);
    EDEVSTS PassOutput(EDEVSTS a_status, const std::string& a_report, Progress* a_progress,
                       MirelOutputs* a_outputs);
    bool IsCallerSlow();

    // dev_cdevscanoutput.cpp
    DevSheet CheckSheet();
    DevSheet CheckMark()
    {
        return m_images.CheckEndOfSheet(m_plan.isMarked, m_plan.isMarkedOfFlatbed);
    }
    EDEVSTS Deliver(DevOutput* a_output);
    EDEVSTS WithoutRecord();
    void SaveImage(const std::string& a_report);

    const DevParts m_parts;
    Plan m_plan;
    std::vector<std::string> m_lastWindows; // of the next scan
    DevCounts m_counts;
    OsMutex m_statisticsLock;
    DevStatistics m_statistics OS_GUARDED_BY(m_statisticsLock);
    std::function<void()> m_tellImage;
    OsPtr<COsImage> m_savedImage; // only where images are kept
    std::string m_savedPath;

    CImgQueue m_images{96};                                 // for the caller
    CImgQueue m_delivered{96, false};                       // which the caller hasn't released
    CImgQueue m_released{96, false};                        // for the scanner, which deletes them
    CImgQueue m_inputs{8};                                  // other messages for the scanner
    std::chrono::steady_clock::time_point m_undecidedSince; // the first record; 0: it isn't
    bool m_isCramped = false; // the scanner holds fewer images for us than it was asked to
    std::optional<std::pair<DevRecord, DevSheet>> m_next; // on its way from the queue to the caller

    std::atomic<bool> m_isScanning = false; // from Begin to End
    std::atomic<bool> m_isStopRequested = false;
    std::atomic<bool> m_isAwaitingCaller = false;
    std::atomic<bool> m_isAwaitingScanner = false; // and no imaging component is at work
    std::atomic<bool> m_hasImage = false;
    std::atomic<bool> m_hasDiscardedBlank = false;
    std::atomic<EDEVSTS> m_stopReason = DEV_STS_CANCEL; // what a halted thread tells the caller
    std::atomic<EDEVSTS> m_lastPushed = DEV_STS_SUCCESS;
    std::atomic<int> m_feeder; // a value of DB_ID_FEEDERLOADED
    std::atomic<int> m_remaining = 0;
    int m_printerIndex = 0;
    COsThread m_thread; // last, so that it ends first
};
