// CDrvUiPreview: a scan of which the settings window shows one image.

#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "dev/dev_types.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGuiImpl;

// Under the driver's task lock, which others may have while the scanner is waited for; but where it
// says that any thread may.
class CDrvUiPreview {
public:
    CDrvUiPreview(CDatabase& a_database, CDev& a_device, CDriver& a_driver, CDrvGuiImpl& a_gui)
        : m_database(a_database), m_device(a_device), m_driver(a_driver), m_gui(a_gui)
    {
    }

    // What changes of settings ask for. They add up while the window has its updates suspended.
    struct Wanted {
        bool isScan = false;     // the image no longer shows what would be scanned
        bool isQuestion = false; // the person is asked first
    };
    Wanted wanted;
    // Asks where that is wanted, and scans where the answer, or the change, wants it.
    void Renew();

    // Scans, and replies with the image. Its file is the window's until End; 0 answers nothing.
    void Scan(int64_t a_replyTo, bool a_keepsMode = false);
    void End();              // the window has the image, or wants none
    void Cancel();           // from any thread: ends the scan, whatever it waits for
    void Clear();            // from any thread: takes the picture away from the window
    static void LeaveMode(); // changes ask for no new image any more

    // While a scan of the front end goes on, the scanner is not for previews.
    bool IsScannerBusy() const;

    std::atomic<bool> isRunning = false;
    std::atomic<bool> isShown = false; // the window has an image, and its scan is open until End

private:
    bool IsWanted(const std::string& a_image) const;
    EDEVSTS ScanOne(int64_t a_replyTo, bool a_isFlatbed);
    EDEVSTS Fetch(int64_t a_replyTo);
    void Fail(int64_t a_replyTo, EDEVSTS a_status);

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;
    CDrvGuiImpl& m_gui;
};
