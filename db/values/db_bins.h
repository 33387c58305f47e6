// Cameras, their partners, and their numbers in windows.

#pragma once

#include <array>

#include "db/model/db_types.h"
#include "os/base/os_export.h"

// A camera's partners: the same kind of image of the other side; the other image of its side; the
// other image of the other side. The machine is its own partner.
EDBBIN DbOtherSide(EDBBIN a_bin);
EDBBIN DbSameSide(EDBBIN a_bin);
EDBBIN DbOppositeImage(EDBBIN a_bin);
// All cameras, its own side first: so images of a sheet come, and so one stands in for another.
std::array<EDBBIN, 4> DbCamerasFrom(EDBBIN a_first);

// A camera in a window has one number in tasks.
EDBID_WINDOWBIN DbWindowBin(int a_window, int a_bin);
EDBBIN DbBinOf(int a_windowBin);
EDBID_WINDOW DbWindowOf(int a_windowBin);

// The list of what the scanner delivers, for programs that sort it anew: window by window, the
// front before the rear, and of each side first the kind of image that is the current one.
class CWINDOWBIN;
OS_EXPORT void OrderWindowCamera(CWINDOWBIN* a_windowBin);
