// Functions for the settings of CDbIa: how each of them reacts to a change of another setting.

#pragma once

#include <string>
#include <string_view>

class CDbDatum;

// Returns an address from the scanner without the blanks and zeros with which the scanner fills
// counters.
std::string DbAddressFromScanner(std::string_view a_address);

// The functions below change the setting a_datum after the setting a_changed has changed.
void DbReactBatchCount(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactBatchCountEnabled(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactBatchLevel(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactBatchStart(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactLevelToFollow(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactAddress(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactTemplates(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactPreviousTemplate(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactField(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactSheets(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactPatchDetection(CDbDatum& a_datum, const CDbDatum& a_changed);
void DbReactPrintSequence(CDbDatum& a_datum, const CDbDatum& a_changed);
