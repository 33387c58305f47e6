// COsXml: reads the XML that the system itself writes: a document as a flat list of elements
// with a cursor, and the dispatcher that walks it against a template of handlers.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsXml;
class COsXmlImpl;
class OsXmlNode;

// What a handler receives. Handlers are found by symbol names that hold this type's name: it
// must stay a global struct.
struct OsXmlCallback {
    void* object;        // the registered object
    COsXml* xml;         // the document; its cursor stands on the element
    int depth;           // 0 is the element at which the dispatch started
    const char* name;    // valid during the call, as is the content
    const char* content; // everything between the tags, or the inside of a CDATA section
    uintptr_t user;      // from the template
    void* argument;      // from the caller of the dispatch
};

// A member function that a template can name. It is written once, here or behind a ';':
//     OS_XML_HANDLER(CDrvDispatchImpl, EnterTask) { return Begin(a_callback->content); }
// The class stands at global scope and has no '_' in its name.
#define OS_XML_HANDLER(a_class, a_function)                                                        \
    __attribute__((used))                                                                          \
    OS_EXPORT static EOSSTS a_class##_##a_function(OsXmlCallback* a_callback)                      \
    {                                                                                              \
        return static_cast<a_class*>(a_callback->object)->a_function(a_callback);                  \
    }                                                                                              \
    EOSSTS a_function([[maybe_unused]] OsXmlCallback* a_callback)

enum EOSXMLSTATE : int { OS_XMLSTATE_FREE = 1, OS_XMLSTATE_LOADED = 2, OS_XMLSTATE_SKIP = 3 };

struct OsXmlProperty {
    char name[64];
    char value[256];
};

class OS_EXPORT COsXml {
public:
    COsXml();
    ~COsXml();

    EOSSTS DocumentLoad(const char* a_text);
    EOSSTS DocumentLoad(const char* a_text, size_t a_length);
    void DocumentFree();
    // A hand-over between threads: a document that reads as loaded is complete.
    EOSXMLSTATE DocumentGetState() const;
    void DocumentSetStateSkip();
    int GetAtomsInuse() const;
    int SetAtomIncrement(int a_count);
    int SetDispatchAtomIncrement(int a_count);

    // The cursor. A move that fails leaves it where it was.
    EOSSTS NodeRewind();
    EOSSTS NodeChild();
    EOSSTS NodeSibling();
    EOSSTS NodePush();
    EOSSTS NodePop();
    int NodeGetDepth() const;
    EOSSTS NodeGetName(char* a_buffer, int a_size) const;
    EOSSTS NodeGetContent(char* a_buffer, int a_size, bool a_keepCdata) const;
    EOSSTS NodeGetContentLocation(int* a_offset, int* a_length) const;
    EOSSTS NodeGetProperty(const char* a_name, char* a_buffer, int a_size) const;
    OsXmlProperty* NodeGetProperty() const; // a tracked array, ended by an empty name
    EOSSTS DocumentGetProperty(const char* a_name, char* a_buffer, int a_size) const;
    OsXmlProperty* DocumentGetProperty() const;
    int GetTaskPropertyLong(const char* a_name, int a_atom) const;
    OsXmlNode NodeGet() const; // holds as long as the document

    // Dispatch: add the objects, load the template, then dispatch one document after another.
    // Only when the last handler has returned can another document or template be loaded.
    EOSSTS DispatchAddObject(const char* a_objectName, const char* a_className, void* a_object);
    EOSSTS DispatchLoad(const char* a_template);
    EOSSTS DispatchLoad(const char* a_template, size_t a_length);
    EOSSTS DispatchLoad(const char* a_template, void* a_module);
    EOSSTS DispatchLoad(const char* a_template, size_t a_length, void* a_module);
    EOSSTS Dispatch(void* a_argument);
    EOSSTS DocumentLoadAndDispatch(const char* a_text, void* a_argument);
    EOSSTS DocumentLoadAndDispatch(const char* a_text, size_t a_length, void* a_argument);
    EOSSTS DispatchFree();

    // Searches in raw text, without parsing. The first occurrence wins.
    static int GetContent(const char* a_xml, const char* a_start, const char* a_end, char* a_out,
                          size_t a_size, bool a_stripCdata);
    static int GetContent(const wchar_t* a_xml, const wchar_t* a_start, const wchar_t* a_end,
                          wchar_t* a_out, size_t a_size, bool a_stripCdata);
    static int ReplaceContent(char* a_xml, size_t a_size, const char* a_start, const char* a_end,
                              const char* a_content);
    static bool CheckForCommand(const char* a_xml, const char* a_word, int a_limit);
    static bool CheckForCommandAndArgument(const char* a_xml, const char* a_command,
                                           const char* a_argument, int a_limit);
    static bool GetTaskPropertyId(const char* a_xml, uint64_t* a_value);
    static bool GetTaskPropertyReply(const char* a_xml, uint64_t* a_value);
    static bool GetTaskPropertyBytes(const char* a_xml, uint64_t* a_value);
    static EOSSTS FindBlock(const char** a_block, size_t* a_length, const char* a_xml,
                            const char* a_listTag, const char* a_itemTag, const char* a_keyTag,
                            const char* a_key, const char* a_secondKeyTag);

    // The packed form in which the scan history keeps documents. Results are tracked blocks.
    static bool Pack(unsigned char** a_out, unsigned* a_outLength, const char* a_xml,
                     const char* a_dictionary);
    static bool Unpack(char** a_out, const unsigned char* a_packed, unsigned a_length,
                       const char* a_dictionary, int a_indent);

private:
    friend class COsXmlImpl;
    OsPtr<COsXmlImpl> m_impl;
};
