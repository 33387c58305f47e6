// What other programs see of the library: its exported functions, and the facades of its services.

#pragma once

// Everything else is hidden, so that two models in one host never work in each other's objects.
#define OS_EXPORT __attribute__((visibility("default")))
