// The reactions of CDbIa's capabilities, each to the change of another one.

#pragma once

#include <string>
#include <string_view>

class CDbDatum;

// The scanner fills its counters with blanks and zeros.
std::string DbAddressFromScanner(std::string_view a_address);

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
