// What the users of this computer want the buttons on a scanner's panel to do: for each model an
// <ocpbuttons> document in the folder of the scanner service.

#pragma once

#include <string>

std::string OsButtonFile(const std::string& a_model);

// What stands in the <button> of that number, or that an event of the scanner names; empty when
// there is none.
std::string OsButtonIn(const std::string& a_document, int a_number);
std::string OsButtonFind(const std::string& a_model, const std::string& a_event);

// Buttons whose program or owner has gone lose all but their number. False when none is left that
// can start a program; then the text stays as it is.
bool OsButtonPrune(std::string* a_buttons);
bool OsIsPruned(const std::string& a_buttons);
