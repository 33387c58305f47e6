// CSwordTask: reads a TWAIN Direct task from JSON. Each level is a list whose elements contain a
// word and the list of the next level. An element without a vendor or exception inherits that of
// its parent.

#include "drv/twaindirect/drv_swordtree.h"

#include <algorithm>
#include <type_traits>

#include "db/model/db_cfgtags.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_jsontext.h"
#include "os/document/os_jsontree.h"

// ---- Vendors

SwordVendorKind GetGuidOwner(std::string_view a_vendor)
{
    static constexpr std::string_view s_standard = "211a1e90-11e1-11e5-9493-1697f925ec7b";
    if (a_vendor.empty()) {
        return SwordVendorKind::STANDARD;
    }
    const std::string vendor = OsToLower(a_vendor);
    const auto isListed = [&vendor](unsigned a_tag) {
        const std::string names = OsToLower(COsCfg::GetText(DB_CFGSECTION_DSIDENTITY, a_tag));
        for (std::string_view rest = names; !rest.empty();) {
            if (OsStrPopToken(&rest, ',') == vendor) {
                return true;
            }
        }
        return false;
    };
    return vendor == s_standard || isListed(DB_CFGTAG_TWAIN_DIRECT_STANDARD_NAMES)
               ? SwordVendorKind::STANDARD
           : isListed(DB_CFGTAG_TWAIN_DIRECT_VENDOR_ID) ||
                   isListed(DB_CFGTAG_TWAIN_DIRECT_VENDOR_NAMES)
               ? SwordVendorKind::OWN
               : SwordVendorKind::OTHER;
}

// ---- Members

static const OsJsonProperty* FindMember(const OsJsonProperty& a_object, std::string_view a_name)
{
    if (a_object.type != OS_JSON_OBJECT) {
        return nullptr;
    }
    const OsJsonProperty* member = a_object.child;
    while (member != nullptr && member->Name() != a_name) {
        member = member->next;
    }
    return member;
}

static std::string GetStringMember(const OsJsonProperty& a_object, std::string_view a_name)
{
    const OsJsonProperty* const member = FindMember(a_object, a_name);
    return member == nullptr || member->type != OS_JSON_STRING ? std::string()
                                                               : OsJsonUnescape(member->Value());
}

// Shortens a word or name to the maximum length, without splitting a UTF-8 character.
static std::string TruncateWord(std::string a_text)
{
    static constexpr size_t s_maxLength = 63;
    if (a_text.size() > s_maxLength) {
        size_t end = s_maxLength;
        while (end > 0 && (static_cast<unsigned char>(a_text[end]) & 0xC0U) == 0x80U) {
            --end;
        }
        a_text.resize(end);
    }
    return a_text;
}

// Returns the value of a member as text. The member may be a string or a number, because "300" and
// 300 have the same meaning.
static std::string GetMemberAsText(const OsJsonProperty& a_object, std::string_view a_name)
{
    const OsJsonProperty* const member = FindMember(a_object, a_name);
    return member == nullptr                ? std::string()
           : member->type == OS_JSON_STRING ? OsJsonUnescape(member->Value())
                                            : std::string(member->Value());
}

// Unknown words have the same meaning as "ignore".
static SwordException ParseExceptionWord(std::string_view a_word)
{
    static constexpr struct {
        std::string_view word;
        SwordException exception;
    } s_words[] = {
        {"fail", SwordException::FAIL},
        {"nextAction", SwordException::NEXTACTION},
        {"nextStream", SwordException::NEXTSTREAM},
        {"nextEncryptionProfile", SwordException::NEXTENCRYPTIONPROFILE},
        {"@nextActionOrIgnore", SwordException::NEXTORIGNORE},
        {"@nextStreamOrIgnore", SwordException::NEXTORIGNORE},
        {"@nextEncryptionProfileOrIgnore", SwordException::NEXTORIGNORE},
    };
    const auto* const found =
        std::ranges::find(s_words, a_word, [](const auto& a_row) { return a_row.word; });
    return found == std::end(s_words) ? SwordException::IGNORE : found->exception;
}

// ---- Structure

// Returns the name of a member of a_object that belongs to another level of the task, or "" if
// there is none. For example, an action can have the members "action" and "streams", but not
// "sources".
static std::string_view FindMisplacedMember(const OsJsonProperty& a_object,
                                            std::string_view a_allowedWordName,
                                            std::string_view a_allowedListName)
{
    static constexpr std::string_view s_names[] = {
        CSwordAction::ms_list,      CSwordAction::ms_word,      CSwordStream::ms_list,
        CSwordStream::ms_word,      CSwordSource::ms_list,      CSwordSource::ms_word,
        CSwordPixelFormat::ms_list, CSwordPixelFormat::ms_word, CSwordAttribute::ms_list,
        CSwordAttribute::ms_word,   CSwordValue::ms_list,       CSwordValue::ms_word,
    };
    for (const std::string_view name : s_names) {
        if (name != a_allowedWordName && name != a_allowedListName &&
            FindMember(a_object, name) != nullptr) {
            OS_LOG_ERROR("topology violation: %s", std::string(name).c_str());
            return name;
        }
    }
    return {};
}

template <class Node>
constexpr std::string_view GetChildListName()
{
    if constexpr (requires(Node a_node) { a_node.children; }) {
        return decltype(Node::children)::value_type::ms_list;
    }
    return {};
}

// Reads a JSON array of a TWAIN Direct task, such as "streams", with all levels below. Returns
// false if the structure is invalid. *a_errorKey is then set to the path of the first invalid
// member.
template <class Node>
static bool ReadNodeList(const OsJsonProperty& a_parentJson, const SwordNode& a_parentNode,
                         std::vector<Node>* a_nodes, std::string* a_errorKey)
{
    static constexpr bool isProfile = std::is_same_v<Node, CSwordEncryptionProfile>;
    const OsJsonProperty* const list = FindMember(a_parentJson, Node::ms_list);
    if (list == nullptr) {
        return true;
    }
    const std::string path =
        (a_parentNode.key.empty() ? "" : a_parentNode.key + ".") + std::string(Node::ms_list);
    if (list->type != OS_JSON_ARRAY) {
        OS_LOG_ERROR("%s: topology violation: %s isn't an array", "Deserialize",
                     std::string(Node::ms_list).c_str());
        *a_errorKey = path;
        return false;
    }
    int index = -1;
    for (const OsJsonProperty* item = list->child; item != nullptr; item = item->next) {
        const std::string number = std::to_string(++index);
        const std::string vendor = GetStringMember(*item, "vendor");
        const std::string exception = GetStringMember(*item, "exception");
        Node node;
        node.vendor = vendor.empty() ? a_parentNode.vendor : vendor;
        node.owner = vendor.empty() ? a_parentNode.owner : GetGuidOwner(vendor);
        if (node.owner == SwordVendorKind::OTHER) {
            continue;
        }
        node.key = path + "[" + number + "]";
        node.exception = exception.empty() ? a_parentNode.exception : ParseExceptionWord(exception);
        node.name = TruncateWord(GetMemberAsText(*item, "name"));
        if (node.name.empty()) {
            node.name = (isProfile ? "encryptionProfile" : std::string(Node::ms_word)) + number;
        }
        node.word = TruncateWord(GetMemberAsText(*item, Node::ms_word));
        Node& added = a_nodes->emplace_back(std::move(node));
        if constexpr (!isProfile) {
            const std::string_view misplaced =
                FindMisplacedMember(*item, Node::ms_word, GetChildListName<Node>());
            if (!misplaced.empty()) {
                *a_errorKey = added.key + "." + std::string(misplaced);
                return false;
            }
        }
        if constexpr (std::is_same_v<Node, CSwordAction>) {
            if (added.word == "encryptionProfiles") {
                if (!ReadNodeList(*item, added, &added.encryptionProfiles, a_errorKey)) {
                    return false;
                }
                continue;
            }
            if (added.word == "encryptionReport") {
                continue;
            }
        }
        if constexpr (!GetChildListName<Node>().empty()) {
            if (!ReadNodeList(*item, added, &added.children, a_errorKey)) {
                return false;
            }
        }
    }
    return true;
}

// ---- Exceptions that depend on the next element

template <class Node>
static void SetExceptionIfUnspecified(Node& a_node, SwordException a_exception)
{
    if (a_node.exception == SwordException::NEXTORIGNORE) {
        a_node.exception = a_exception;
    }
    if constexpr (!GetChildListName<Node>().empty()) {
        for (auto& child : a_node.children) {
            SetExceptionIfUnspecified(child, a_exception);
        }
    }
}

static void SetUnspecifiedExceptions(std::vector<CSwordAction>& a_actions)
{
    for (CSwordAction& action : a_actions) {
        for (CSwordStream& stream : action.children) {
            SetExceptionIfUnspecified(stream, &stream == &action.children.back()
                                                  ? SwordException::IGNORE
                                                  : SwordException::NEXTSTREAM);
        }
        if (action.exception == SwordException::NEXTORIGNORE) {
            action.exception =
                &action == &a_actions.back() ? SwordException::IGNORE : SwordException::NEXTACTION;
        }
    }
}

bool CSwordTask::Read(const OsJsonProperty& a_root)
{
    std::string fault;
    if (!ReadNodeList(a_root, {}, &actions, &fault)) {
        if (actions.empty()) {
            error = {"invalidTask", fault};
        } else {
            actions.back().SetError("invalidTask", fault);
        }
        return false;
    }
    const std::string_view misplaced = actions.empty()
                                           ? std::string_view()
                                           : FindMisplacedMember(a_root, "", CSwordAction::ms_list);
    if (!misplaced.empty() &&
        GetGuidOwner(GetStringMember(a_root, "vendor")) != SwordVendorKind::OTHER) {
        error = {"invalidTask", std::string(misplaced)};
        return false;
    }
    SetUnspecifiedExceptions(actions);
    return true;
}
