// COsXmlImpl: the implementation of COsXml. Contains the document, its cursor, and the handler
// template.

#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltemplate.h"
#include "os/document/os_xmlnode.h"

class COsXmlImpl {
public:
    static constexpr const char* ms_noImplMessage = "xml>>> m_posxmlimpl is null...";

    explicit COsXmlImpl(COsXml* a_owner) : m_owner(a_owner) {}

    EOSSTS Load(const char* a_text, size_t a_length);
    void Free();
    EOSXMLSTATE GetState() const { return m_state.load(std::memory_order_acquire); }
    void SetStateSkip();
    int GetAtomsInuse() const { return static_cast<int>(m_document.Atoms().Count()); }
    int SetAtomIncrement(int a_count) { return m_document.SetAtomIncrement(a_count); }
    int SetDispatchAtomIncrement(int a_count);

    EOSSTS Rewind();
    EOSSTS Child();
    EOSSTS NextSibling();
    EOSSTS Push();
    EOSSTS Pop();
    int GetDepth() const;
    EOSSTS GetName(char* a_buffer, int a_size) const;
    EOSSTS GetContent(char* a_buffer, int a_size, bool a_keepCdata) const;
    EOSSTS GetContentLocation(int* a_offset, int* a_length) const;
    EOSSTS GetProperty(const char* a_name, char* a_buffer, int a_size) const;
    OsXmlProperty* GetProperties() const;
    EOSSTS GetDocumentProperty(const char* a_name, char* a_buffer, int a_size) const;
    OsXmlProperty* GetDocumentProperties() const;
    int GetTaskPropertyLong(const char* a_name, int a_atom) const;
    OsXmlNode GetNode() const
    {
        return {m_document, m_isDocumentLoaded ? m_cursor[m_top] : nullptr};
    }

    EOSSTS AddObject(const char* a_objectName, const char* a_className, void* a_object);
    EOSSTS LoadTemplate(const char* a_text, size_t a_length, void* a_module);
    EOSSTS Dispatch(void* a_argument);
    EOSSTS LoadAndDispatch(const char* a_text, size_t a_length, void* a_argument);
    EOSSTS FreeTemplate();

private:
    bool IsDocumentLoaded() const; // logs an error if no document is loaded
    // Returns true and logs an error if Dispatch is running. The error names a_operation, the
    // function that can't be called during Dispatch.
    bool IsHandlerRunning(const char* a_operation) const;
    // *a_element receives the element at the cursor. Returns OS_STS_NOTHING if the document has no
    // elements.
    EOSSTS GetCurrent(const OsXmlAtom** a_element) const;
    EOSSTS Move(const OsXmlAtom* (OsXmlAtom::*a_step)() const);

    void CheckTaskLength(size_t a_length) const;
    // Calls the handler functions for an element and its children. Always inlined into
    // CallHandlersForSiblings, so that elements without children, which are the most frequent, need
    // no further function call.
    [[gnu::always_inline]] EOSSTS CallHandlersForElement(const OsXmlAtom& a_element,
                                                         const OsXmlTemplateNode& a_node,
                                                         int a_depth);
    EOSSTS CallHandlersForSiblings(const OsXmlAtom& a_firstSibling,
                                   const OsXmlTemplateNode& a_parent, int a_depth);
    // Calls a_handler for a child of a_parent that is unknown, or in a different order than in the
    // template.
    EOSSTS CallHandlerForUnexpectedChild(const OsXmlHandler& a_handler,
                                         const OsXmlTemplateNode& a_parent,
                                         const OsXmlAtom& a_child, int a_depth);
    EOSSTS CallHandler(const OsXmlHandler& a_handler, const OsXmlAtom& a_element,
                       OsXmlCallback& a_callback);

    COsXml* const m_owner;
    // Written after the document has been loaded, so that another thread can use the document as
    // soon as it reads OS_XMLSTATE_LOADED.
    std::atomic<EOSXMLSTATE> m_state = OS_XMLSTATE_FREE;
    bool m_isDocumentLoaded = false;
    OsXmlDocument m_document;

    // The stack of cursor positions. m_cursor[m_top] is the current element, and the entries before
    // it were saved by Push. The handlers that Dispatch calls can't remove the entries before
    // m_bottom.
    const OsXmlAtom* m_cursor[64] = {};
    int m_top = 0;
    int m_bottom = 0;

    std::vector<OsXmlObject> m_objects;
    std::unique_ptr<OsXmlTemplate> m_template;
    int m_templateIncrement = 256;
    void* m_argument = nullptr; // the argument of the Dispatch call that is running
};
