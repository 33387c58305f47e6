// What differs between two readings of pnp.list.

#pragma once

#include <string>
#include <vector>

// A <device> that is there whole.
bool OsIsPnpEntry(const std::string& a_text);
// The entry without its events and its end.
std::string OsPnpDevicePart(const std::string& a_entry);

// A <pnpchange> with the devices that came, went, or had their buttons pressed; empty when there
// are none. a_reported remembers, by slot, what was told. Without a_isAll only flatbeds are told
// of, as a <resource>.
std::string OsPnpChange(const std::vector<std::string>& a_before,
                        const std::vector<std::string>& a_now, std::vector<bool>* a_reported,
                        bool a_isAll);
