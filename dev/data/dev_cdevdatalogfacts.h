// Collects the facts about a scanner and its software for logs.

#pragma once

#include "dev/data/dev_cdevdatalog.h"

class CDev;

// Returns the facts about a scanner that the database contains, such as its serial number. No
// scanner is queried.
DevScannerFacts DevGetFactsFromDatabase(EDBID_FIRMWARE a_device, CDatabase& a_database);

// Queries the meters of the scanner and adds them to a_facts. Returns false if the scanner hasn't
// returned any meter, or has gone offline. Don't call this while you hold a DevDataFolderLock,
// because the query may take long.
bool DevQueryMeters(EDBID_FIRMWARE a_device, CDatabase& a_database, CDev& a_session,
                    DevFacts* a_facts);

// Adds the versions of the installed driver package and of its programs to a_facts. a_flatbedFolder
// is the name of the folder with the flatbed's own software, or empty if there is none.
void DevAddSoftwareVersions(EDBID_FIRMWARE a_device, const std::string& a_flatbedFolder,
                            DevScannerFacts* a_facts);

// Returns the facts about a scanner that are stored in a_dataFolder, the scanner's data folder.
// Facts that aren't stored are empty.
DevFacts DevReadScannerFactsFromFolder(const std::string& a_dataFolder);
