// The attributes of TWAIN Direct, and the settings and values to which they are converted.

#pragma once

#include <span>
#include <string_view>

#include "drv/twaindirect/drv_swordtree.h"

// A word in a TWAIN Direct task, and the value that the setting gets for this word.
struct SwordNamedValue {
    std::string_view word;
    int value;
};

// The attribute and camera for which a value is converted.
struct SwordConversionContext {
    const CSwordAttribute& attribute;
    EDBBIN camera;
    const CSwordValue* previousValue; // the previous value in the list; null for the first
};
// Converts a_value.word to a_value.number, the value for the setting. Returns false if the word
// isn't supported.
//
// The reply contains a_value.word. So if the word is a resolution such as "maximum", the function
// replaces the word by the number that was selected.
using SwordValueConverter = bool (*)(const SwordConversionContext& a_context, CSwordValue& a_value);

// A row in the table of TWAIN Direct attributes. If there is no `id`, the attribute is accepted but
// has no effect.
struct TwainDirectLookup {
    std::string_view name;
    EDBID id = DB_ID_UNDEFINED;
    std::span<const SwordNamedValue> words = {};
    SwordValueConverter converter = nullptr; // used instead of `words`
    EDBID requiredSwitch = DB_ID_UNDEFINED;  // setting that must be turned on, too
};

// Finds the setting for an attribute by the attribute's name (`word`), and stores the setting's ID
// in a_attribute.id. Returns false if the attribute is unknown.
bool SwordFindAttributeSetting(CSwordAttribute& a_attribute);
// Converts a value as described for SwordValueConverter.
bool SwordConvertValue(const SwordConversionContext& a_context, CSwordValue& a_value);
