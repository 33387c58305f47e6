// OS_EXPORT, which marks the functions and classes that other programs can use.

#pragma once

// All other symbols are hidden. A host process may load the libraries of two scanner models. If
// their symbols were visible, one library could use the functions and variables of the other.
#define OS_EXPORT __attribute__((visibility("default")))
