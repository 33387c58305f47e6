// The cameras of a scanner: their relations to each other, and their numbers in windows.

#pragma once

#include <array>

#include "db/model/db_types.h"
#include "os/base/os_export.h"

// Returns the camera for the same image type on the other side, such as color rear for color front.
// DB_BIN_MACHINE and DB_BIN_SEARCH are returned unchanged, also by the next two functions.
EDBBIN DbGetCameraOnOtherSide(EDBBIN a_bin);
// Returns the camera for the other image type on the same side.
EDBBIN DbGetCameraForOtherImageType(EDBBIN a_bin);
// Returns the camera for the other image type on the other side.
EDBBIN DbGetCameraForOtherTypeAndSide(EDBBIN a_bin);
// Returns all four cameras: a_first, the other camera on its side, and then the cameras on the
// other side.
std::array<EDBBIN, 4> DbGetCamerasStartingWith(EDBBIN a_first);

// Returns the value of the setting WINDOWBIN that stands for the camera a_bin in the window
// a_window. If an argument is invalid, returns -1 or 0. 0 is also a valid value, so check the
// arguments first.
EDBID_WINDOWBIN DbGetWindowBin(int a_window, int a_bin);
// Returns the camera for a number that DbGetWindowBin has returned.
EDBBIN DbGetBin(int a_windowBin);
// Returns the window for a number that DbGetWindowBin has returned.
EDBID_WINDOW DbGetWindow(int a_windowBin);

class CWINDOWBIN;
// Sorts the cameras in the list of the setting WINDOWBIN: by window, then front before rear, then
// by image type. The image type of the camera that is selected in WINDOWBIN comes first. Exported
// for other programs: `scancore.so` doesn't call this function.
OS_EXPORT void OrderWindowCamera(CWINDOWBIN* a_windowBin);
