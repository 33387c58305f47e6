// What front and rear, bitonal and color images share.

#include "db/core/db_cdatabase.h"
#include "os/base/os_coslog.h"

// Of a camera; the search's and the machine's bins have no other side.
static EDBBIN Turn(EDBBIN a_bin, const EDBBIN (&a_bins)[4])
{
    if (DbIsCameraBin(a_bin)) {
        return a_bins[a_bin - DB_BIN_BITONAL_FRONT];
    }
    if (a_bin != DB_BIN_SEARCH && a_bin != DB_BIN_MACHINE) {
        OS_LOG_ERROR("Unrecognized bin...%d", a_bin);
    }
    return a_bin;
}

EDBBIN CDatabase::GetBinOtherSide(EDBBIN a_bin)
{
    return Turn(a_bin,
                {DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT});
}

EDBBIN CDatabase::GetBinSameSide(EDBBIN a_bin)
{
    return Turn(a_bin,
                {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR});
}

EDBBIN CDatabase::GetBinOppositeImageSide(EDBBIN a_bin)
{
    return GetBinOtherSide(GetBinSameSide(a_bin));
}
