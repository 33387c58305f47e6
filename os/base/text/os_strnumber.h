// OsStrToNumber, which reads numbers that users or other programs have written.

#pragma once

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>
#include <utility>

// Converts a decimal number to an integer. The number may have a sign, spaces around it, and
// decimals, which are ignored. Returns nothing if a_text isn't a number or the value doesn't fit
// into Number.
template <class Number>
std::optional<Number> OsStrToNumber(std::string_view a_text)
{
    constexpr std::string_view digits = "0123456789";
    a_text.remove_prefix(std::min(a_text.find_first_not_of(' '), a_text.size()));
    a_text.remove_suffix(a_text.size() - 1 - a_text.find_last_not_of(' '));
    const bool isNegative = a_text.starts_with('-');
    if (isNegative || a_text.starts_with('+')) {
        a_text.remove_prefix(1);
    }
    const std::string_view whole = a_text.substr(0, a_text.find('.'));
    const std::string_view decimals = a_text.substr(std::min(whole.size() + 1, a_text.size()));
    if ((whole.empty() && decimals.empty()) || whole.find_first_not_of(digits) != whole.npos ||
        decimals.find_first_not_of(digits) != decimals.npos) {
        return std::nullopt;
    }
    long long number = 0;
    const auto [end, error] = std::from_chars(whole.data(), whole.data() + whole.size(), number);
    number = isNegative ? -number : number;
    return error != std::errc::result_out_of_range && std::in_range<Number>(number)
               ? std::optional(static_cast<Number>(number))
               : std::nullopt;
}
