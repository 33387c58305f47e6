// Changes the settings for scans from which the scanner learns a custom color, and applies the
// current profile again after these scans.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdev.h"
#include "dev/dp_cdispatch.h"

static void SetIfChosen(EDBID a_id, int a_value)
{
    if (a_value != 0) { // 0: keep the current value
        DbGetSetting(a_id).SetIfSupported(a_value);
    }
}

// Prepares the scan from which the scanner learns a custom color: one image of the front of each
// sheet. A value in GetEcdoCustomSettings(), such as the resolution, replaces the default unless it
// is 0.
void CDev::EcdoCustomBegin()
{
    DbEcdoCustomSettings& wanted = *m_database.GetEcdoCustomSettings();
    // Remember the selected device and camera, so that EcdoCustomEnd can select them again.
    wanted.firmware = m_database.GetFirmware();
    wanted.windowBin = m_database.GetWindowBin();
    CDatabase::SetDbState(DB_STATE_ECDOLEARNING);
    CDatabase::ClearDbState(DB_STATE_FLATBEDSCAN);
    DbGetSetting(DB_ID_PREVIEWMODE).SetIfSupported(DB_ID_PREVIEWMODE_ENUM_FALSE);
    {
        const DpFromScannerScope exchange;                  // the reset isn't sent to the scanner
        std::ignore = m_database.GetProfiles().Reset(true); // failures are logged
    }
    DbGetSetting(DB_ID_COMPRESSION).SetIfSupported(DB_ID_COMPRESSION_ENUM_GROUP4);
    DbGetSetting(DB_ID_INPUTDOCUMENT).SetIfSupported(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    const int color = DbGetWindowBin(DB_ID_WINDOW_ENUM_BASE, DB_BIN_COLOR_FRONT);
    std::ignore = m_database.SetEnabledCameras({color});
    DbGetSetting(DB_ID_WINDOWBIN).SetIfSupported(color);
    m_database.FixImagesDifferent(false);

    DbGetSetting(DB_ID_FIRMWARE).SetIfSupported(DB_ID_FIRMWARE_ENUM_ADF);
    SetIfChosen(DB_ID_IMAGEFORMAT, wanted.imageFormat);
    SetIfChosen(DB_ID_DOCUMENTTYPE, wanted.documentType);
    SetIfChosen(DB_ID_MEDIATYPE, wanted.mediaType);
    SetIfChosen(DB_ID_XRESOLUTION, wanted.resolution);
    SetIfChosen(DB_ID_CONTRAST, wanted.contrast);
    if (wanted.imageFormat == DB_ID_IMAGEFORMAT_ENUM_BW) {
        SetIfChosen(DB_ID_HALFTONES, wanted.halftone);
        SetIfChosen(DB_ID_THRESHOLD, wanted.threshold);
    }
}

void CDev::EcdoCustomEnd()
{
    const DbEcdoCustomSettings& wanted = *m_database.GetEcdoCustomSettings();
    m_database.ReloadEcdo();
    DbGetSetting(DB_ID_FIRMWARE).SetIfSupported(wanted.firmware);
    std::ignore = m_database.GetProfiles().Reset(false);
    DbGetSetting(DB_ID_WINDOWBIN).SetIfSupported(wanted.windowBin);
    CDatabase::ClearDbState(DB_STATE_ECDOLEARNING);
    DbGetSetting(DB_ID_PREVIEWMODE).SetIfSupported(DB_ID_PREVIEWMODE_ENUM_FALSE);
}
