// A TWAIN Direct task as a tree: what its JSON says, and what has become of each part of it.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_types.h"

struct OsJsonProperty;
struct TwainDirectLookup;

enum ESWORDSTATUS : int {
    SWORDSTATUS_SUCCESS = 1, // applied: the reply tells of it
    SWORDSTATUS_IGNORE = 2,  // left out, as the task wants
    SWORDSTATUS_FAIL = 3,    // which ends the task
    SWORDSTATUS_NEXTACTION = 5,
    SWORDSTATUS_NEXTENCRYPTIONPROFILE = 6,
    SWORDSTATUS_NEXTSTREAM = 7,
    SWORDSTATUS_PARSED = 8,
    SWORDSTATUS_VALIDATED = 9, // it can be applied
};

// What the task wants done where something can't be had.
enum class SwordException {
    NEXTORIGNORE, // it says nothing: the next one, if there is one
    IGNORE,
    FAIL,
    NEXTACTION,
    NEXTSTREAM,
    NEXTENCRYPTIONPROFILE,
};

enum class SwordOwner {
    STANDARD, // its words are those of TWAIN Direct
    OWN,      // its words are the driver's
    OTHER,    // it isn't for us, and may hold anything
};
SwordOwner GetGuidOwner(std::string_view a_vendor);

struct SwordError {
    std::string code; // "invalidJson" has an offset, others a key; empty: there is none
    std::string key;
    uint64_t characterOffset = 0;
};

// What all parts have.
struct SwordNode {
    std::string key; // "actions[0].streams[1]"
    std::string vendor;
    SwordOwner owner = SwordOwner::STANDARD;
    SwordException exception = SwordException::NEXTORIGNORE;
    ESWORDSTATUS status = SWORDSTATUS_PARSED;
    std::string name;
    std::string word; // what it wants: "configure", "feeder", "rgb24", "resolution", "300"

    bool IsOwn() const { return owner == SwordOwner::OWN; }
};

// Each names the list in which it stands, and the member that has its word.
struct CSwordValue : SwordNode {
    static constexpr std::string_view ms_list = "values", ms_word = "value";
    int number = 0; // of the capability
};
struct CSwordAttribute : SwordNode {
    static constexpr std::string_view ms_list = "attributes", ms_word = "attribute";
    std::vector<CSwordValue> children;
    EDBID id = DB_ID_UNDEFINED; // none: there is nothing to set
    const TwainDirectLookup* lookup = nullptr;
};
struct CSwordPixelFormat : SwordNode {
    static constexpr std::string_view ms_list = "pixelFormats", ms_word = "pixelFormat";
    std::vector<CSwordAttribute> children;
    int imageFormat = 0;
    bool isAny = false; // the scanner finds out whether a page has colors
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

    // The first one counts.
    void SetError(std::string a_code, std::string a_key)
    {
        if (error.code.empty()) {
            error = {std::move(a_code), std::move(a_key)};
        }
    }
};

struct CSwordTask {
    std::vector<CSwordAction> actions;
    SwordError error; // of the task as a whole

    // False when it isn't built as a task is; an error then says where.
    bool Read(const OsJsonProperty& a_root);
};
