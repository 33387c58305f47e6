// COsXml: a parser for XML documents, with a cursor that reads the elements. COsXml can also call a
// handler function for each element of a document.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsXml;
class COsXmlImpl;
class OsXmlNode;

// The argument of the handler functions, which COsXml calls for the elements of a document. Don't
// rename this type or move it into a namespace, because the handler functions are found by symbol
// names that contain the name of this type.
struct OsXmlCallback {
    void* object;     // the object that was passed to DispatchAddObject
    COsXml* xml;      // the document; its cursor is at the current element
    int depth;        // 0 for the element at which Dispatch has started
    const char* name; // name of the current element; valid only during the call
    // Everything between the tags of the current element. CDATA markers are removed, unless the
    // element has child elements. Valid only during the call.
    const char* content;
    uintptr_t user; // attribute "user" of the template: a number, or the address of a function
    void* argument; // the argument that was passed to Dispatch
};

// Declares a member function that COsXml can call for an element of a document, and the static
// function that calls it. Write the body of the member function after the macro, or a semicolon if
// the body is elsewhere:
//     OS_XML_HANDLER(CDrvDispatch, EnterTask) { return OS_STS_SUCCESS; }
// The class must be at global scope, and its name must not contain '_'.
#define OS_XML_HANDLER(a_class, a_function)                                                        \
    __attribute__((used))                                                                          \
    OS_EXPORT static EOSSTS a_class##_##a_function(OsXmlCallback* a_callback)                      \
    {                                                                                              \
        return static_cast<a_class*>(a_callback->object)->a_function(a_callback);                  \
    }                                                                                              \
    EOSSTS a_function([[maybe_unused]] OsXmlCallback* a_callback)

// The state of a COsXml. For OS_XMLSTATE_SKIP, see COsXml::DocumentSetStateSkip.
enum EOSXMLSTATE : int { OS_XMLSTATE_FREE = 1, OS_XMLSTATE_LOADED = 2, OS_XMLSTATE_SKIP = 3 };

// An attribute. Names and values that are too long are cut off.
struct OsXmlProperty {
    char name[64];
    char value[256];
};

// An XML document. Attribute values must be in single quotes, and entities and comments aren't
// supported. Only one thread at a time may use an object, except for DocumentGetState.
class OS_EXPORT COsXml {
public:
    COsXml();
    ~COsXml();

    // Parses a copy of a_text, and moves the cursor to the root element. If the text can't be
    // parsed, the object contains no document afterwards, not even the previous one.
    EOSSTS DocumentLoad(const char* a_text);
    EOSSTS DocumentLoad(const char* a_text, size_t a_length);
    // Removes the document, but keeps the memory for the next one.
    void DocumentFree();
    // Returns OS_XMLSTATE_LOADED if a document is loaded. Any thread may call this function, for
    // example to wait until another thread has loaded a document.
    EOSXMLSTATE DocumentGetState() const;
    // Makes DocumentGetState return OS_XMLSTATE_SKIP until a document is loaded or DocumentFree is
    // called. Has no other effect. Call this only if no document is loaded.
    void DocumentSetStateSkip();
    // Returns the number of elements and attributes in the document.
    int GetAtomsInuse() const;
    // Sets the minimum number of elements and attributes by which the memory for documents grows.
    // Values below 256 are ignored. Returns the previous number.
    int SetAtomIncrement(int a_count);
    // Sets the minimum number of elements and attributes by which the memory for a template grows
    // (see DispatchLoad). Values below 256 are ignored. Returns the previous number.
    int SetDispatchAtomIncrement(int a_count);

    // The Node functions move the cursor, or read the element at the cursor. They return
    // OS_STS_NOTHING if a move isn't possible, and OS_STS_NOROOM if a buffer is too small.

    EOSSTS NodeRewind();      // moves the cursor to the root element
    EOSSTS NodeChild();       // moves the cursor to the first child
    EOSSTS NodeSibling();     // moves the cursor to the next sibling
    EOSSTS NodePush();        // saves the position of the cursor
    EOSSTS NodePop();         // restores the last saved position
    int NodeGetDepth() const; // 0 for the root element
    // Copies the name of the element at the cursor to a_buffer.
    EOSSTS NodeGetName(char* a_buffer, int a_size) const;
    // Copies everything between the tags of the element at the cursor to a_buffer. If the content
    // is a CDATA section, a_keepCdata decides whether the copy includes the CDATA markers.
    EOSSTS NodeGetContent(char* a_buffer, int a_size, bool a_keepCdata) const;
    // Returns the position and the length of the content of the element at the cursor. The position
    // refers to the text that was passed to DocumentLoad.
    EOSSTS NodeGetContentLocation(int* a_offset, int* a_length) const;
    // Copies the value of an attribute of the element at the cursor to a_buffer. Returns
    // OS_STS_FAILED if the element doesn't have this attribute.
    EOSSTS NodeGetProperty(const char* a_name, char* a_buffer, int a_size) const;
    // Returns the attributes of the element at the cursor, but not more than 64. The last entry of
    // the array has an empty name. The caller must release the array with OsMemFree.
    OsXmlProperty* NodeGetProperty() const;
    // Copies the value of an attribute of the XML declaration to a_buffer. To get the version, pass
    // "xml version" as a_name.
    EOSSTS DocumentGetProperty(const char* a_name, char* a_buffer, int a_size) const;
    // Returns all attributes of the XML declaration, in an array like that of NodeGetProperty.
    OsXmlProperty* DocumentGetProperty() const;
    // Returns the number in an attribute of the <task> element, but at most INT_MAX. a_atom is the
    // position of the attribute, starting with 1. Returns -1 if the attribute at this position
    // isn't called a_name or doesn't have 20 digits.
    int GetTaskPropertyLong(const char* a_name, int a_atom) const;
    // Returns the element at the cursor. It is valid until the document is removed or replaced.
    OsXmlNode NodeGet() const;

    // The following functions call handler functions for the elements of a document. Add the
    // objects that have the handler functions, load a template, then dispatch any number of
    // documents. A handler function can't load another document or template into the same COsXml.

    // Adds an object whose functions can be called for the elements of a document. a_objectName is
    // the name of the object in the template (see DispatchLoad), such as "this". a_className is the
    // name of its class.
    EOSSTS DispatchAddObject(const char* a_objectName, const char* a_className, void* a_object);
    // Loads a template, which names the handler functions for each element. A template is an XML
    // text with the same elements as the documents, such as:
    //     <task enter='this.EnterTask' exit='this.ExitTask' unknown='this.ReportUnknown'>
    //         <scan enter='this.EnterScan'/>
    //     </task>
    // "this" is the name of an object that DispatchAddObject has added. "enter" and "exit" are
    // called at the start and the end of the element. "unknown" is called for a child that the
    // template doesn't contain, but not for the elements inside it.
    //
    // "unordered" is called for a child that isn't the next one in the template. For example, if
    // the template contains <a/><b/><c/>, "unordered" is called for <c> in <a/><c/>.
    //
    // Each element of the template inherits "unknown" and "unordered" from its parent, unless it
    // has its own.
    //
    // If the handler functions aren't in this library, call an overload with a_module, the handle
    // of their library.
    EOSSTS DispatchLoad(const char* a_template);
    EOSSTS DispatchLoad(const char* a_template, size_t a_length);
    EOSSTS DispatchLoad(const char* a_template, void* a_module);
    EOSSTS DispatchLoad(const char* a_template, size_t a_length, void* a_module);
    // Calls the functions that the template names for the element at the cursor and for everything
    // in it. a_argument is passed to these functions. Stops when a function returns an error, and
    // returns this error.
    EOSSTS Dispatch(void* a_argument);
    // Loads a document, and calls the functions that the template names for its elements (see
    // Dispatch). Returns OS_STS_BADTASK if the document can't be loaded.
    EOSSTS DocumentLoadAndDispatch(const char* a_text, void* a_argument);
    EOSSTS DocumentLoadAndDispatch(const char* a_text, size_t a_length, void* a_argument);
    // Removes the template that DispatchLoad has loaded, and the objects that DispatchAddObject has
    // added.
    EOSSTS DispatchFree();

    // The functions from GetContent to FindBlock search a text without parsing it, and use the
    // first match.

    // Copies the text between the strings a_start and a_end to a_out. Ignores a_end inside CDATA
    // sections. If a_stripCdata is true, removes CDATA markers, unless the text contains elements.
    // If a_size is 0, doesn't check whether the text fits into a_out.
    //
    // Returns 1 on success. If a_start or a_end isn't found, or if the text doesn't fit into a_out,
    // returns 0, and a_out is an empty string.
    //
    // a_out may be the same buffer as a_xml. In this case, CDATA markers are always removed, and
    // the function also returns 0 if the text is empty.
    static int GetContent(const char* a_xml, const char* a_start, const char* a_end, char* a_out,
                          size_t a_size, bool a_stripCdata);
    // Like the function above, but returns 1 if a_start or a_end isn't found.
    static int GetContent(const wchar_t* a_xml, const wchar_t* a_start, const wchar_t* a_end,
                          wchar_t* a_out, size_t a_size, bool a_stripCdata);
    // Replaces the text between the strings a_start and a_end by a_content. a_size is the size of
    // the buffer a_xml. Returns 1 on success, otherwise 0.
    static int ReplaceContent(char* a_xml, size_t a_size, const char* a_start, const char* a_end,
                              const char* a_content);
    // Returns true if the first a_limit bytes of a_xml contain a_word. A negative a_limit means the
    // complete text.
    static bool CheckForCommand(const char* a_xml, const char* a_word, int a_limit);
    // Returns true if the first a_limit bytes of a_xml contain both a_command and a_argument. A
    // negative a_limit means the complete text.
    static bool CheckForCommandAndArgument(const char* a_xml, const char* a_command,
                                           const char* a_argument, int a_limit);
    // Reads the attribute "id" of the <task> element at the start of a_xml. Returns false if the
    // attribute is missing.
    static bool GetTaskPropertyId(const char* a_xml, uint64_t* a_value);
    // Like GetTaskPropertyId, but reads the attribute "reply".
    static bool GetTaskPropertyReply(const char* a_xml, uint64_t* a_value);
    // Like GetTaskPropertyId, but reads the attribute "bytes".
    static bool GetTaskPropertyBytes(const char* a_xml, uint64_t* a_value);
    // Finds an element of a list by one of its values. This example finds the <device> in
    // <devicelist> whose <model> is "tav100":
    //     FindBlock(&block, &length, xml, "devicelist", "device", "model", "tav100", nullptr)
    // *a_block points to the start tag of the element inside a_xml, and *a_length is the length of
    // the element with its tags. Returns OS_STS_NOTHING if the list has no such element.
    // a_secondKeyTag is ignored.
    static EOSSTS FindBlock(const char** a_block, size_t* a_length, const char* a_xml,
                            const char* a_listTag, const char* a_itemTag, const char* a_keyTag,
                            const char* a_key, const char* a_secondKeyTag);

    // Converts an XML text to a compact format for the scan history. Attributes are lost. The
    // caller must release *a_out with OsMemFree.
    //
    // a_dictionary contains frequent names and values. Each of them ends with a NUL, and the last
    // one is an empty string. a_dictionary may be null.
    static bool Pack(unsigned char** a_out, unsigned* a_outLength, const char* a_xml,
                     const char* a_dictionary);
    // Converts the result of Pack back to an XML text, with a_indent tabs before the root element.
    // a_dictionary must be the same as for Pack. The caller must release *a_out with OsMemFree.
    static bool Unpack(char** a_out, const unsigned char* a_packed, unsigned a_length,
                       const char* a_dictionary, int a_indent);

private:
    friend class COsXmlImpl;
    OsPtr<COsXmlImpl> m_impl;
};
