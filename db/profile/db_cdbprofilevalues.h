// The values of a profile's file, on their way into the settings. They are laid in as they are:
// nobody is told, and no rule runs until all are there.

#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "db/profile/db_cdbprofileitem.h"

class CDbDatum;
class CDbProfileDocument;

// What a document has brought.
struct DbTaken {
    std::vector<CDbDatum*> numbers; // in its order
    std::vector<CDbDatum*> changed; // was otherwise before
};
// All that the document has; what the scanner doesn't know or offer is left out.
DbTaken DbTakeProfileValues(const CDbProfileDocument& a_document, const CDbProfileItem& a_profile,
                            const DbProfileFolders& a_folders);
// Lets the settings reach each other, and these keep their numbers: what was changed last counts,
// and that can't be told from a file. Of a part only what it has changed reaches the others: one
// that says what is set already changes nothing.
void DbSettle(const DbTaken& a_taken, bool a_isPart);

// Of an enumeration or a range. Nothing for an unknown word or an empty number.
std::optional<int> DbProfileNumber(const CDbDatum& a_datum, std::string_view a_text);
// A range takes the nearest that it can; false for a value that isn't offered.
bool DbTakeProfileNumber(CDbDatum& a_datum, int a_value);
void DbPutProfileNumber(CDbDatum& a_datum, int a_value); // whatever it is
