// WINDOW and WINDOWBIN: the current window, and the current camera in it. If one of them changes,
// the other one is adapted.

#include "db/capability/db_rules.h"

class CWINDOW final : public CDbEnum {
public:
    void FixDefault() override
    {
        g_dbSettingTable.windowCount = std::min(GetCurrentItemCount(), g_dbWindows);
        CDbEnum::FixDefault();
    }
    std::vector<EDBID> GetTriggerSettings() const override { return {DB_ID_WINDOWBIN}; }
    void ReactToChange(const CDbDatum& a_changed) override
    {
        StoreValue(DbGetWindow(a_changed.GetCurrentLongNoCallback()));
    }
};
DB_CLASS(WINDOW)

class CWINDOWBIN final : public CDbEnum {
public:
    void FixDefault() override
    {
        for (const int item : std::vector<int>(DefaultList())) {
            if (!g_dbSettingTable.availableCameras[DbGetBin(item)]) {
                DeleteDefaultItem(item);
            }
        }
        NewProfileContainer().clear();
        FixDefaultReset();
        CDbEnum::FixDefault();
    }
    std::vector<EDBID> GetTriggerSettings() const override
    {
        return {DB_ID_CAMERAENABLE, DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT, DB_ID_WINDOW,
                DB_ID_WINDOWBIN};
    }
    void ReactToChange(const CDbDatum& a_changed) override
    {
        const int value = a_changed.GetCurrentLongNoCallback();
        switch (a_changed.GetId()) {
        case DB_ID_CAMERAENABLE:
            if (value == DB_ID_CAMERAENABLE_ENUM_FALSE && !TestDbState(DB_STATE_PROFILE) &&
                DbGetWindowBin(a_changed.GetWindow(), a_changed.GetBin()) == GetCurrentLong()) {
                std::ignore = DbGetDatabase().SetCurrentWindowBin(); // errors are logged
            }
            break;
        case DB_ID_INPUTDOCUMENT:
            SelectCameraOnSide(value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
            break;
        case DB_ID_SLEEVEDOCUMENT:
            AdaptToSleeve(value);
            break;
        case DB_ID_WINDOW:
            StoreValue(DbGetWindowBin(value, DbGetBin(GetCurrentLong())));
            break;
        default:
            UpdateProfileMark();
            break;
        }
    }

    void SortListByCurrentCamera()
    {
        const int current = GetCurrentLong();
        if (current == GetCurrentItem(0)) {
            return;
        }
        const EDBBIN first =
            DbIsColorBin(DbGetBin(current)) ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT;
        DeleteAllCurrentItems();
        for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
            for (const EDBBIN bin : DbGetCamerasStartingWith(first)) {
                const int item = DbGetWindowBin(window, bin);
                if (HasDefaultItem(item)) {
                    AddCurrentItem(item);
                }
            }
        }
    }

private:
    // Selects the current camera's counterpart on the front or on the rear. Front cameras have even
    // numbers.
    void SelectCameraOnSide(bool a_isToRear)
    {
        const int current = GetCurrentLong();
        StoreValue(a_isToRear ? current | 1 : current & ~1);
    }

    void AdaptToSleeve(int a_sleeve)
    {
        const bool isOneSided = Not(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED).IsTrueFor(*this);
        if (a_sleeve == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED ||
            a_sleeve == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED) {
            SelectCameraOnSide(false);
        } else if (a_sleeve != DB_ID_SLEEVEDOCUMENT_ENUM_NONE && isOneSided) {
            // INPUTDOCUMENT contains the scanned side, and has already been adapted to the new
            // value of SLEEVEDOCUMENT.
            SelectCameraOnSide(Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR).IsTrueFor(*this));
        }
    }
};
DB_CLASS(WINDOWBIN)

void OrderWindowCamera(CWINDOWBIN* a_windowBin)
{
    const OsGuard guard(g_dbLock);
    a_windowBin->SortListByCurrentCamera();
}
