// Where the facts about a scanner come from.

#pragma once

#include "dev/data/dev_cdevdatalog.h"

class CDev;

// What the database knows of it. Nobody is asked.
DevScannerFacts DevKnownFacts(EDBID_FIRMWARE a_part, CDatabase& a_database);

// Asks the scanner for its meters; false when it hasn't answered once, or has gone. It may take its
// time, so nobody shall wait for us meanwhile.
bool DevAskMeters(EDBID_FIRMWARE a_part, CDatabase& a_database, CDev& a_device, DevFacts* a_facts);

// Of what is installed here: the package, and the versions of its programs. A flatbed with software
// of its own has it in a folder beside ours; it may be empty.
void DevAddInstalled(EDBID_FIRMWARE a_part, const std::string& a_flatbedFolder,
                     DevScannerFacts* a_facts);

// What we remember of the scanner that has this folder; empty when it is nothing.
DevFacts DevRememberedFacts(const std::string& a_folder);
