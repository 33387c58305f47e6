// Changes the settings for scans from which the scanner learns a dropout color, and applies the
// current profile again after these scans.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdev.h"
#include "dev/dp_cdispatch.h"

static void SetChosen(EDBID a_id, int a_value)
{
    if (a_value != 0) { // 0: the user hasn't chosen a value
        DbAt(a_id).Try(a_value);
    }
}

// Changes the settings for a scan from which the scanner learns a dropout color: one color image of
// the front of each sheet, with the values that the user has chosen for learning the color.
void CDev::EcdoCustomBegin()
{
    DbEcdoCustomSettings& wanted = *m_database.GetEcdoCustomSettings();
    // EcdoCustomEnd restores these two values.
    wanted.firmware = m_database.GetFirmware();
    wanted.windowBin = m_database.GetWindowBin();
    CDatabase::SetDbState(DB_STATE_ECDOLEARNING);
    CDatabase::ClearDbState(DB_STATE_FLATBEDSCAN);
    DbAt(DB_ID_PREVIEWMODE).Try(DB_ID_PREVIEWMODE_ENUM_FALSE);
    {
        const DpFromScanner exchange;                    // the reset isn't sent to the scanner
        std::ignore = m_database.Profiles().Reset(true); // failures are logged
    }
    DbAt(DB_ID_COMPRESSION).Try(DB_ID_COMPRESSION_ENUM_GROUP4);
    DbAt(DB_ID_INPUTDOCUMENT).Try(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    const int color = DbWindowBin(DB_ID_WINDOW_ENUM_BASE, DB_BIN_COLOR_FRONT);
    std::ignore = m_database.SetCameras({color});
    DbAt(DB_ID_WINDOWBIN).Try(color);
    m_database.FixImagesDifferent(false);

    DbAt(DB_ID_FIRMWARE).Try(DB_ID_FIRMWARE_ENUM_ADF);
    SetChosen(DB_ID_IMAGEFORMAT, wanted.imageFormat);
    SetChosen(DB_ID_DOCUMENTTYPE, wanted.documentType);
    SetChosen(DB_ID_MEDIATYPE, wanted.mediaType);
    SetChosen(DB_ID_XRESOLUTION, wanted.resolution);
    SetChosen(DB_ID_CONTRAST, wanted.contrast);
    if (wanted.imageFormat == DB_ID_IMAGEFORMAT_ENUM_BW) {
        SetChosen(DB_ID_HALFTONES, wanted.halftone);
        SetChosen(DB_ID_THRESHOLD, wanted.threshold);
    }
}

void CDev::EcdoCustomEnd()
{
    const DbEcdoCustomSettings& wanted = *m_database.GetEcdoCustomSettings();
    m_database.ReloadEcdo();
    DbAt(DB_ID_FIRMWARE).Try(wanted.firmware);
    std::ignore = m_database.Profiles().Reset(false);
    DbAt(DB_ID_WINDOWBIN).Try(wanted.windowBin);
    CDatabase::ClearDbState(DB_STATE_ECDOLEARNING);
    DbAt(DB_ID_PREVIEWMODE).Try(DB_ID_PREVIEWMODE_ENUM_FALSE);
}
