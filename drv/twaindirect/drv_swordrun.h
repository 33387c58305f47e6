#pragma once

#include "drv/twaindirect/drv_swordtree.h"

class CDatabase;

// Executes an action of a TWAIN Direct task. SwordValidateAction must have checked the action
// before. Returns the result. If this is SWORDSTATUS_FAIL, a_action.error contains the reason.
// Unsupported actions are ignored.
//
// If the action selects an encryption profile, *a_encryptionProfile is set to the content of this
// profile.
ESWORDSTATUS SwordExecuteAction(CDatabase& a_database, CSwordAction& a_action,
                                std::string* a_encryptionProfile);

// An encryption profile from the configuration.
struct SwordConfiguredEncryption {
    std::string name;
    std::string profile;
    std::string text; // complete content, which includes passwords
};
// Returns all encryption profiles from the configuration.
std::vector<SwordConfiguredEncryption> SwordReadEncryptionProfiles();
