// CDrvUiPreview: scans an image for the preview in the settings window.

#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "dev/dev_types.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGuiImpl;

// Scans the preview that the settings window shows. Callers must hold the driver's task lock,
// except for functions that are marked as thread-safe. The lock is released while the object waits.
class CDrvUiPreview {
public:
    CDrvUiPreview(CDatabase& a_database, CDev& a_device, CDriver& a_driver, CDrvGuiImpl& a_gui)
        : m_database(a_database), m_device(a_device), m_driver(a_driver), m_gui(a_gui)
    {
    }

    // What has to be done with the preview after settings have changed. If the settings window has
    // suspended updates, the results of several changes are collected here.
    struct PendingUpdate {
        bool needsScan = false; // the preview is out of date and must be scanned again
        bool asksUser = false;  // ask the user before scanning
    };
    PendingUpdate pendingUpdate;
    // Does what pendingUpdate requires: asks the user if necessary, and scans a new preview unless
    // the user declines.
    void UpdatePreviewIfNeeded();

    // Scans a preview and sends the image to the settings window, as the reply to the task
    // a_replyToTaskId. If this is 0, the image isn't a reply. The image file exists until
    // EndPreviewScan is called.
    //
    // If a_keepsModeAfterFailure is false, or the preview scans a new sheet, a failure turns off
    // the preview mode.
    void ScanPreview(int64_t a_replyToTaskId, bool a_keepsModeAfterFailure = false);
    // Ends the scan of the preview. Call this when the settings window has loaded the image or
    // doesn't need it.
    void EndPreviewScan();
    // Like EndPreviewScan, but first waits up to 10 seconds until the settings window has loaded
    // the image. Use this for commands that the window may send while it is still loading the
    // image.
    void EndPreviewScanAfterImageIsLoaded();
    // Cancels a preview that is being scanned. Thread-safe.
    void Cancel();
    // Removes the preview's image from the settings window. Thread-safe.
    void Clear();
    // Turns off the preview mode, in which changed settings update the preview. Thread-safe.
    static void TurnOffPreviewMode();

    // Returns true if no preview can be scanned now, because another scan is running.
    bool IsScannerBusy() const;

    std::atomic<bool> isRunning = false;
    // True if the preview's image has been sent to the settings window, but the scan of the preview
    // hasn't ended yet. The image file exists until the scan ends.
    std::atomic<bool> isImageShown = false;
    std::atomic<bool> isImageLoaded = false; // the settings window no longer needs the image file

private:
    bool IsImageForPreview(const std::string& a_imageXml) const;
    EDEVSTS ScanPreviewFromDevice(int64_t a_replyToTaskId, bool a_isFlatbed);
    EDEVSTS SendPreviewImage(int64_t a_replyToTaskId);
    void ReplyWithFailure(int64_t a_replyToTaskId, EDEVSTS a_status);

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;
    CDrvGuiImpl& m_gui;
};
