// Functions for sheets, paper sizes and frames. Lengths are in 1/1200 inch.

#pragma once

class CDbDatum;
class CDbEnum;

// Returns true if the user's country uses centimeters instead of inches.
bool DbIsMetric();

// Sets the paper sizes that a_sizes offers. They must fit on the model's largest sheet, and must
// not be longer than the setting PHYSICALHEIGHTADJUST. The default is the usual size in the user's
// country.
void DbFixDefaultSizes(CDbEnum& a_sizes);

// Returns the length of the longest sheet (the setting PHYSICALHEIGHTADJUST). While a profile is
// loaded, this setting may not be final yet, so the model's maximum is returned.
int DbLongestSheet();

// Returns the height or the vertical offset of a frame, reduced if the frame would otherwise reach
// beyond the end of a sheet of length a_longest. a_side is the setting object for the height or the
// offset.
int DbFitOnSheet(const CDbDatum& a_side, int a_longest);

// Moves the frames of paper sizes to the position of the paper in the new paper source. The paper
// lies in the middle of a feeder, but in the corner of a flatbed.
void DbFollowPaperSource(int a_before, int a_now);
// Like DbFollowPaperSource, but for frames from the profile of another model, whose feeder may be
// wider.
void DbFollowModel();

// Returns true if a preview shows the whole sheet instead of the camera's frame.
bool DbIsWholeSheet(int a_bin);
