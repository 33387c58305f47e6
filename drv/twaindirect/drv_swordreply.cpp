#include "drv/twaindirect/drv_swordreply.h"

#include <algorithm>

#include "db/model/db_cfgtags.h"
#include "drv/twaindirect/drv_swordrun.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_jsonwriter.h"

static void AddError(OsJsonWriter& a_json, std::string_view a_action, const SwordError& a_error)
{
    a_json.WriteObject({}, [&] {
        a_json.WriteStringValue("action", a_action);
        a_json.WriteObject("results", [&] {
            a_json.WriteToken("success", "false");
            a_json.WriteStringValue("code", a_error.code);
            if (a_error.code == "invalidJson") {
                a_json.WriteInteger("characterOffset",
                                    static_cast<long long>(a_error.characterOffset));
            } else {
                a_json.WriteStringValue("jsonKey", a_error.key);
            }
        });
    });
}

// Adds a value to the reply: as a number if it consists of digits, as a constant such as true, or
// as a string. Leading zeros of numbers are removed.
static void AddValue(OsJsonWriter& a_json, const std::string& a_value)
{
    const bool isWord = a_value == "true" || a_value == "false" || a_value == "null";
    const bool isNumber =
        !a_value.empty() && a_value.find_first_not_of("0123456789") == std::string::npos;
    if (isNumber) {
        a_json.WriteToken(
            "value", a_value.substr(std::min(a_value.find_first_not_of('0'), a_value.size() - 1)));
    } else if (isWord) {
        a_json.WriteToken("value", a_value);
    } else {
        a_json.WriteStringValue("value", a_value);
    }
}

// Writes the parts of a TWAIN Direct task (a_nodes) that were applied successfully, with their
// children.
template <class Node>
static void AddAppliedNodes(OsJsonWriter& a_json, const std::vector<Node>& a_nodes)
{
    a_json.WriteArray(Node::ms_list, [&] {
        for (const Node& node : a_nodes) {
            if (node.status != SWORDSTATUS_SUCCESS) {
                continue;
            }
            a_json.WriteObject({}, [&] {
                if (node.IsDriverSpecific()) {
                    a_json.WriteStringValue("vendor", node.vendor);
                }
                if constexpr (std::is_same_v<Node, CSwordValue>) {
                    AddValue(a_json, node.word);
                } else {
                    if constexpr (!std::is_same_v<Node, CSwordStream>) {
                        a_json.WriteStringValue(Node::ms_word, node.word);
                    }
                    if constexpr (!std::is_same_v<Node, CSwordAttribute>) {
                        a_json.WriteStringValue("name", node.name);
                    }
                    AddAppliedNodes(a_json, node.children);
                }
            });
        }
    });
}

static void AddEncryptionReport(OsJsonWriter& a_json)
{
    const std::vector<SwordConfiguredEncryption> profiles = SwordReadEncryptionProfiles();
    a_json.WriteObject("encryptionReport", [&] {
        if (!profiles.empty()) {
            a_json.WriteArray("encryptionProfiles", [&] {
                for (const SwordConfiguredEncryption& profile : profiles) {
                    if (profile.profile.empty()) {
                        break;
                    }
                    a_json.WriteObject({}, [&] {
                        a_json.WriteStringValue("name", profile.name);
                        a_json.WriteStringValue("profile", profile.profile);
                    });
                }
            });
        }
        a_json.WriteArray("encryptionPublicKeys", [] {});
    });
}

static void AddActionResult(OsJsonWriter& a_json, const CSwordAction& a_action)
{
    if (!a_action.error.code.empty()) {
        AddError(a_json, a_action.word, a_action.error);
        return;
    }
    if (a_action.status != SWORDSTATUS_SUCCESS) {
        return;
    }
    a_json.WriteObject({}, [&] {
        if (a_action.word == "encryptionReport") {
            a_json.WriteStringValue("action", a_action.word);
            AddEncryptionReport(a_json);
            return;
        }
        if (a_action.IsDriverSpecific()) {
            a_json.WriteStringValue("vendor", a_action.vendor);
        }
        a_json.WriteStringValue("action", a_action.word);
        a_json.WriteObject("results", [&] { a_json.WriteToken("success", "true"); });
        if (a_action.word == "configure") {
            AddAppliedNodes(a_json, a_action.children);
        }
    });
}

std::string SwordCreateReply(const CSwordTask& a_task)
{
    if (a_task.error.code.empty() && a_task.actions.empty()) {
        return R"({"actions":[{"action":"","results":{"success":true}}]})";
    }
    OsJsonWriter json(
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_TWAIN_DIRECT_PACK_JSON, 0) != 0);
    json.WriteObject({}, [&] {
        json.WriteArray("actions", [&] {
            if (!a_task.error.code.empty()) {
                AddError(json, "", a_task.error);
                return;
            }
            for (const CSwordAction& action : a_task.actions) {
                AddActionResult(json, action);
            }
        });
    });
    return json.ReleaseText();
}
