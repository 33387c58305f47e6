// CDbFrame: frames on a page, and the paper sizes that have a name. Lengths are in 1/1200 inch,
// angles in 1/10000 degree.

#pragma once

#include "db_def.h"

class CDbFrame {
public:
    // Whether the turned frame lies on the page and is large enough.
    static bool IsValidFrame(int a_x, int a_y, int a_width, int a_height, int a_angle,
                             int a_minWidth, int a_minHeight, int a_maxWidth, int a_maxHeight);
    // How far down the turned frame reaches, from its offset on.
    static int GetMaxHeight(int a_x, int a_y, int a_width, int a_height, int a_angle);

    // The size that a frame at the top of the page has, or "none".
    static int SupportedSizesFromCurrentFrame(int a_x, int a_y, int a_width, int a_height);
    // What a capability of the frame, such as FRAMEWIDTH, has for a size; "none" has the width and
    // the height that are given, and may center the others across that width.
    static int Cvt1200FromSupportedSizes(int a_size, bool a_isCentered, int a_width, int a_height,
                                         int a_id);
    // Takes the user's own sizes from the configuration.
    static void LoadCustomSupportedSizes();
};
