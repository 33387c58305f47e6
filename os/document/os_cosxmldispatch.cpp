// The functions of COsXml that call handler functions for the elements of a document. A template
// names the handler functions for each element.

#include "os/document/os_cosxmlimpl.h"

// Walks a document and a template side by side and calls the handlers that the template names.
// Objects have to be added before LoadTemplate, which hands them to the new template; Dispatch
// then needs both a template and a loaded document. CallHandlersForElement and
// CallHandlersForSiblings call each other to descend through the tree, and each handler call goes
// through CallHandler, which first places the cursor on the element. The first status other than
// success ends the walk and is returned. m_bottom, m_top and m_argument belong to the innermost
// running dispatch and are restored when it ends.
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
    // Only the pointer to the object is kept, so the object must outlive the dispatches that use
    // it.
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
    // The old template goes first, so after a failed load there is none, and Dispatch refuses to
    // run. The added objects stay available for another attempt.
    m_template.reset();
    auto loaded = std::make_unique<OsXmlTemplate>();
    const EOSSTS status = loaded->Load(a_text, a_length, m_templateIncrement, m_objects, a_module);
    if (status == OS_STS_SUCCESS) {
        m_template = std::move(loaded);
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

// Calls the handler functions for an element and for all elements inside it. Stops when a handler
// function doesn't return OS_STS_SUCCESS.
inline EOSSTS COsXmlImpl::CallHandlersForElement(const OsXmlAtom& a_element,
                                                 const OsXmlTemplateNode& a_node, int a_depth)
{
    // Has to live until the function returns, because the enter and exit handlers both receive a
    // pointer to its text.
    const OsXmlTerminatedContent content(m_document, a_element);
    OsXmlCallback callback = {.object = nullptr,
                              .xml = m_owner,
                              .depth = a_depth,
                              .name = a_node.name,
                              .content = content.Text(),
                              .user = a_node.user,
                              .argument = m_argument};
    EOSSTS status = CallHandler(a_node.enter, a_element, callback);
    const OsXmlAtom* child = a_element.FirstChild();
    if (status == OS_STS_SUCCESS && child != nullptr) {
        status = CallHandlersForSiblings(*child, a_node, a_depth + 1);
    }
    // The exit handler is skipped if the enter handler or anything inside the element has failed,
    // so handlers can't count on it for cleanup.
    return status == OS_STS_SUCCESS ? CallHandler(a_node.exit, a_element, callback) : status;
}

// Calls the handler functions for the element a_firstSibling and the siblings after it.
EOSSTS COsXmlImpl::CallHandlersForSiblings(const OsXmlAtom& a_firstSibling,
                                           const OsXmlTemplateNode& a_parent, int a_depth)
{
    // The template element that the next child should match.
    const OsXmlTemplateNode* candidate = a_parent.firstChild;
    EOSSTS status = OS_STS_SUCCESS;
    for (const OsXmlAtom* child = &a_firstSibling; child != nullptr && status == OS_STS_SUCCESS;
         child = child->NextSibling()) {
        const OsXmlTemplateNode* match =
            candidate == nullptr ? nullptr : m_template->Find(candidate, m_document.Name(*child));
        if (match == nullptr) {
            status = CallHandlerForUnexpectedChild(a_parent.unknown, a_parent, *child, a_depth);
        } else {
            // The child was found, but not at the expected place. The handler of the parent is
            // told first, and if it returns success, the child is processed as usual.
            if (match != candidate) {
                status =
                    CallHandlerForUnexpectedChild(a_parent.unordered, a_parent, *child, a_depth);
            }
            if (status == OS_STS_SUCCESS) {
                status = CallHandlersForElement(*child, *match, a_depth);
            }
            candidate = match;
        }
        // An unknown child also uses up a place in the template. With a, b, c in the template and
        // a, x, c in the document, x is compared with b, the candidate moves on to c, and c then
        // counts as in order.
        candidate = candidate == nullptr ? nullptr : candidate->next;
    }
    return status;
}

EOSSTS COsXmlImpl::CallHandlerForUnexpectedChild(const OsXmlHandler& a_handler,
                                                 const OsXmlTemplateNode& a_parent,
                                                 const OsXmlAtom& a_child, int a_depth)
{
    if (a_handler.function == nullptr) {
        return OS_STS_SUCCESS;
    }
    // The handler expects a string that ends with a NUL, so the name is copied. The user value
    // comes from the parent, because the handler belongs to the parent's template element.
    const std::string name(m_document.Name(a_child));
    const OsXmlTerminatedContent content(m_document, a_child);
    OsXmlCallback callback = {.object = nullptr,
                              .xml = m_owner,
                              .depth = a_depth,
                              .name = name.c_str(),
                              .content = content.Text(),
                              .user = a_parent.user,
                              .argument = m_argument};
    return CallHandler(a_handler, a_child, callback);
}

inline EOSSTS COsXmlImpl::CallHandler(const OsXmlHandler& a_handler, const OsXmlAtom& a_element,
                                      OsXmlCallback& a_callback)
{
    if (a_handler.function == nullptr) {
        return OS_STS_SUCCESS;
    }
    a_callback.object = a_handler.object;
    // Discards whatever an earlier handler did to the cursor, including positions that it saved
    // and didn't restore.
    m_top = m_bottom;
    m_cursor[m_top] = &a_element;
    const EOSSTS status = a_handler.function(&a_callback);
    // The handler may have removed the document. In this case, no other handlers can be called.
    return status == OS_STS_SUCCESS && !m_isDocumentLoaded ? OS_STS_FAILED : status;
}

EOSSTS COsXmlImpl::Dispatch(void* a_argument)
{
    if (m_template == nullptr || GetState() != OS_XMLSTATE_LOADED) {
        OS_LOG_SEVERE("Must call DispatchLoad first...");
        return OS_STS_FAILED;
    }
    // Gives the handlers an entry of their own, so that the caller's position isn't overwritten.
    // Success also guarantees that the current element isn't null, which the dereference below
    // needs.
    if (const EOSSTS status = Push(); status != OS_STS_SUCCESS) {
        return status;
    }
    // Restores the cursor and m_argument when Dispatch returns, even if a handler throws an
    // exception. Handlers can therefore call Dispatch themselves.
    struct Walk {
        COsXmlImpl& xml;
        // From index 0, Push has made m_top 1, so m_bottom becomes 1 and the outer value 0 is
        // kept. A dispatch started by a handler then works at index 2 and keeps 1.
        const int outerBottom = std::exchange(xml.m_bottom, xml.m_top);
        void* const outerArgument;
        ~Walk()
        {
            // Goes back to the entry below the one that Push added, wherever the handlers have
            // left m_top.
            xml.m_top = xml.m_bottom - 1;
            xml.m_bottom = outerBottom;
            xml.m_argument = outerArgument;
        }
    };
    const Walk walk{.xml = *this, .outerArgument = std::exchange(m_argument, a_argument)};
    const OsXmlAtom& element = *m_cursor[m_top];
    const OsXmlTemplateNode& root = m_template->Root();
    // If the names differ, only the unknown handler of the template's root is called. Without such
    // a handler, the result is success although nothing was called.
    return root.HasName(m_document.Name(element))
               ? CallHandlersForElement(element, root, 0)
               : CallHandlerForUnexpectedChild(root.unknown, root, element, 0);
}

// Logs a message if the length in the <task> tag is wrong. The task is processed nevertheless,
// because its text may have been changed after the length was written.
void COsXmlImpl::CheckTaskLength(size_t a_length) const
{
    const OsXmlAtoms& atoms = m_document.Atoms();
    if (!OsLogIsEnabled(OS_LOGFLAG_DEBUG) || atoms.Count() == 0 ||
        m_document.Name(atoms[0]) != "task") {
        return;
    }
    const int bytes = GetTaskPropertyLong("bytes", 1);
    // The results aren't needed; the calls are made for the messages that they log if an attribute
    // is missing or malformed.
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
        // Replaces the status of any failed load, including one refused because a handler is
        // running.
        return OS_STS_BADTASK;
    }
    CheckTaskLength(a_length);
    return Dispatch(a_argument);
}
