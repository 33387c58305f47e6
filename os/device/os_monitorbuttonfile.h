// The programs that users have assigned to the buttons on a scanner's panel. For each model, the
// folder of the scanner service contains a file with an <ocpbuttons> document.

#pragma once

#include <string>

// Returns the path of the file that defines the buttons of a model.
std::string OsButtonFile(const std::string& a_model);

// Returns the content of the <button> element with the number a_number in a document, or an empty
// string if there is none.
std::string OsButtonIn(const std::string& a_document, int a_number);
// Returns the content of the <button> element for the button that an event of the scanner names.
// Searches in the model's file (see OsButtonFile), and returns an empty string if there is none.
std::string OsButtonFind(const std::string& a_model, const std::string& a_event);

// Removes all data except the number from each button whose <program> or <owner> is a path that no
// longer exists. a_buttons is a text with <button> elements. If no button is left that can start a
// program, returns false and doesn't change the text.
bool OsButtonPrune(std::string* a_buttons);
// Returns true if the text contains a button that OsButtonPrune has changed.
bool OsIsPruned(const std::string& a_buttons);
