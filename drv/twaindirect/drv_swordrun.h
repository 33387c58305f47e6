#pragma once

#include "drv/twaindirect/drv_swordtree.h"

class CDatabase;

// Does an action that was checked. Whatever a failure leaves unsaid stands in the action's error.
// a_encryptionProfile takes the text of the profile that it chooses.
ESWORDSTATUS SwordRun(CDatabase& a_database, CSwordAction& a_action,
                      std::string* a_encryptionProfile);

// A profile of the configuration; without a name there is none.
struct SwordEncryption {
    std::string name;
    std::string profile;
    std::string text; // the whole one; it has passwords
};
std::vector<SwordEncryption> SwordEncryptions();
