// COsXmlTask: writes the XML documents that the library sends, above all the task envelope.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"

class COsXmlTaskImpl;

// StartTask, then commands and arguments, then FinalizeTask. Any failure sets an error flag
// that stays: test IsError before sending.
class OS_EXPORT COsXmlTask {
public:
    // With a name each thread that writes through the object has a text of its own.
    COsXmlTask(const char* a_bufferName, size_t a_size);
    COsXmlTask(const char* a_bufferName, size_t a_size, bool a_isGrowing); // with what is written
    ~COsXmlTask();

    void StartTask(int64_t a_id, int64_t a_replyId, const char* a_status);
    void FinalizeTask();
    void StartNonTask(const char* a_name, int a_depth);
    void FinalizeNonTask(const char* a_name);

    void StartCommand(const char* a_name, int a_depth);
    void FinalizeCommand(const char* a_name);

    void AddArgument(const char* a_name, const char* a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, int a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, unsigned a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, long a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, unsigned long a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, long long a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, unsigned long long a_value, bool a_noIndent = false);
    void AddArgumentDouble(const char* a_name, double a_value, bool a_noIndent = false);
    void AddArgumentHexPtr(const char* a_name, const void* a_pointer);
    void AddArgumentSafe(const char* a_name, const char* a_value);  // inside CDATA
    void AddArgumentCheck(const char* a_name, const char* a_value); // there only if needed
    void AddStatus(const char* a_word);
    void AddPassThrough(const char* a_text, size_t a_length, int a_tabs);

    char* GetTaskBuffer();
    size_t Size() const;
    bool IsError(bool a_clear);
    void Clear();

    // For a finished task, or one that came from elsewhere.
    int SetTaskBuffer(const char* a_text);
    void SetId(int64_t a_id);
    void SetReplyId(int64_t a_replyId);
    void SetBytes();
    static int64_t GetTaskId(const char* a_task);

    static const char* ReportStatusSuccess();
    static const char* ReportStatusFail();
    static const char* ReportStatusBusy();
    static const char* ReportStatusDisconnected();
    static const char* ReportStatusNotavailable();
    static const char* ReportStatusNotowner();

    // The reply of a component as the library's own reply to a request.
    static const char* FixReplyTaskAttributes(const char* a_request, const char* a_reply,
                                              COsXmlTask* a_writer, int* a_counter);
    static void FixDestroyReplyTaskAttributes(const char* a_request, char* a_reply, int* a_counter);

private:
    OsPtr<COsXmlTaskImpl> m_impl;
};
