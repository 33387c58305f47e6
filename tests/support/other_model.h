// Tests for another scanner model: the library learns its own from the folder that it lies in.

#pragma once

// True when this is the model's library. Else the test that calls it runs once more, in a process
// with such a library, and has failed here when it fails there.
bool IsRunAs(const char* a_model);
