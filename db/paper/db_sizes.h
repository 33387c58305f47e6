// Functions for paper sources, sheets, paper sizes and frames. Lengths are in 1/1200 inch.

#pragma once

#include "db_def.h"

class CDbDatum;
class CDbEnum;

// Two values of the setting PAPERSOURCE: for the feeder alone, and for the feeder together with the
// flatbed.
struct DbSourcePair {
    int feeder;
    int withFlatbed;
};
// All paper sources of the feeder. The elevators are sorted by their capacity.
inline constexpr DbSourcePair g_dbSourcePairs[] = {
    {DB_ID_PAPERSOURCE_ENUM_ADF, DB_ID_PAPERSOURCE_ENUM_ADFFLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR100, DB_ID_PAPERSOURCE_ENUM_ELEVATOR100FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR250, DB_ID_PAPERSOURCE_ENUM_ELEVATOR250FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR300, DB_ID_PAPERSOURCE_ENUM_ELEVATOR300FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR500, DB_ID_PAPERSOURCE_ENUM_ELEVATOR500FLATBED},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR750, DB_ID_PAPERSOURCE_ENUM_ELEVATOR750FLATBED},
};
// If a_paperSource combines the feeder with the flatbed, returns the paper source for the feeder
// alone. Otherwise, returns a_paperSource.
constexpr int DbGetFeederOfPaperSource(int a_paperSource)
{
    for (const auto& [feeder, withFlatbed] : g_dbSourcePairs) {
        if (withFlatbed == a_paperSource) {
            return feeder;
        }
    }
    return a_paperSource;
}

// Returns true if the user's country uses centimeters instead of inches.
bool DbUsesMetricUnits();

// Makes a_sizes offer the paper sizes that fit on the model's largest sheet and aren't longer than
// the setting PHYSICALHEIGHTADJUST. If the usual size in the user's country fits on the largest
// sheet, it becomes the default.
void DbAdaptPaperSizesToModel(CDbEnum& a_sizes);

// Returns the maximum length of a sheet, which is the value of PHYSICALHEIGHTADJUST. If this
// setting may still have its old value because a profile is being loaded, returns the model's
// maximum instead.
int DbGetMaxSheetLength();

// Returns the value of a_frameSetting for a sheet of this length. a_frameSetting is the height or
// the vertical offset of the area that a camera scans. The height is reduced if the area is longer
// than the sheet, and the offset if the area extends below the sheet.
int DbClampFrameValueToSheet(const CDbDatum& a_frameSetting, int a_sheetLength);

// Call this after a change of the paper source. Moves the areas that the cameras scan, because
// paper lies in the middle of a feeder, but in the corner of a flatbed. Only moves areas whose
// width and height are those of a paper size, such as A4.
void DbAdaptFramesToPaperSource(int a_oldPaperSource, int a_newPaperSource);
// Call this after loading the profile of another model, whose feeder may have another width. Moves
// the areas that the cameras scan to where paper lies in this model's feeder. Only moves areas
// whose width and height are those of a paper size.
void DbAdaptFramesToModel();

// Returns true if a preview shows the whole sheet instead of the area that is set for the camera.
bool DbDoesPreviewShowWholeSheet(int a_bin);
