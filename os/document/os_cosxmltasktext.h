// OsXmlTaskText: the text that a COsXmlTask writes.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "os/base/memory/os_cosmem.h"

// The first line of a task. Each of its three numbers has 20 digits, so that it can be changed
// later without moving the rest of the text.
struct OsXmlTaskEnvelope {
    static constexpr std::string_view ms_text = "<task bytes='####################"
                                                "' id='00000000000000000000"
                                                "' reply='00000000000000000000'>\n";
    static constexpr size_t ms_digits = 20;
    static constexpr size_t ms_bytesOffset = 13; // offset of the length in ms_text
    static constexpr size_t ms_idOffset = 39;    // offset of the id in ms_text
    static constexpr size_t ms_replyOffset = 68; // offset of the id of the task that is replied to

    static constexpr void WriteNumber(char* a_digits, uint64_t a_value)
    {
        for (size_t i = ms_digits; i-- > 0; a_value /= 10) {
            a_digits[i] = static_cast<char>('0' + a_value % 10);
        }
    }
};

// The text that a COsXmlTask writes. The functions work like the functions of COsXmlTask that have
// the same names.
class OsXmlTaskText {
public:
    OsXmlTaskText(size_t a_size, const char* a_name, bool a_isGrowing);

    void StartTask(int64_t a_id, int64_t a_replyId, const char* a_status);
    void FinalizeTask();
    void StartNonTask(const char* a_name, int a_depth);
    void FinalizeNonTask(const char* a_name);
    void StartCommand(const char* a_name, int a_depth);
    void FinalizeCommand(const char* a_name);

    void AddArgument(const char* a_name, const char* a_value, bool a_noIndent);
    void AddArgumentSafe(const char* a_name, const char* a_value);
    void AddArgumentCheck(const char* a_name, const char* a_value);
    void AddElementWithValue(const char* a_name, std::string_view a_value, bool a_noIndent);
    void AddStatus(const char* a_word);
    void AddPassThrough(const char* a_text, size_t a_length, int a_tabs);

    char* GetTaskBuffer() { return m_text.Get(); }
    size_t Size() const { return m_length; }
    bool IsError(bool a_clear);
    void Clear();

    int SetTaskBuffer(const char* a_text);
    void SetId(int64_t a_id);
    void SetReplyId(int64_t a_replyId);
    void SetBytes();

private:
    bool EnsureSpace(size_t a_byteCount);
    char* AppendUninitializedBytes(size_t a_byteCount);
    bool Append(std::string_view a_text);
    void AppendTagLine(int a_tabs, std::string_view a_openingBracket, const char* a_elementName);
    void AddElement(const char* a_name, std::string_view a_prefix, std::string_view a_value,
                    std::string_view a_suffix, bool a_noIndent);
    void AppendIndented(std::string_view a_text, int a_tabs);
    bool IsOpen();
    void SetNumber(size_t a_position, uint64_t a_value);
    size_t FindAttributeValueOffset(std::string_view a_nameAndOpeningQuote) const;
    template <class... Args>
    void RecordError(const char* a_format, Args... a_args);

    const bool m_isGrowing;
    OsBuffer<char> m_text; // ends with a NUL
    size_t m_length = 0;
    size_t m_bytesOffset = 0; // offset of the number in m_text; 0: the text has no such number
    size_t m_idOffset = 0;
    size_t m_replyOffset = 0;
    int m_depth = 0;
    bool m_isOpen = false;
    bool m_isError = false;
};
