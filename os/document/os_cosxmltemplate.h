// OsXmlTemplate: a handler template, which defines the functions that a COsXml calls for each
// element of a document.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"
#include "os/document/os_cosxmldocument.h"

struct OsXmlCallback;

// An object whose functions can be called for the elements of a document. See
// COsXml::DispatchAddObject.
struct OsXmlObject {
    std::string name;
    std::string className;
    void* object;
};

// A function that is called for an element of a document, and the object to which it belongs.
struct OsXmlHandler {
    void* object = nullptr;
    EOSSTS (*function)(OsXmlCallback* a_callback) = nullptr; // null: there is no handler
};

// An element of a template, with the functions that are called for this element in a document. See
// COsXml::DispatchLoad.
struct OsXmlTemplateNode {
    const char* name = nullptr; // ends with a NUL
    uint32_t nameLength = 0;
    const OsXmlTemplateNode* parent = nullptr;
    OsXmlTemplateNode* firstChild = nullptr;
    OsXmlTemplateNode* next = nullptr;     // the next sibling; for the last one, the first
    OsXmlTemplateNode* sameName = nullptr; // the next sibling with the same name, or null
    OsXmlHandler enter;
    OsXmlHandler exit;
    OsXmlHandler unknown;   // called for a child that the template doesn't contain
    OsXmlHandler unordered; // called for a child that isn't the next one in the template
    uintptr_t user = 0;     // passed to the handlers

    // Returns true if the element has the name a_name, which must point into the text of an
    // OsXmlDocument (see OsXmlIsSameName).
    bool HasName(std::string_view a_name) const
    {
        return nameLength == a_name.size() && OsXmlIsSameName(name, a_name.data(), nameLength);
    }
};

class OsXmlTemplate {
public:
    // Parses a template, and finds the functions that it names. a_objects are the objects to which
    // these functions can belong, and a_module is the handle of the library that contains the
    // functions. For a_atomIncrement, see COsXml::SetDispatchAtomIncrement.
    EOSSTS Load(const char* a_text, size_t a_length, int a_atomIncrement,
                const std::vector<OsXmlObject>& a_objects, void* a_module);

    const OsXmlTemplateNode& Root() const { return m_nodes.front(); }
    // Searches a_candidate and its siblings for an element with the name a_name, beginning with
    // a_candidate. Returns null if there is no such element. a_name must point into the text of an
    // OsXmlDocument (see OsXmlIsSameName).
    const OsXmlTemplateNode* Find(const OsXmlTemplateNode* a_candidate,
                                  std::string_view a_name) const
    {
        return a_candidate->HasName(a_name) ? a_candidate
                                            : FindNextOrFirstSibling(a_candidate, a_name);
    }

private:
    const OsXmlTemplateNode* FindNextOrFirstSibling(const OsXmlTemplateNode* a_node,
                                                    std::string_view a_name) const;
    void AddToIndex(OsXmlTemplateNode* a_node);
    size_t FindIndexEntry(const OsXmlTemplateNode* a_parent, std::string_view a_name) const;

    OsXmlDocument m_document;
    std::vector<OsXmlTemplateNode> m_nodes; // in the order of the text
    // A hash table that finds a child by its parent and its name. If several children have the same
    // name, the table contains the first one, and `sameName` leads to the others.
    std::vector<OsXmlTemplateNode*> m_index;
};
