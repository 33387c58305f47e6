// CSwordTask: a TWAIN Direct task as a tree. Each part contains its values from the JSON text, and
// its status.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_types.h"

struct OsJsonProperty;
struct TwainDirectLookup;

// The status of a part of a TWAIN Direct task.
enum ESWORDSTATUS : int {
    SWORDSTATUS_SUCCESS = 1, // applied; the reply contains the part
    SWORDSTATUS_IGNORE = 2,  // skipped, as the task allows
    SWORDSTATUS_FAIL = 3,    // the task ends with an error
    SWORDSTATUS_NEXTACTION = 5,
    SWORDSTATUS_NEXTENCRYPTIONPROFILE = 6,
    SWORDSTATUS_NEXTSTREAM = 7,
    SWORDSTATUS_PARSED = 8,
    SWORDSTATUS_VALIDATED = 9, // supported by the scanner
};

// What to do if the scanner doesn't support a part of the TWAIN Direct task.
enum class SwordException {
    NEXTORIGNORE, // not specified: use the next alternative; if there is none, IGNORE
    IGNORE,
    FAIL,
    NEXTACTION,
    NEXTSTREAM,
    NEXTENCRYPTIONPROFILE,
};

// Who has defined the names and values in a part of the task.
enum class SwordVendorKind {
    STANDARD, // TWAIN Direct
    OWN,      // this driver
    OTHER,    // another vendor: the part is skipped, whatever it contains
};
// Returns who has defined the names and values in a part of the task. a_vendor is the "vendor"
// member of the part and may be empty.
SwordVendorKind GetGuidOwner(std::string_view a_vendor);

struct SwordError {
    std::string code; // such as "invalidTask"; empty: no error
    // The path of the invalid member, such as "actions[0].streams[1].sources". Empty if the code is
    // "invalidJson".
    std::string key;
    // The position of the error in the JSON text, if the code is "invalidJson".
    uint64_t characterOffset = 0;
};

// The base class for the parts of a TWAIN Direct task.
struct SwordNode {
    std::string key; // position in the task, such as "actions[0].streams[1]"
    std::string vendor;
    SwordVendorKind owner = SwordVendorKind::STANDARD;
    SwordException exception = SwordException::NEXTORIGNORE;
    ESWORDSTATUS status = SWORDSTATUS_PARSED;
    std::string name;
    std::string word; // the main value, such as "configure", "feeder", "rgb24" or "300"

    bool IsDriverSpecific() const { return owner == SwordVendorKind::OWN; }
};

// ---- The entries of the JSON arrays in a TWAIN Direct task. ms_list is the name of the array.
// ms_word is the name of the member whose value is in SwordNode::word.

struct CSwordValue : SwordNode {
    static constexpr std::string_view ms_list = "values", ms_word = "value";
    int number = 0; // value of the setting
};
struct CSwordAttribute : SwordNode {
    static constexpr std::string_view ms_list = "attributes", ms_word = "attribute";
    std::vector<CSwordValue> children;
    EDBID id = DB_ID_UNDEFINED; // the setting; DB_ID_UNDEFINED: nothing to set
    // The row in the table of TWAIN Direct attributes, or null for the driver's own attributes.
    const TwainDirectLookup* lookup = nullptr;
};
struct CSwordPixelFormat : SwordNode {
    static constexpr std::string_view ms_list = "pixelFormats", ms_word = "pixelFormat";
    std::vector<CSwordAttribute> children;
    int imageFormat = 0;
    bool isAny = false; // the scanner chooses the image type for each page
};
struct CSwordSource : SwordNode {
    static constexpr std::string_view ms_list = "sources", ms_word = "source";
    std::vector<CSwordPixelFormat> children;
    int paperSource = 0;
    int inputDocument = 0;
};
struct CSwordStream : SwordNode {
    static constexpr std::string_view ms_list = "streams", ms_word = "stream";
    std::vector<CSwordSource> children;
};
struct CSwordEncryptionProfile : SwordNode {
    static constexpr std::string_view ms_list = "encryptionProfiles", ms_word = "profile";
};
struct CSwordAction : SwordNode {
    static constexpr std::string_view ms_list = "actions", ms_word = "action";
    std::vector<CSwordStream> children;
    std::vector<CSwordEncryptionProfile> encryptionProfiles;
    SwordError error;

    // Stores an error code and the path of the invalid member (see SwordError), unless an error is
    // already stored.
    void SetError(std::string a_code, std::string a_key)
    {
        if (error.code.empty()) {
            error = {std::move(a_code), std::move(a_key)};
        }
    }
};

// A complete TWAIN Direct task.
struct CSwordTask {
    std::vector<CSwordAction> actions;
    SwordError error; // error that doesn't belong to an action

    // Reads a TWAIN Direct task from a JSON tree. Returns false if the structure of the task is
    // invalid. The error is then stored in this object or in its last action.
    bool Read(const OsJsonProperty& a_root);
};
