// Reads the buttons that this computer shows on the panel of a network scanner.

#pragma once

#include <string>
#include <sys/types.h>

// The content of a model's .buttons file (an <ocpbuttons> document) in the format that the scanner
// expects.
struct OsPanelButtons {
    std::string displayString; // the name on the panel for this computer, percent-encoded
    std::string securityPin;   // the PIN that the panel asks for
    std::string displayImage;  // an image in Base64; may be empty
    std::string eventButtons;  // a JSON member; empty if no button can start a program
};

// Reads the buttons with the numbers 1 to a_maxButtonNumber, and the user's name and picture for
// the panel. Returns false if a_buttonsXml isn't an <ocpbuttons> document.
//
// If the document contains no name, uses a_defaultUserName. If it contains no readable picture,
// uses the stored picture of the user a_defaultUserName.
//
// Image files are only read if a_documentOwner, the owner of the document, may read them.
bool OsReadPanelButtons(const std::string& a_buttonsXml, uid_t a_documentOwner,
                        const std::string& a_defaultUserName, unsigned a_maxButtonNumber,
                        OsPanelButtons* a_buttons);
