// Parses a handler template, and finds the functions that it names.

#include "os/document/os_cosxmltemplate.h"

#include <bit>
#include <cstdlib>
#include <functional>

#include "os/file/os_cosfile.h"

namespace {

// Finds the functions that a template names, and the objects to which they belong. See
// COsXml::DispatchLoad.
class Binder {
public:
    Binder(const std::vector<OsXmlObject>& a_objects, void* a_module)
        : m_objects(a_objects), m_module(a_module)
    {
    }

    // Finds the functions that are named in the attributes of a template element, such as
    // enter='this.EnterScan'. Stores them in *a_node, and also the value of the attribute "user".
    EOSSTS Bind(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                OsXmlTemplateNode* a_node);

private:
    // Finds the object and the function that a_value names, such as "this.EnterScan". Stores both
    // in *a_handler.
    EOSSTS Bind(std::string_view a_value, OsXmlHandler* a_handler);
    // a_value is a number, or the name of a function. *a_user receives the number, or the address
    // of the function.
    EOSSTS Bind(std::string_view a_value, uintptr_t* a_user);
    const OsXmlObject* FindObject(std::string_view a_name) const;
    void* FindFunction(const std::string& a_name);

    // Returns true if a_text is a hexadecimal number. Instead of the name of an object or function,
    // a template can contain its address, such as 0x7f001234.
    static bool IsNumber(std::string_view a_text)
    {
        return a_text.starts_with("0x") || a_text.starts_with("0X");
    }
    // Converts a hexadecimal number. In the template, a '.' or a quote follows the number, and ends
    // the conversion.
    static uintptr_t Number(std::string_view a_text)
    {
        return static_cast<uintptr_t>(strtoull(a_text.data(), nullptr, 16));
    }

    const std::vector<OsXmlObject>& m_objects;
    void* const m_module;
    COsFile m_library;
};

const OsXmlObject* Binder::FindObject(std::string_view a_name) const
{
    if (m_objects.empty()) {
        OS_LOG_SEVERE("Must call DispatchAddObject first (null list)...");
        return nullptr;
    }
    for (const OsXmlObject& object : m_objects) {
        if (object.name == a_name) {
            return &object;
        }
    }
    OS_LOG_SEVERE("could not find <%.*s> in object list. Declare objects in DispatchAddObject() "
                  "before calling DispatchLoad()",
                  static_cast<int>(a_name.size()), a_name.data());
    return nullptr;
}

void* Binder::FindFunction(const std::string& a_name)
{
    void* function = m_library.SharedLibraryGetProc(a_name.c_str(), m_module, OS_FILEMANGLE_XML);
    if (function == nullptr) {
        OS_LOG_SEVERE("callback function <%s> evaluates to NULL", a_name.c_str());
    }
    return function;
}

EOSSTS Binder::Bind(std::string_view a_value, OsXmlHandler* a_handler)
{
    const size_t point = a_value.find('.');
    if (point == a_value.npos) {
        OS_LOG_SEVERE("callback property must be 'object.function'...");
        return OS_STS_FAILED;
    }
    const std::string_view object = a_value.substr(0, point);
    const std::string_view function = a_value.substr(point + 1);

    std::string prefix;
    if (IsNumber(object)) {
        a_handler->object = reinterpret_cast<void*>(Number(object));
        if (a_handler->object == nullptr) {
            OS_LOG_SEVERE("object <%.*s> evaluates to NULL ", static_cast<int>(object.size()),
                          object.data());
            return OS_STS_FAILED;
        }
    } else {
        const OsXmlObject* registered = FindObject(object);
        if (registered == nullptr) {
            return OS_STS_FAILED;
        }
        a_handler->object = registered->object;
        prefix = registered->className + "_";
    }

    void* address = IsNumber(function) ? reinterpret_cast<void*>(Number(function))
                                       : FindFunction(prefix + std::string(function));
    a_handler->function = reinterpret_cast<decltype(a_handler->function)>(address);
    return address == nullptr ? OS_STS_FAILED : OS_STS_SUCCESS;
}

EOSSTS Binder::Bind(std::string_view a_value, uintptr_t* a_user)
{
    if (IsNumber(a_value)) {
        *a_user = Number(a_value);
        return OS_STS_SUCCESS;
    }
    *a_user = reinterpret_cast<uintptr_t>(FindFunction(std::string(a_value)));
    return *a_user == 0 ? OS_STS_FAILED : OS_STS_SUCCESS;
}

EOSSTS Binder::Bind(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                    OsXmlTemplateNode* a_node)
{
    const std::pair<const char*, OsXmlHandler*> handlers[] = {
        {"enter", &a_node->enter},
        {"exit", &a_node->exit},
        {"unknown", &a_node->unknown},
        {"unordered", &a_node->unordered},
    };
    EOSSTS status = OS_STS_SUCCESS;
    for (const auto& [name, handler] : handlers) {
        const OsXmlAtom* value = a_document.FindAttribute(a_element, name);
        if (status == OS_STS_SUCCESS && value != nullptr) {
            status = Bind(a_document.Data(*value), handler);
        }
    }
    const OsXmlAtom* user = a_document.FindAttribute(a_element, "user");
    return status == OS_STS_SUCCESS && user != nullptr ? Bind(a_document.Data(*user), &a_node->user)
                                                       : status;
}

} // namespace

// Adds a_node after a_previous, the last child of a_parent.
static void AppendChild(OsXmlTemplateNode* a_parent, OsXmlTemplateNode* a_previous,
                        OsXmlTemplateNode* a_node)
{
    a_node->parent = a_parent;
    a_node->next = a_node;
    if (a_parent == nullptr) {
        return;
    }
    // An element uses the "unknown" and "unordered" functions of its parent unless it has its own.
    a_node->unknown = a_parent->unknown;
    a_node->unordered = a_parent->unordered;
    if (a_parent->firstChild == nullptr) {
        a_parent->firstChild = a_node;
    } else {
        a_node->next = a_parent->firstChild;
        a_previous->next = a_node;
    }
}

EOSSTS OsXmlTemplate::Load(const char* a_text, size_t a_length, int a_atomIncrement,
                           const std::vector<OsXmlObject>& a_objects, void* a_module)
{
    m_document.SetAtomIncrement(a_atomIncrement);
    const OsXmlAtoms& atoms = m_document.Atoms();
    if (m_document.Load(a_text, a_length) != OS_STS_SUCCESS || atoms.Count() == 0) {
        OS_LOG_SEVERE("DocumentLoad failed...");
        return OS_STS_FAILED;
    }

    Binder binder(a_objects, a_module);
    m_nodes.reserve(atoms.Count()); // the nodes point to each other, so they must not move
    m_index.resize(std::bit_ceil(size_t{2} * atoms.Count()));
    OsXmlTemplateNode* latest[OsXmlDocument::ms_maxDepth] = {}; // the last node added at each depth
    for (uint32_t index = 0; index < atoms[0].span; ++index) {
        const OsXmlAtom& atom = atoms[index];
        if (atom.type != OS_XML_TYPE_TAG) {
            continue;
        }
        OsXmlTemplateNode& node = m_nodes.emplace_back();
        node.name = m_document.NulTerminateName(atom);
        node.nameLength = atom.nameLength;
        AppendChild(atom.depth == 0 ? nullptr : latest[atom.depth - 1], latest[atom.depth], &node);
        latest[atom.depth] = &node;
        AddToIndex(&node);
        if (binder.Bind(m_document, atom, &node) != OS_STS_SUCCESS) {
            return OS_STS_FAILED;
        }
    }
    return OS_STS_SUCCESS;
}

// Returns the position in m_index of the first child of a_parent that has this name. If there is
// none, returns the position where it would be inserted.
size_t OsXmlTemplate::FindIndexEntry(const OsXmlTemplateNode* a_parent,
                                     std::string_view a_name) const
{
    const size_t mask = m_index.size() - 1;
    const size_t parent = reinterpret_cast<uintptr_t>(a_parent) / sizeof(OsXmlTemplateNode);
    size_t slot = std::hash<std::string_view>()(a_name) + parent;
    while (m_index[slot &= mask] != nullptr &&
           (m_index[slot]->parent != a_parent || !m_index[slot]->HasName(a_name))) {
        ++slot;
    }
    return slot;
}

void OsXmlTemplate::AddToIndex(OsXmlTemplateNode* a_node)
{
    OsXmlTemplateNode** place =
        &m_index[FindIndexEntry(a_node->parent, {a_node->name, a_node->nameLength})];
    while (*place != nullptr) {
        place = &(*place)->sameName;
    }
    *place = a_node;
}

const OsXmlTemplateNode* OsXmlTemplate::FindNextOrFirstSibling(const OsXmlTemplateNode* a_node,
                                                               std::string_view a_name) const
{
    const OsXmlTemplateNode* first = m_index[FindIndexEntry(a_node->parent, a_name)];
    for (const OsXmlTemplateNode* node = first; node != nullptr; node = node->sameName) {
        if (node > a_node) {
            return node;
        }
    }
    return first;
}
