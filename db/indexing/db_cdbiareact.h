// Functions that adapt the settings of CDbIa after another setting, a_changed, has changed.

#pragma once

#include <string>
#include <string_view>

class CDbDatum;

// Returns a_address, an image address from the scanner, without the blanks and zeros with which the
// scanner fills counters.
std::string DbTrimImageAddressFromScanner(std::string_view a_address);

// Changes the size of a batch from 0 to 1 when batches are turned on.
void DbAdaptBatchCount(CDbDatum& a_batchCount, const CDbDatum& a_changed);
// Turns batches off when the number of sheets or images in a scan is limited.
void DbAdaptBatchCountEnabled(CDbDatum& a_batchCountEnabled, const CDbDatum& a_changed);
// a_batchLevel is the setting for the level that a batch counts, such as pages or folders. If the
// image address has no counter for this level after a_changed has changed, selects level 1.
void DbAdaptBatchLevel(CDbDatum& a_batchLevel, const CDbDatum& a_changed);
// a_batchStart is the level of the image address that increases at the start of a batch. If the
// image address no longer has a counter for this level, selects level 1 instead.
void DbAdaptBatchStart(CDbDatum& a_batchStart, const CDbDatum& a_changed);
// a_levelToFollow is one of the settings LEVELTOFOLLOW1 to LEVELTOFOLLOW3, which each select a
// level of the image address. Sets it to level 1 when a new template for image addresses is
// selected, or when the image address no longer has a counter for the selected level.
void DbAdaptAddressLevelToFollow(CDbDatum& a_levelToFollow, const CDbDatum& a_changed);
// Updates the image address when the scanner reports a new one, or when the template or a field of
// the image address changes.
void DbAdaptImageAddress(CDbDatum& a_imageAddress, const CDbDatum& a_changed);
// Selects the template "custom" when a field of the image address or one of the settings
// LEVELTOFOLLOW1 to LEVELTOFOLLOW3 changes.
void DbAdaptImageAddressTemplate(CDbDatum& a_selectedTemplate, const CDbDatum& a_changed);
// If a_changed is the setting that selects the template for image addresses, copies its value to
// a_previousTemplate.
void DbAdaptPreviousAddressTemplate(CDbDatum& a_previousTemplate, const CDbDatum& a_changed);
// Sets a field of the image address as the newly selected template defines it.
void DbAdaptImageAddressField(CDbDatum& a_addressField, const CDbDatum& a_changed);
// Resets the number of the sheet when the number of the document changes.
void DbAdaptSheetIndex(CDbDatum& a_sheetIndex, const CDbDatum& a_changed);
// Turns the detection of patch sheets on if documents are indexed by image addresses, otherwise
// off. a_changed isn't used.
void DbAdaptPatchDetection(CDbDatum& a_patchDetection, const CDbDatum& a_changed);
// a_printedCodes is the text for the imprinter. When a_changed selects another template or turns on
// image addresses, this text is cleared if it contains a field that the image address doesn't have.
void DbAdaptImprinterAddressCodes(CDbDatum& a_printedCodes, const CDbDatum& a_changed);
