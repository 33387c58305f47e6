// COsXmlTask: writes XML documents, above all tasks and replies.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"

class COsXmlTaskImpl;

// Writes a task, a reply or another XML document. To write a task, call StartTask, then the
// functions for its commands and arguments, then FinalizeTask. Afterwards, IsError returns true if
// one of the calls has failed.
class OS_EXPORT COsXmlTask {
public:
    // Creates a writer with a buffer of at least a_size bytes. If a_bufferName isn't null or empty,
    // every thread that uses the object has its own buffer. The name itself only appears in the
    // log.
    COsXmlTask(const char* a_bufferName, size_t a_size);
    // Like the constructor above, but if a_isGrowing is true, the buffer grows when it is full.
    // Otherwise, text that doesn't fit is an error.
    COsXmlTask(const char* a_bufferName, size_t a_size, bool a_isGrowing);
    ~COsXmlTask();

    // Starts a new task with the id a_id, and discards the previous text. a_replyId is the id of
    // the task that is replied to, or 0. If a_status isn't null, the task begins with a
    // <reportstatus> element that contains this status.
    void StartTask(int64_t a_id, int64_t a_replyId, const char* a_status);
    // Writes the end tag. Then writes the length of the task into the start tag.
    void FinalizeTask();
    // Starts a document without a <task> element, and discards the previous text. a_name is the
    // root element, and a_depth the number of tabs before it.
    void StartNonTask(const char* a_name, int a_depth);
    // Ends the document that StartNonTask has started.
    void FinalizeNonTask(const char* a_name);

    // Starts an element that contains other elements. a_depth is 1 directly in the <task> element,
    // and increases by 1 with each enclosing element.
    void StartCommand(const char* a_name, int a_depth);
    // Ends an element that StartCommand has started.
    void FinalizeCommand(const char* a_name);

    // Adds an element that contains a value. The value is written unchanged, so use AddArgumentSafe
    // or AddArgumentCheck if it may contain markup. If a_noIndent is true, no tabs are written
    // before the element.
    void AddArgument(const char* a_name, const char* a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, int a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, unsigned a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, long a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, unsigned long a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, long long a_value, bool a_noIndent = false);
    void AddArgument(const char* a_name, unsigned long long a_value, bool a_noIndent = false);
    void AddArgumentDouble(const char* a_name, double a_value, bool a_noIndent = false);
    void AddArgumentHexPtr(const char* a_name, const void* a_pointer);
    void AddArgumentSafe(const char* a_name, const char* a_value); // value is in a CDATA section
    // Like AddArgument, but puts the value in a CDATA section if it contains <, > or &.
    void AddArgumentCheck(const char* a_name, const char* a_value);
    // Adds a <reportstatus> element with the status a_word.
    void AddStatus(const char* a_word);
    // Adds a_text, which must already be XML. a_length is the length of the text, or 0 if the text
    // ends with a NUL.
    //
    // If a_tabs is 0, the lines are copied unchanged, but a newline at the start of the text is
    // removed. Otherwise, a_tabs - 1 tabs are added before each line. A tab at the end of the text
    // is always removed.
    void AddPassThrough(const char* a_text, size_t a_length, int a_tabs);

    // Returns the text, which is valid until the object is changed or deleted.
    char* GetTaskBuffer();
    size_t Size() const;
    // Returns true if an error has occurred while the current text was written. If a_clear is true,
    // also resets the error.
    bool IsError(bool a_clear);
    void Clear();

    // Replaces the text by a_text, a complete task. Returns 0 on success, and 1 on failure.
    int SetTaskBuffer(const char* a_text);
    // Changes the id of the task.
    void SetId(int64_t a_id);
    // Marks this text as the reply to the task with the id a_replyId.
    void SetReplyId(int64_t a_replyId);
    // Writes the length of the text into the <task> tag. Call this after changing the text in the
    // buffer.
    void SetBytes();
    // Returns the id of a_task, or 0 if it has none.
    static int64_t GetTaskId(const char* a_task);

    // Returns a constant reply that contains only the status "success".
    static const char* ReportStatusSuccess();
    static const char* ReportStatusFail();         // reply with the status "fail"
    static const char* ReportStatusBusy();         // reply with the status "busy"
    static const char* ReportStatusDisconnected(); // reply with the status "disconnected"
    static const char* ReportStatusNotavailable(); // reply with the status "notavailable"
    static const char* ReportStatusNotowner();     // reply with the status "notowner"

    // Turns a_reply, the reply of another library such as a device library, into a reply of this
    // library to a_request. Increments *a_counter, which becomes the id of the new reply. Writes
    // the new reply to a_writer, and returns its text.
    //
    // If a_reply is null or empty, or doesn't fit into a_writer, returns a reply with the status
    // "fail". If a_reply has no </task> tag, returns a_reply itself.
    static const char* FixReplyTaskAttributes(const char* a_request, const char* a_reply,
                                              COsXmlTask* a_writer, int* a_counter);
    // Like FixReplyTaskAttributes, but changes a_reply in place. a_reply must begin with a <task>
    // tag that a COsXmlTask has written.
    static void FixDestroyReplyTaskAttributes(const char* a_request, char* a_reply, int* a_counter);

private:
    OsPtr<COsXmlTaskImpl> m_impl;
};
