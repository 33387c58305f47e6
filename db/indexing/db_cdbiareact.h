// Functions for the settings of CDbIa: how each of them reacts to a change of another setting.

#pragma once

#include <string>
#include <string_view>

class CDbDatum;

// Returns a_address, an image address from the scanner, without the blanks and zeros with which the
// scanner fills counters.
std::string DbTrimImageAddressFromScanner(std::string_view a_address);

// Each of these functions adapts the setting in its first argument after the setting a_changed has
// changed.
void DbAdaptBatchCount(CDbDatum& a_batchCount, const CDbDatum& a_changed);
void DbAdaptBatchCountEnabled(CDbDatum& a_batchCountEnabled, const CDbDatum& a_changed);
void DbAdaptBatchLevel(CDbDatum& a_batchLevel, const CDbDatum& a_changed);
void DbAdaptBatchStart(CDbDatum& a_batchStart, const CDbDatum& a_changed);
void DbAdaptAddressLevelToFollow(CDbDatum& a_levelToFollow, const CDbDatum& a_changed);
void DbAdaptImageAddress(CDbDatum& a_imageAddress, const CDbDatum& a_changed);
void DbAdaptImageAddressTemplate(CDbDatum& a_selectedTemplate, const CDbDatum& a_changed);
void DbAdaptPreviousAddressTemplate(CDbDatum& a_previousTemplate, const CDbDatum& a_changed);
void DbAdaptImageAddressField(CDbDatum& a_addressField, const CDbDatum& a_changed);
void DbAdaptSheetIndex(CDbDatum& a_sheetIndex, const CDbDatum& a_changed);
void DbAdaptPatchDetection(CDbDatum& a_patchDetection, const CDbDatum& a_changed);
void DbAdaptImprinterAddressCodes(CDbDatum& a_printedCodes, const CDbDatum& a_changed);
