// Sheets and paper sizes.

#pragma once

class CDbEnum;

// Whether the country measures in centimeters.
bool DbIsMetric();

// Works out what a list of sizes offers: those that the model and the longest sheet take, and the
// usual one.
void DbFixDefaultSizes(CDbEnum& a_sizes);

// The longest sheet that is expected, or the model's own while a profile is loaded.
int DbLongestSheet();

// Whether a preview shows the whole sheet instead of the camera's frame.
bool DbIsWholeSheet(int a_bin);
