// CDbFrame: calculates frames and named paper sizes. Lengths are in 1/1200 inch, angles in 1/10000
// degree.

#pragma once

#include "db_def.h"

// A frame is the rectangle that is cut from a sheet. It is rotated by its angle around its top left
// corner.
class CDbFrame {
public:
    // Returns true if the rotated frame is completely on the sheet and has the minimum size. The
    // last two arguments are the size of the sheet.
    static bool IsValidFrame(int a_x, int a_y, int a_width, int a_height, int a_angle,
                             int a_minWidth, int a_minHeight, int a_maxWidth, int a_maxHeight);
    // The frame is rotated around the point (a_x, a_y). Returns the vertical distance from this
    // point to the lowest corner of the rotated frame.
    static int GetMaxHeight(int a_x, int a_y, int a_width, int a_height, int a_angle);

    // Returns the paper size that has the width and height of the frame, or "none" if there is none
    // or if the frame doesn't begin at the top of the sheet.
    static int SupportedSizesFromCurrentFrame(int a_x, int a_y, int a_width, int a_height);
    // Returns the width, the height or an offset of a frame with the paper size a_paperSize, in
    // 1/1200 inch. a_id selects the result, such as FRAMEWIDTH.
    //
    // a_width and a_height are the size of the sheet. If a_isCentered is true, the frame is
    // centered between the left and the right edge. For the paper size "none", the frame covers the
    // whole sheet.
    static int Cvt1200FromSupportedSizes(int a_paperSize, bool a_isCentered, int a_width,
                                         int a_height, int a_id);
    // Loads the paper sizes that users have defined in the configuration.
    static void LoadCustomSupportedSizes();
};
