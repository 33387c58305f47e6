// The settings of TWAIN Direct, and what their values mean to the scanner.

#pragma once

#include <span>
#include <string_view>

#include "drv/twaindirect/drv_swordtree.h"

struct SwordWord {
    std::string_view word;
    int value;
};

// What a value is asked for: an attribute's, in images of that camera.
struct SwordWish {
    const CSwordAttribute& attribute;
    EDBBIN camera;
    const CSwordValue* before; // the value before it in the list; null for the first
};
// Gives the capability's number, and may say the value in other words. False when it can't be had.
using SwordHandler = bool (*)(const SwordWish& a_wish, CSwordValue& a_value);

// An attribute without a capability is understood, but there is nothing to set.
struct TwainDirectLookup {
    std::string_view name;
    EDBID id = DB_ID_UNDEFINED;
    std::span<const SwordWord> words = {};
    SwordHandler handler = nullptr;       // where words aren't enough
    EDBID needsEnabled = DB_ID_UNDEFINED; // a switch without which it does nothing
};

// Finds the capability that it means.
bool SwordFindAttribute(CSwordAttribute& a_attribute);
bool SwordConvert(const SwordWish& a_wish, CSwordValue& a_value);
