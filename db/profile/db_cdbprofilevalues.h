// The values of a profile's file, on their way into the settings. They are laid in as they are:
// nobody is told, and no rule runs until all are there.

#pragma once

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "db/profile/db_cdbprofileitem.h"

class CDbDatum;
class CDbProfileDocument;

using DbTakenNumbers = std::vector<std::pair<CDbDatum*, int>>;

// All that the document has; what the scanner doesn't know or offer is left out. Gives the numbers.
DbTakenNumbers DbTakeProfileValues(const CDbProfileDocument& a_document,
                                   const CDbProfileItem& a_profile,
                                   const DbProfileFolders& a_folders);
// Once the settings have reached each other: what was changed last counts, and that can't be told
// from a file. Sets those again that others have changed, as their user did.
void DbSetAgain(const DbTakenNumbers& a_numbers);

// Of an enumeration or a range. Nothing for an unknown word.
std::optional<int> DbProfileNumber(const CDbDatum& a_datum, std::string_view a_text);
// A range takes the nearest that it can; false for a value that isn't offered.
bool DbTakeProfileNumber(CDbDatum& a_datum, int a_value);
void DbPutProfileNumber(CDbDatum& a_datum, int a_value); // whatever it is
