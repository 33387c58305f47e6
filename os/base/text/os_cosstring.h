// COsString: bounded text. A copy that does not fit writes nothing and says so in the log;
// a formatted text is cut, and gives -1. Sizes count the NUL.

#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "os/base/os_export.h"
#include "os/base/os_global.h"
#include "os/base/os_status.h"

// 16 bytes, also in files; the fields in the byte order of the machine.
struct GUID {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    uint8_t data4[8];
};

class OS_EXPORT COsString {
public:
    static char* SStrCpy(char* a_dst, size_t a_size, const char* a_src); // null: nothing written
    static void SStrCat(char* a_dst, size_t a_size, const char* a_src);
    // As the standard limited copy: no NUL is added when n characters were copied.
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

    static int SStrPrintf(char* a_dst, size_t a_size, const char* a_format, ...)
        __attribute__((format(printf, 3, 4)));
    static int SMbsPrintf(char* a_dst, size_t a_size, const char* a_format, ...)
        __attribute__((format(printf, 3, 4)));
    static int SStrVprintf(char* a_dst, size_t a_size, const char* a_format, va_list a_args)
        __attribute__((format(printf, 3, 0)));
    static int SStrCatf(char* a_dst, size_t a_size, const char* a_format, ...)
        __attribute__((format(printf, 3, 4)));
    static int SWcsPrintf(wchar_t* a_dst, size_t a_size, const wchar_t* a_format, ...);

    static char* SStrFromNum(int32_t a_value, char* a_dst, size_t a_size, int a_radix);
    static char* SStrFromNum64(int64_t a_value, char* a_dst, size_t a_size, int a_radix);
    static char* SMbsFromNum(int32_t a_value, char* a_dst, size_t a_size, int a_radix);
    // Two hexadecimal digits for each byte of a pointer, zero-padded, without a prefix.
    static int PtrToStr(char* a_dst, int a_size, const void* a_pointer);
    static uint32_t StrToFastHex(const char* a_text);
    static uintptr_t StrToFastHexIntPtr(const char* a_text);
    static uint64_t StrToFastHex64(const char* a_text);
    static uint32_t StrToHex(const char* a_text, size_t a_count);
    static uintptr_t StrToHexIntPtr(const char* a_text, size_t a_count);
    static bool IsNum(const char* a_text);

    static const char* StrNstr(const char* a_text, const char* a_needle, size_t a_count,
                               bool a_caseless);
    static const char* StrIstr(const char* a_text, const char* a_needle);
    static int StrWildCmp(const char* a_pattern, const char* a_text); // 0 is a match
    static bool StrStartsWith(const char* a_text, const char* a_prefix, bool a_caseless);
    static bool StrEndsWith(const char* a_text, const char* a_suffix, bool a_caseless);
    static const char* StrFirstWhitespace(const char* a_text);
    static const char* StrFirstNonWhitespace(const char* a_text);
    static int SStrLen(const char* a_buffer, size_t a_max);
    static int SUtf8Len(const char* a_text); // characters, not bytes

    static char* SStrTok(char* a_text, const char* a_delimiters, char** a_save);
    static wchar_t* SWcsTok(wchar_t* a_text, const wchar_t* a_delimiters, wchar_t** a_save);
    static void SStrTrim(char* a_dst, size_t a_size, const char* a_src);
    static EOSSTS SStrReplace(char* a_buffer, size_t a_size, const char* a_find,
                              const char* a_replacement, bool a_all);
    // The copy is a tracked block, which the caller frees.
    static char* StrDup(const char* a_src, const char* a_file, int a_line, size_t a_extra = 0);

    static bool StrFromGuid(char* a_dst, size_t a_size, const GUID* a_guid, bool a_braces);
    static bool StrToGuid(GUID* a_guid, const char* a_text, bool a_braces);
    static bool StrCreateGuid(char* a_dst, size_t a_size, GUID* a_guid, bool a_braces);
    static EOSSTS StrConvertVersionToFields(const char* a_text, int* a_major, int* a_minor,
                                            int* a_patch, int* a_build);
    static int StrConvertVersionFromFields(char* a_dst, size_t a_size, bool a_dotted, int a_major,
                                           int a_minor, int a_patch, int a_build);
    static void StrConvertVersion(char* a_dst, size_t a_size, bool a_dotted, const char* a_text);
    static EOSSTS EncryptSHA256(char* a_dst, size_t a_size, const void* a_data, size_t a_length);

    static char* SStrGet(char* a_buffer, size_t a_size);
    static bool SStrIsPendingStdin(const char* a_characters, int a_flag);
    static void StrConvertCToPascal(char*, size_t) {}
    static void StrConvertPascalToC(char*, size_t) {}
    static int Encrypt(unsigned char* a_out, int* a_outLength, const char* a_text,
                       const char* a_key, int a_number);
    static int Decrypt(char* a_out, int* a_outLength, const unsigned char* a_bytes, int a_count,
                       const char* a_key, int a_number);
};

OS_GLOBAL(COsString, g_posstring);

// Copies what fits, always terminated, without a word in the log: for texts of the outside
// world that may be longer than the field that takes them. Gives false when it cut.
bool OsStrCut(char* a_dst, size_t a_size, std::string_view a_src);

// Takes the first part off a list, with the separator behind it.
std::string_view OsStrTake(std::string_view* a_list, char a_separator);

// Tells whether a text has changed: a 64-bit hash, equal for equal bytes. One that comes in pieces
// gives the hash of those before with each.
uint64_t OsStrHash(std::string_view a_text, uint64_t a_before = 0xcbf29ce484222325);
