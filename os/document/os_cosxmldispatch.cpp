// The part of COsXml that walks a document against a template and calls the handlers.

#define OS_SOURCE "os_cosxml"

#include "os/document/os_cosxmlimpl.h"

int COsXmlImpl::SetDispatchAtomIncrement(int a_count)
{
    const int previous = m_templateIncrement;
    if (a_count > 255) {
        m_templateIncrement = a_count;
    }
    return previous;
}

EOSSTS COsXmlImpl::AddObject(const char* a_objectName, const char* a_className, void* a_object)
{
    if (a_objectName == nullptr || *a_objectName == 0) {
        OS_LOG_SEVERE("a_szObjectName is null or empty...");
        return OS_STS_FAILED;
    }
    if (a_className == nullptr || *a_className == 0) {
        OS_LOG_SEVERE("a_szClassName is null or empty...");
        return OS_STS_FAILED;
    }
    if (a_object == nullptr) {
        OS_LOG_SEVERE("a_pvDispatchObj is null...");
        return OS_STS_FAILED;
    }
    m_objects.push_back({a_objectName, a_className, a_object});
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::LoadTemplate(const char* a_text, size_t a_length, void* a_module)
{
    if (a_text == nullptr) {
        OS_LOG_SEVERE("a_szTemplate is NULL...");
        return OS_STS_FAILED;
    }
    if (IsHandlerRunning("DispatchLoad")) {
        return OS_STS_FAILED;
    }
    m_template = std::make_unique<OsXmlTemplate>();
    const EOSSTS status =
        m_template->Load(a_text, a_length, m_templateIncrement, m_objects, a_module);
    if (status != OS_STS_SUCCESS) {
        m_template.reset();
    }
    return status;
}

EOSSTS COsXmlImpl::FreeTemplate()
{
    if (IsHandlerRunning("DispatchFree")) {
        return OS_STS_FAILED;
    }
    m_template.reset();
    m_objects.clear();
    return OS_STS_SUCCESS;
}

// One walk over an element and everything in it. The first handler that doesn't succeed ends it.
class COsXmlImpl::Walk {
public:
    Walk(COsXmlImpl& a_xml, void* a_argument)
        : m_xml(a_xml), m_document(a_xml.m_document), m_template(*a_xml.m_template),
          m_argument(a_argument)
    {
    }

    EOSSTS Start(uint32_t a_element)
    {
        const OsXmlTemplateNode& root = m_template.Root();
        return m_template.Find(&root, Name(a_element)) == nullptr
                   ? Report(root.unknown, root, a_element, 0)
                   : Element(a_element, root, 0);
    }

private:
    std::string_view Name(uint32_t a_element) const
    {
        return m_document.Name(m_document.Atoms()[a_element]);
    }
    EOSSTS Element(uint32_t a_element, const OsXmlTemplateNode& a_node, int a_depth);
    EOSSTS Children(uint32_t a_first, const OsXmlTemplateNode& a_node, int a_depth);
    // Tells a parent of a child that is unknown or comes out of order.
    EOSSTS Report(const OsXmlHandler& a_handler, const OsXmlTemplateNode& a_parent,
                  uint32_t a_child, int a_depth);
    OsXmlCallback Callback(const OsXmlAtom& a_element, uintptr_t a_user, int a_depth) const;
    EOSSTS Call(const OsXmlHandler& a_handler, uint32_t a_element, OsXmlCallback& a_callback);

    COsXmlImpl& m_xml;
    OsXmlDocument& m_document;
    const OsXmlTemplate& m_template;
    void* const m_argument;
};

EOSSTS COsXmlImpl::Walk::Element(uint32_t a_element, const OsXmlTemplateNode& a_node, int a_depth)
{
    const OsXmlAtom& atom = m_document.Atoms()[a_element];
    const OsXmlTerminated terminated(m_document, atom);
    OsXmlCallback callback = Callback(atom, a_node.user, a_depth);
    EOSSTS status = Call(a_node.enter, a_element, callback);
    const uint32_t child = m_document.FirstChild(a_element);
    if (status == OS_STS_SUCCESS && child != OsXmlDocument::ms_none) {
        status = Children(child, a_node, a_depth + 1);
    }
    return status == OS_STS_SUCCESS ? Call(a_node.exit, a_element, callback) : status;
}

// A document in the order of the template finds each element where it looks first.
EOSSTS COsXmlImpl::Walk::Children(uint32_t a_first, const OsXmlTemplateNode& a_node, int a_depth)
{
    const OsXmlTemplateNode* candidate = a_node.firstChild;
    EOSSTS status = OS_STS_SUCCESS;
    for (uint32_t child = a_first; child != OsXmlDocument::ms_none && status == OS_STS_SUCCESS;
         child = m_document.Sibling(child)) {
        const OsXmlTemplateNode* match =
            candidate == nullptr ? nullptr : m_template.Find(candidate, Name(child));
        if (match == nullptr) {
            status = Report(a_node.unknown, a_node, child, a_depth);
        } else {
            if (match != candidate) {
                status = Report(a_node.unordered, a_node, child, a_depth);
            }
            if (status == OS_STS_SUCCESS) {
                status = Element(child, *match, a_depth);
            }
            candidate = match;
        }
        if (candidate != nullptr) {
            candidate = candidate->next;
        }
    }
    return status;
}

EOSSTS COsXmlImpl::Walk::Report(const OsXmlHandler& a_handler, const OsXmlTemplateNode& a_parent,
                                uint32_t a_child, int a_depth)
{
    const OsXmlAtom& atom = m_document.Atoms()[a_child];
    const OsXmlTerminated terminated(m_document, atom);
    OsXmlCallback callback = Callback(atom, a_parent.user, a_depth);
    return Call(a_handler, a_child, callback);
}

inline OsXmlCallback COsXmlImpl::Walk::Callback(const OsXmlAtom& a_element, uintptr_t a_user,
                                                int a_depth) const
{
    return {.object = nullptr,
            .xml = m_xml.m_owner,
            .depth = a_depth,
            .name = m_document.Name(a_element).data(),
            .content = m_document.Data(a_element).data(),
            .user = a_user,
            .argument = m_argument};
}

inline EOSSTS COsXmlImpl::Walk::Call(const OsXmlHandler& a_handler, uint32_t a_element,
                                     OsXmlCallback& a_callback)
{
    if (a_handler.function == nullptr) {
        return OS_STS_SUCCESS;
    }
    a_callback.object = a_handler.object;
    m_xml.m_top = m_xml.m_bottom;
    m_xml.m_cursor[m_xml.m_top] = a_element;
    const EOSSTS status = a_handler.function(&a_callback);
    // A handler may free the document; that ends the walk.
    return status == OS_STS_SUCCESS && !m_xml.m_loaded ? OS_STS_FAILED : status;
}

EOSSTS COsXmlImpl::Dispatch(void* a_argument)
{
    if (m_template == nullptr || GetState() != OS_XMLSTATE_LOADED) {
        OS_LOG_SEVERE("Must call DispatchLoad first...");
        return OS_STS_FAILED;
    }
    if (!m_loaded) {
        OS_LOG_SEVERE("Must call COsXmlImpl::DocumentLoad first...");
        return OS_STS_FAILED;
    }
    if (const EOSSTS status = Push(); status != OS_STS_SUCCESS) {
        return status;
    }
    const int outerBottom = std::exchange(m_bottom, m_top);
    const EOSSTS status = Walk(*this, a_argument).Start(m_cursor[m_top]);
    m_top = m_bottom - 1;
    m_bottom = outerBottom;
    return status;
}

// Only tells: a task that was changed on its way is still a task.
void COsXmlImpl::CheckTaskLength(size_t a_length) const
{
    const OsXmlAtoms& atoms = m_document.Atoms();
    if (!OsLogWants(OS_LOGFLAG_DEBUG) || atoms.Count() == 0 ||
        m_document.Name(atoms[0]) != "task") {
        return;
    }
    const int bytes = GetTaskPropertyLong("bytes", 1);
    GetTaskPropertyLong("id", 2);
    GetTaskPropertyLong("reply", 3);
    if (bytes >= 0 && static_cast<size_t>(bytes) != a_length) {
        OS_LOG_DEBUG("***INVALID XML TASK - 'bytes' does not match length %ld",
                     static_cast<long>(a_length));
    }
}

EOSSTS COsXmlImpl::LoadAndDispatch(const char* a_text, size_t a_length, void* a_argument)
{
    if (Load(a_text, a_length) != OS_STS_SUCCESS) {
        return OS_STS_BADTASK;
    }
    CheckTaskLength(a_length);
    return Dispatch(a_argument);
}
