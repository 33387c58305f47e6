// The functions of COsString that convert versions, which are written as "3.2" or "03020000".

#include <algorithm>
#include <charconv>
#include <cstring>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"

namespace {

// Splits a version into four numbers and writes them back in dotted or plain form.
// StrConvertVersion joins both steps, so it can turn either form into the other. Missing fields
// count as 0.
constexpr size_t s_plainLength = 8; // length of a version like 03020000: four fields of two digits

int ParseNumber(std::string_view a_digits)
{
    int value = 0;
    // If there are no digits or the number doesn't fit into an int, from_chars leaves the value at
    // 0.
    std::from_chars(a_digits.data(), a_digits.data() + a_digits.size(), value);
    return value;
}

} // namespace

EOSSTS COsString::StrConvertVersionToFields(const char* a_text, int* a_major, int* a_minor,
                                            int* a_patch, int* a_build)
{
    int* const fields[] = {a_major, a_minor, a_patch, a_build};
    if (std::find(std::begin(fields), std::end(fields), nullptr) != std::end(fields)) {
        OS_LOG_ERROR("invalid argument");
        return OS_STS_FAILED;
    }
    for (int* field : fields) {
        *field = 0;
    }
    if (a_text == nullptr) {
        OS_LOG_ERROR("invalid argument");
        return OS_STS_FAILED;
    }
    std::string_view text = a_text;
    // The length alone isn't enough, because "10.20.30" also has eight characters; IsNum sends it
    // on to the dotted form. "03020000" gives 3, 2, 0 and 0.
    if (text.size() == s_plainLength && IsNum(a_text)) {
        for (int* field : fields) {
            *field = ParseNumber(text.substr(0, 2));
            text.remove_prefix(2);
        }
        return OS_STS_SUCCESS;
    }
    if (text.find_first_not_of("0123456789.") != std::string_view::npos) {
        OS_LOG_DEBUG("Non-numeric version...<%s>", a_text);
        return OS_STS_BADARGUMENT;
    }
    // Three dots separate four fields, so a further dot would start a field that has no place.
    if (std::count(text.begin(), text.end(), '.') > 3) {
        OS_LOG_DEBUG("More than 4 version fields...<%s>", a_text);
        return OS_STS_BADARGUMENT;
    }
    for (int* field : fields) {
        *field = ParseNumber(OsStrPopToken(&text, '.'));
    }
    return OS_STS_SUCCESS;
}

int COsString::StrConvertVersionFromFields(char* a_dst, size_t a_size, bool a_dotted, int a_major,
                                           int a_minor, int a_patch, int a_build)
{
    // Each field must be from 0 to 99 here, or the text won't have the eight digits that
    // StrConvertVersionToFields expects.
    if (!a_dotted) {
        return SStrPrintf(a_dst, a_size, "%02d%02d%02d%02d", a_major, a_minor, a_patch, a_build);
    }
    if (a_build != 0) {
        return SStrPrintf(a_dst, a_size, "%d.%d.%d.%d", a_major, a_minor, a_patch, a_build);
    }
    if (a_patch != 0) {
        return SStrPrintf(a_dst, a_size, "%d.%d.%d", a_major, a_minor, a_patch);
    }
    return SStrPrintf(a_dst, a_size, "%d.%d", a_major, a_minor);
}

void COsString::StrConvertVersion(char* a_dst, size_t a_size, bool a_dotted, const char* a_text)
{
    int fields[4] = {};
    const EOSSTS status =
        StrConvertVersionToFields(a_text, &fields[0], &fields[1], &fields[2], &fields[3]);
    // Text that can't be parsed is copied unchanged for dotted output. Plain output has to be
    // numeric, so it continues with the zeroed fields and gives "00000000".
    if (status != OS_STS_SUCCESS && a_dotted) {
        SStrCpy(a_dst, a_size, a_text);
        return;
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("version not supported, use v0...<%s>", OsStrOrDefault(a_text));
    }
    StrConvertVersionFromFields(a_dst, a_size, a_dotted, fields[0], fields[1], fields[2],
                                fields[3]);
}
