// The programs that users have assigned to the buttons on a scanner's panel. For each model, the
// folder of the scanner service contains a file with an <ocpbuttons> document.

#pragma once

#include <string>

// Returns the path of the file that defines the buttons of a model.
std::string OsButtonFilePath(const std::string& a_model);

// Returns the content of the <button> element whose <buttonnumber> is a_buttonNumber, or an empty
// string if there is none.
std::string OsFindButtonXml(const std::string& a_buttonsXml, int a_buttonNumber);
// Returns the content of the <button> element for the button that the event a_eventXml names, or an
// empty string. Searches in the model's file (see OsButtonFilePath).
std::string OsFindButtonXmlInFile(const std::string& a_model, const std::string& a_eventXml);

// Clears each button whose <program> or <owner> is the path of a missing file. Only the number of
// the button remains. If no button that can start a program is left, returns false and doesn't
// change the text.
bool OsClearButtonsWithMissingFiles(std::string* a_buttonsXml);
// Returns true if a_buttonsXml contains a button that OsClearButtonsWithMissingFiles has cleared.
bool OsHasClearedButton(const std::string& a_buttonsXml);
