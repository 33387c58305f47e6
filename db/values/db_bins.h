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
// a_window, or -1 if there is no such camera or window.
//
// Exceptions: returns the first camera of the base window if a_window is g_dbWindows, or if a_bin
// is DB_BIN_LAST and a_window isn't the last window.
EDBID_WINDOWBIN DbGetWindowBin(int a_window, int a_bin);
// Return the camera or the window for a number that DbGetWindowBin has returned.
EDBBIN DbGetBin(int a_windowBin);
EDBID_WINDOW DbGetWindow(int a_windowBin);

class CWINDOWBIN;
// Sorts the cameras in the list of the setting WINDOWBIN: by window, then front before rear. On
// each side, the image type of the current camera comes first. This function is exported for other
// programs, and the library itself doesn't call it.
OS_EXPORT void OrderWindowCamera(CWINDOWBIN* a_windowBin);
