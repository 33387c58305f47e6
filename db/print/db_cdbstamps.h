// CDbStamps: the graphics that can be stamped into images, as files in two folders: those that
// come with the model, and the user's.

#pragma once

#include <string>
#include <vector>

#include "db/model/db_types.h"
#include "os/file/os_filestate.h"

class CDbEnum;

// Graphics of the model are never deleted; a mark beside the user's hides them.
class CDbStamps {
public:
    bool IsStampGraphicSizeValid(const char* a_path); // a PNG that isn't too large
    // The path stands in <stampgraphicfilename>. An added graphic is copied and selected.
    EDBSTS StampGraphicAdd(const char* a_xml);
    EDBSTS StampGraphicDelete(const char* a_xml);
    // Brings back the model's own; true when there was one to bring back.
    bool StampGraphicRestore(bool a_isOnlyAsking, bool a_isWithoutConfig, bool a_isWithoutRefresh);

    // The capability's list are the paths of the graphics.
    void BuildListFromFolderContents(CDbEnum* a_datum);
    int CountFolderContents();

private:
    struct Seen {
        std::string path;
        OsFileState state;
    };

    std::vector<std::string> List();
    bool See(const std::string& a_path); // whether it is there
    bool IsAsSeen() const;

    // What the last listing went by, and how many it found: they aren't looked through again until
    // something of it changes.
    std::vector<Seen> m_seen;
    bool m_isSettled = false; // no change can go unnoticed
    int m_count = 0;
};
