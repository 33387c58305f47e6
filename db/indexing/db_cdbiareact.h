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
// a_batchLevel selects a level of the image address. If the image address no longer has a counter
// for this level, selects level 1 instead.
void DbAdaptBatchLevel(CDbDatum& a_batchLevel, const CDbDatum& a_changed);
// a_batchStart is the level of the image address that increases at the start of a batch. If the
// image address no longer has a counter for this level, selects level 1 instead.
void DbAdaptBatchStart(CDbDatum& a_batchStart, const CDbDatum& a_changed);
// a_levelToFollow selects a level of the image address. If the image address no longer has a
// counter for this level, selects level 1 instead. Also selects level 1 when a template for image
// addresses is selected.
void DbAdaptAddressLevelToFollow(CDbDatum& a_levelToFollow, const CDbDatum& a_changed);
// Updates the image address when the scanner reports a new one, or when the template or a field of
// the image address changes.
void DbAdaptImageAddress(CDbDatum& a_imageAddress, const CDbDatum& a_changed);
// Selects the template "custom" when a field of the image address or one of the settings
// LEVELTOFOLLOW1 to LEVELTOFOLLOW3 changes.
void DbAdaptImageAddressTemplate(CDbDatum& a_selectedTemplate, const CDbDatum& a_changed);
// Copies the selected template for image addresses to the setting a_previousTemplate.
void DbAdaptPreviousAddressTemplate(CDbDatum& a_previousTemplate, const CDbDatum& a_changed);
// When a template for image addresses is selected, copies the content of a_addressField from the
// template.
void DbAdaptImageAddressField(CDbDatum& a_addressField, const CDbDatum& a_changed);
// Resets the number of the sheet when the number of the document changes.
void DbAdaptSheetIndex(CDbDatum& a_sheetIndex, const CDbDatum& a_changed);
// Turns the detection of patch sheets on if documents are indexed by image addresses, otherwise
// off. a_changed isn't used.
void DbAdaptPatchDetection(CDbDatum& a_patchDetection, const CDbDatum& a_changed);
// When a template for image addresses is selected, or image addresses are turned on, clears the
// imprinter's text if the text contains a field that the image address doesn't have.
void DbAdaptImprinterAddressCodes(CDbDatum& a_printedCodes, const CDbDatum& a_changed);
