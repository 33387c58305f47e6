// A handler template: which functions a COsXml calls for which elements.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"
#include "os/document/os_cosxmldocument.h"

struct OsXmlCallback;

// An object that the handlers of a template can name.
struct OsXmlObject {
    std::string name;
    std::string className;
    void* object;
};

struct OsXmlHandler {
    void* object = nullptr;
    EOSSTS (*function)(OsXmlCallback* a_callback) = nullptr; // null: nothing to call
};

// One element of a template.
struct OsXmlTemplateNode {
    const char* name = nullptr; // terminated
    uint32_t nameLength = 0;
    const OsXmlTemplateNode* parent = nullptr;
    OsXmlTemplateNode* firstChild = nullptr;
    OsXmlTemplateNode* next = nullptr;     // after the last sibling comes the first
    OsXmlTemplateNode* sameName = nullptr; // the next sibling of this name, or null
    OsXmlHandler enter;
    OsXmlHandler exit;
    OsXmlHandler unknown;   // for a child that the template doesn't name
    OsXmlHandler unordered; // for a child that comes in another order
    uintptr_t user = 0;     // handed to the handlers

    // The name lies in a document.
    bool HasName(std::string_view a_name) const
    {
        return nameLength == a_name.size() && OsXmlSameName(name, a_name.data(), nameLength);
    }
};

class OsXmlTemplate {
public:
    // Binds every handler to its function in a module.
    EOSSTS Load(const char* a_text, size_t a_length, int a_atomIncrement,
                const std::vector<OsXmlObject>& a_objects, void* a_module);

    const OsXmlTemplateNode& Root() const { return m_nodes.front(); }
    // The element of that name among a_candidate and its siblings, searched from there on; null
    // when there is none. The name lies in a document.
    const OsXmlTemplateNode* Find(const OsXmlTemplateNode* a_candidate,
                                  std::string_view a_name) const
    {
        return a_candidate->HasName(a_name) ? a_candidate : FindFurther(a_candidate, a_name);
    }

private:
    const OsXmlTemplateNode* FindFurther(const OsXmlTemplateNode* a_candidate,
                                         std::string_view a_name) const;
    void AddToIndex(OsXmlTemplateNode* a_node);
    size_t Slot(const OsXmlTemplateNode* a_parent, std::string_view a_name) const;

    OsXmlDocument m_document;
    std::vector<OsXmlTemplateNode> m_nodes; // in the order of the text
    std::vector<OsXmlTemplateNode*> m_index;
};
