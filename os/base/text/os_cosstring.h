// COsString, string functions that never write beyond the end of the destination.

#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "os/base/os_export.h"
#include "os/base/os_global.h"
#include "os/base/os_status.h"

// A GUID. Exported functions use this structure, so its layout must not change.
struct GUID {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    uint8_t data4[8];
};

// Static functions for strings. SStr and SMbs functions work on char strings, SWcs functions on
// wide strings. All sizes include the terminating NUL.
//
// If the result doesn't fit into the destination, an error is logged. Functions that copy or append
// text don't change the destination in this case. Functions that format text cut it, and return -1.
class OS_EXPORT COsString {
public:
    static char* SStrCpy(char* a_dst, size_t a_size, const char* a_src); // null on failure
    static void SStrCat(char* a_dst, size_t a_size, const char* a_src);
    // Copies at most a_count characters. Like strncpy, adds no NUL if a_src has a_count or more
    // characters. a_size is the size of a_dst.
    static void SStrNcpy(char* a_dst, size_t a_size, const char* a_src, size_t a_count);
    static void SStrNcat(char* a_dst, size_t a_size, const char* a_src, size_t a_count);
    static void SWcsCpy(wchar_t* a_dst, size_t a_size, const wchar_t* a_src);
    static void SWcsCat(wchar_t* a_dst, size_t a_size, const wchar_t* a_src);
    static void SWcsNcpy(wchar_t* a_dst, size_t a_size, const wchar_t* a_src, size_t a_count);
    static void SWcsNcat(wchar_t* a_dst, size_t a_size, const wchar_t* a_src, size_t a_count);
    static void SMbsCpy(char* a_dst, size_t a_size, const char* a_src);
    static void SMbsCat(char* a_dst, size_t a_size, const char* a_src);
    static void SMbsNcpy(char* a_dst, size_t a_size, const char* a_src, size_t a_count);
    static void SMbsNcat(char* a_dst, size_t a_size, const char* a_src, size_t a_count);

    // Formats text like printf. Returns the length of the text. Returns -1 if the text was cut, if
    // a_dst or a_format is null, or if a_size is 0.
    static int SStrPrintf(char* a_dst, size_t a_size, const char* a_format, ...)
        __attribute__((format(printf, 3, 4)));
    // Does the same as SStrPrintf.
    static int SMbsPrintf(char* a_dst, size_t a_size, const char* a_format, ...)
        __attribute__((format(printf, 3, 4)));
    // Like SStrPrintf, but with the arguments as a va_list.
    static int SStrVprintf(char* a_dst, size_t a_size, const char* a_format, va_list a_args)
        __attribute__((format(printf, 3, 0)));
    // Like SStrPrintf, but appends the text to the string in a_dst, and returns the length of the
    // complete string.
    static int SStrCatf(char* a_dst, size_t a_size, const char* a_format, ...)
        __attribute__((format(printf, 3, 4)));
    // Like SStrPrintf, but for wide strings.
    static int SWcsPrintf(wchar_t* a_dst, size_t a_size, const wchar_t* a_format, ...);

    // Writes a number as text and returns a_dst. a_radix must be 10 or 16. If the number doesn't
    // fit, cuts it without logging an error.
    static char* SStrFromNum(int32_t a_value, char* a_dst, size_t a_size, int a_radix);
    // Like SStrFromNum, but for 64-bit numbers.
    static char* SStrFromNum64(int64_t a_value, char* a_dst, size_t a_size, int a_radix);
    // Does the same as SStrFromNum.
    static char* SMbsFromNum(int32_t a_value, char* a_dst, size_t a_size, int a_radix);
    // Writes a pointer as hexadecimal digits without a prefix, filled with zeros to the full width.
    // Returns the number of digits, or 0 if they don't fit.
    static int PtrToStr(char* a_dst, int a_size, const void* a_pointer);
    // Reads a hexadecimal number, with or without "0x". The number ends at the first character that
    // isn't a hexadecimal digit.
    static uint32_t StrToFastHex(const char* a_text);
    // Like StrToFastHex, but for numbers with the size of a pointer.
    static uintptr_t StrToFastHexIntPtr(const char* a_text);
    // Like StrToFastHex, but for 64-bit numbers.
    static uint64_t StrToFastHex64(const char* a_text);
    // Like StrToFastHex, but reads at most a_count digits.
    static uint32_t StrToHex(const char* a_text, size_t a_count);
    // Like StrToHex, but for numbers with the size of a pointer.
    static uintptr_t StrToHexIntPtr(const char* a_text, size_t a_count);
    // Returns whether a_text contains only digits.
    static bool IsNum(const char* a_text);

    // Searches for a_needle in the first a_count characters of a_text. Returns null if a_needle
    // isn't found.
    static const char* StrNstr(const char* a_text, const char* a_needle, size_t a_count,
                               bool a_caseless);
    // Searches for a_needle in a_text, ignoring case. Returns null if a_needle isn't found.
    static const char* StrIstr(const char* a_text, const char* a_needle);
    // Returns 0 if a_text matches a_pattern, in which "*" stands for any text and "?" for any
    // character.
    static int StrWildCmp(const char* a_pattern, const char* a_text);
    static bool StrStartsWith(const char* a_text, const char* a_prefix, bool a_caseless);
    static bool StrEndsWith(const char* a_text, const char* a_suffix, bool a_caseless);
    // Returns the position of the first whitespace character, or the end of a_text if there is
    // none.
    static const char* StrFirstWhitespace(const char* a_text);
    // Returns the position of the first character that isn't whitespace, or the end of a_text.
    static const char* StrFirstNonWhitespace(const char* a_text);
    // Returns the length of the string in a_buffer, or -1 if there is no NUL in the first a_max
    // characters.
    static int SStrLen(const char* a_buffer, size_t a_max);
    static int SUtf8Len(const char* a_text); // number of characters

    // Splits a string like strtok_r.
    static char* SStrTok(char* a_text, const char* a_delimiters, char** a_save);
    // Splits a wide string like wcstok.
    static wchar_t* SWcsTok(wchar_t* a_text, const wchar_t* a_delimiters, wchar_t** a_save);
    // Copies a_src without the whitespace at its start and end.
    static void SStrTrim(char* a_dst, size_t a_size, const char* a_src);
    // Replaces the first occurrence of a_find in a_buffer, or all occurrences if a_all is true.
    // Returns OS_STS_NOTAVAILABLE if a_buffer doesn't contain a_find.
    static EOSSTS SStrReplace(char* a_buffer, size_t a_size, const char* a_find,
                              const char* a_replacement, bool a_all);
    // Returns a copy of a_src with a_extra additional bytes, or null if OsMemAlloc fails. The
    // caller frees the copy with OsMemFree.
    static char* StrDup(const char* a_src, const char* a_file, int a_line, size_t a_extra = 0);

    // Writes a GUID as text with 36 characters, or with 38 characters if a_braces is true.
    static bool StrFromGuid(char* a_dst, size_t a_size, const GUID* a_guid, bool a_braces);
    // Reads a GUID from text in the form that StrFromGuid writes. Returns false if a_text is
    // invalid.
    static bool StrToGuid(GUID* a_guid, const char* a_text, bool a_braces);
    // Creates a random GUID, and writes it to a_dst as text and to *a_guid. a_dst or a_guid may be
    // null.
    static bool StrCreateGuid(char* a_dst, size_t a_size, GUID* a_guid, bool a_braces);
    // Splits a version, such as "3.2" or "03020000", into its numbers. Missing numbers become 0.
    static EOSSTS StrConvertVersionToFields(const char* a_text, int* a_major, int* a_minor,
                                            int* a_patch, int* a_build);
    // Writes a version as text. If a_dotted is true, the text is "3.2.1.4", or shorter if the last
    // numbers are 0, such as "3.2". Otherwise the text is "03020104".
    static int StrConvertVersionFromFields(char* a_dst, size_t a_size, bool a_dotted, int a_major,
                                           int a_minor, int a_patch, int a_build);
    // Converts the version a_text to the form "3.2" if a_dotted is true, otherwise to the form
    // "03020000".
    static void StrConvertVersion(char* a_dst, size_t a_size, bool a_dotted, const char* a_text);
    // Writes the SHA-256 hash of the data as 64 hexadecimal digits.
    static EOSSTS EncryptSHA256(char* a_dst, size_t a_size, const void* a_data, size_t a_length);

    // Reads a line from standard input. If the line doesn't fit, the next call returns its rest.
    // Returns null at the end of the input. If the last line has no line break, the function also
    // returns null for this line, but a_buffer contains the text.
    static char* SStrGet(char* a_buffer, size_t a_size);
    // Returns whether standard input can be read without waiting. If a_characters isn't empty, the
    // next character must also be one of these. Doesn't detect input that is already in the buffer
    // of stdin. a_flag has no effect.
    static bool SStrIsPendingStdin(const char* a_characters, int a_flag);
    static void StrConvertCToPascal(char*, size_t) {}
    static void StrConvertPascalToC(char*, size_t) {}
    // Not implemented: always fails.
    static int Encrypt(unsigned char* a_out, int* a_outLength, const char* a_text,
                       const char* a_key, int a_number);
    // Not implemented: always fails.
    static int Decrypt(char* a_out, int* a_outLength, const unsigned char* a_bytes, int a_count,
                       const char* a_key, int a_number);
};

OS_GLOBAL(COsString, g_posstring);

// Copies as much of a_src as fits, and always adds a NUL. If a_src is too long, returns false, but
// doesn't log an error.
bool OsStrCopyOrTruncate(char* a_dst, size_t a_size, std::string_view a_src);

// Returns the part of a list before the first separator, or the complete list if there is no
// separator. Removes this part and the separator from *a_list.
std::string_view OsStrPopToken(std::string_view* a_list, char a_separator);

// Returns a 64-bit hash, with which changes of a text can be detected. To hash a text in pieces,
// pass the result for the preceding pieces as a_previousHash.
uint64_t OsHashString(std::string_view a_text, uint64_t a_previousHash = 0xcbf29ce484222325);
