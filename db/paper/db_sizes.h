// Sheets and paper sizes.

#pragma once

class CDbDatum;
class CDbEnum;

// Whether the country measures in centimeters.
bool DbIsMetric();

// Works out what a list of sizes offers: those that the model and the longest sheet take, and the
// usual one.
void DbFixDefaultSizes(CDbEnum& a_sizes);

// The longest sheet that is expected, or the model's own while a profile is loaded.
int DbLongestSheet();

// The height of a frame, or its offset from the top, once it lies on a sheet of that length.
int DbFitOnSheet(const CDbDatum& a_side, int a_longest);

// Frames of paper sizes go where paper lies on the new source: in a feeder or on a flatbed.
void DbFollowPaperSource(int a_before, int a_now);
// The same for frames that were made for another model, whose feeder may be wider.
void DbFollowModel();

// Whether a preview shows the whole sheet instead of the camera's frame.
bool DbIsWholeSheet(int a_bin);
