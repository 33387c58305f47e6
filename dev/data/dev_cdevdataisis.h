// What the drivers of the system's older interface, ISIS, keep in files of their own.

#pragma once

#include <string>

// The name of this model's driver there; empty when it has none.
std::string DevIsisName();

// The folder of its settings, or below "Presets/" that of its presets; empty when there is none.
std::string DevIsisFolder(const std::string& a_place);

// The file that its settings are in, "setscan.ini"; empty on computers without that interface.
std::string DevIsisSetScanIni();

// The log that it writes outside of our folders; empty when there is none.
std::string DevIsisForeignLog();
