// What is behind a COsXml: its document, the cursor in it, and the template that it is walked
// against.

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
    static constexpr const char* ms_missing = "xml>>> m_posxmlimpl is null...";

    explicit COsXmlImpl(COsXml* a_owner) : m_owner(a_owner) {}

    EOSSTS Load(const char* a_text, size_t a_length);
    void Free();
    EOSXMLSTATE GetState() const { return m_state.load(std::memory_order_acquire); }
    void SetStateSkip();
    int GetAtomsInuse() const { return static_cast<int>(m_document.Atoms().Count()); }
    int SetAtomIncrement(int a_count) { return m_document.SetIncrement(a_count); }
    int SetDispatchAtomIncrement(int a_count);

    EOSSTS Rewind();
    EOSSTS Child();
    EOSSTS Sibling();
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
    OsXmlNode GetNode() const { return {m_document, m_loaded ? m_cursor[m_top] : nullptr}; }

    EOSSTS AddObject(const char* a_objectName, const char* a_className, void* a_object);
    EOSSTS LoadTemplate(const char* a_text, size_t a_length, void* a_module);
    EOSSTS Dispatch(void* a_argument);
    EOSSTS LoadAndDispatch(const char* a_text, size_t a_length, void* a_argument);
    EOSSTS FreeTemplate();

private:
    // Each logs its refusal.
    bool IsLoaded() const;
    bool IsHandlerRunning(const char* a_operation) const;
    // The element under the cursor: OS_STS_NOTHING in a document without elements.
    EOSSTS GetCurrent(const OsXmlAtom** a_element) const;
    EOSSTS Move(const OsXmlAtom* (OsXmlAtom::*a_step)() const);

    void CheckTaskLength(size_t a_length) const;
    // One copy of it in the walk over the children: most elements have none themselves.
    [[gnu::always_inline]] EOSSTS WalkElement(const OsXmlAtom& a_element,
                                              const OsXmlTemplateNode& a_node, int a_depth);
    EOSSTS WalkChildren(const OsXmlAtom& a_first, const OsXmlTemplateNode& a_parent, int a_depth);
    // Tells a parent of a child that is unknown or comes out of order.
    EOSSTS Report(const OsXmlHandler& a_handler, const OsXmlTemplateNode& a_parent,
                  const OsXmlAtom& a_child, int a_depth);
    EOSSTS Call(const OsXmlHandler& a_handler, const OsXmlAtom& a_element,
                OsXmlCallback& a_callback);

    COsXml* const m_owner;
    // The hand-over between a thread that loads and one that dispatches: written last.
    std::atomic<EOSXMLSTATE> m_state = OS_XMLSTATE_FREE;
    bool m_loaded = false;
    OsXmlDocument m_document;

    // The top entry is the current element. A handler finds a stack of its own, which begins at
    // its element, so whatever it does to the cursor ends with it.
    const OsXmlAtom* m_cursor[64] = {};
    int m_top = 0;
    int m_bottom = 0;

    std::vector<OsXmlObject> m_objects;
    std::unique_ptr<OsXmlTemplate> m_template;
    int m_templateIncrement = 256;
    void* m_argument = nullptr; // of the dispatch that runs
};
