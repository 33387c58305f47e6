// IsModelOrRerunTest: runs a test with the library of another scanner model. The library derives
// its model from the folder in which it is installed.

#pragma once

// Returns true if this process has loaded the library of a_model. Otherwise, runs the current test
// in a child process with that library, and returns false. The caller must then return.
//
// If the test fails in the child process, it also fails in this process.
bool IsModelOrRerunTest(const char* a_model);
