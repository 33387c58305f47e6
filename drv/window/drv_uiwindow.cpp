// Commands of the settings window that add and delete image windows. Each image window is a further
// image that a camera makes of a sheet.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"

class DrvUiImageWindowCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Add(const DrvUiCall& a_call)
    {
        const int before = m_database.GetWindow();
        int window = 1;
        while (window < m_database.GetWindowMax() && IsUsed(window)) {
            ++window;
        }
        if (window >= m_database.GetWindowMax()) {
            return Answer(a_call, DRV_STS_FAIL);
        }
        CropFixed();
        if (m_database.SetWindow(window) != DB_STS_SUCCESS ||
            DbAt(DB_ID_CAMERAENABLE).Set(DB_ID_CAMERAENABLE_ENUM_TRUE) != DB_STS_SUCCESS) {
            std::ignore = m_database.SetWindow(before); // the previous window still exists
            return Answer(a_call, DRV_STS_FAIL);
        }
        Place();
        AnswerWindows(a_call);
    }
    void Delete(const DrvUiCall& a_call)
    {
        if (m_database.DeleteCurrentWindow(m_database.GetWindowBin()) != DB_STS_SUCCESS) {
            return Answer(a_call, DRV_STS_FAIL);
        }
        CropFixed();
        AnswerWindows(a_call);
    }

private:
    static bool IsUsed(int a_window)
    {
        static constexpr EDBBIN s_cameras[] = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                               DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};
        return std::ranges::any_of(s_cameras, [&](EDBBIN a_bin) {
            return DbAt(DB_ID_CAMERAENABLE, a_bin, a_window).Number() ==
                   DB_ID_CAMERAENABLE_ENUM_TRUE;
        });
    }
    static void Set(EDBID a_id, int a_value)
    {
        if (const DbSetting setting = DbAt(a_id)) {
            setting.Try(a_value); // not all models support all values
        }
    }
    static void CropFixed() { Set(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT); }

    // Sets the region of a new window to the size of the paper.
    void Place()
    {
        constexpr int inch = 1200;
        for (const EDBID id : {DB_ID_IMAGESKEWANGLE, DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET}) {
            Set(id, 0);
        }
        for (const EDBID id : {DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT}) {
            Set(id, inch); // small enough to set the offsets next
        }
        const bool isCentered =
            m_database.IsCroppingBoxAlignmentCenter(DbAt(DB_ID_CROPPINGMODE).Number());
        for (const EDBID id :
             {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET, DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT}) {
            Set(id, m_database.Convert1200FromSupportedSizes(
                        DbAt(DB_ID_SUPPORTEDSIZES).Number(), isCentered,
                        DbAt(DB_ID_PHYSICALWIDTH).Number(),
                        DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number(), id));
        }
    }

    void AnswerWindows(const DrvUiCall& a_call)
    {
        Answer(a_call, DRV_STS_SUCCESS,
               m_reports.Windows() + m_reports.Values() + m_reports.Accesses());
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"windowadd", DrvUiDo<&DrvUiImageWindowCommands::Add>},
    {"windowdelete", DrvUiDo<&DrvUiImageWindowCommands::Delete>},
};
constexpr DrvUiGroup g_drvUiWindowCommands = DrvUiMakeGroup<DrvUiImageWindowCommands, s_commands>();
