// This computer's buttons on the panel of a network scanner.

#pragma once

#include <string>
#include <sys/types.h>

// What a model's .buttons file says, an <ocpbuttons> document, as the scanner takes it.
struct OsPanelButtons {
    std::string displayString; // the name of this computer, percent-encoded
    std::string securityPin;   // that the panel asks for
    std::string displayImage;  // in Base64; may be empty
    std::string eventButtons;  // a member of JSON; empty without a button that can start something
};

// Takes the buttons up to the number a_most. The user's name and picture stand in for what the
// document doesn't have; of the pictures only those that the document's owner may read. False for
// what is no such document.
bool OsReadPanelButtons(const std::string& a_document, uid_t a_owner, const std::string& a_user,
                        unsigned a_most, OsPanelButtons* a_buttons);
