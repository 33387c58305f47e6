// Commands of the settings window that add and delete image windows. Each image window is a further
// image that a camera makes of a sheet.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"

class DrvUiImageWindowCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Add(const DrvUiRequest& a_request)
    {
        const int before = m_database.GetWindow();
        int window = 1;
        while (window < m_database.GetWindowMax() && IsWindowUsed(window)) {
            ++window;
        }
        if (window >= m_database.GetWindowMax()) {
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        SetFixedCropping();
        if (m_database.SetWindow(window) != DB_STS_SUCCESS ||
            DbGetSetting(DB_ID_CAMERAENABLE).Set(DB_ID_CAMERAENABLE_ENUM_TRUE) != DB_STS_SUCCESS) {
            std::ignore = m_database.SetWindow(before); // the previous window still exists
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        SetRegionToPaperSize();
        ReplyWithWindows(a_request);
    }
    void Delete(const DrvUiRequest& a_request)
    {
        if (m_database.DeleteCurrentWindow(m_database.GetWindowBin()) != DB_STS_SUCCESS) {
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        SetFixedCropping();
        ReplyWithWindows(a_request);
    }

private:
    static bool IsWindowUsed(int a_window)
    {
        static constexpr EDBBIN s_cameras[] = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                               DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};
        return std::ranges::any_of(s_cameras, [&](EDBBIN a_bin) {
            return DbGetSetting(DB_ID_CAMERAENABLE, a_bin, a_window).GetNumber() ==
                   DB_ID_CAMERAENABLE_ENUM_TRUE;
        });
    }
    static void Set(EDBID a_id, int a_value)
    {
        if (const DbSetting setting = DbGetSetting(a_id)) {
            setting.SetIfSupported(a_value); // not all models support all values
        }
    }
    static void SetFixedCropping() { Set(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT); }

    void SetRegionToPaperSize()
    {
        constexpr int inch = 1200;
        // Read the paper size first, because it changes with the region.
        const int paperSize = DbGetSetting(DB_ID_SUPPORTEDSIZES).GetNumber();
        for (const EDBID id : {DB_ID_IMAGESKEWANGLE, DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET}) {
            Set(id, 0);
        }
        // Begin with a small region. Otherwise, the region might extend beyond the sheet with the
        // new offsets, and the offsets would be refused.
        for (const EDBID id : {DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT}) {
            Set(id, inch);
        }
        const bool isCentered =
            m_database.IsCroppingBoxAlignmentCenter(DbGetSetting(DB_ID_CROPPINGMODE).GetNumber());
        for (const EDBID id :
             {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET, DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT}) {
            Set(id, m_database.Convert1200FromSupportedSizes(
                        paperSize, isCentered, DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(),
                        DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber(), id));
        }
    }

    void ReplyWithWindows(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportImageAreasOfCamera() + m_reports.ReportValues() +
                            m_reports.ReportAccesses());
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"windowadd", DrvUiCallHandler<&DrvUiImageWindowCommands::Add>},
    {"windowdelete", DrvUiCallHandler<&DrvUiImageWindowCommands::Delete>},
};
constexpr DrvUiCommandGroup g_drvUiWindowCommands =
    DrvUiCreateCommandGroup<DrvUiImageWindowCommands, s_commands>();
