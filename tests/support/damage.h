// DamageText: changes a text at random, as a faulty disk, a bad cable or another program may do.

#pragma once

#include <random>
#include <string>

// Returns a_text with one to four random faults: bytes are missing, repeated or changed.
inline std::string DamageText(std::string a_text, std::minstd_rand& a_random)
{
    for (int faults = 1 + static_cast<int>(a_random() % 4); faults > 0 && !a_text.empty();
         --faults) {
        const size_t at = a_random() % a_text.size();
        const size_t count = a_random() % 200;
        switch (a_random() % 4) {
        case 0:
            a_text.resize(at);
            break;
        case 1:
            a_text.erase(at, count);
            break;
        case 2:
            a_text.insert(at, a_text.substr(a_random() % a_text.size(), count));
            break;
        default:
            a_text[at] = static_cast<char>(a_random());
        }
    }
    return a_text;
}
