// CDbStamps: manages the graphics that can be stamped into images.

#pragma once

#include <string>
#include <vector>

#include "db/model/db_types.h"
#include "os/file/os_filestate.h"

class CDbEnum;

// Manages the graphics that can be stamped into images: those that were installed with the driver,
// and those that the user has added. Installed graphics aren't really deleted: another file marks
// them as deleted.
class CDbStamps {
public:
    // Returns true if the file is a PNG image that isn't too large.
    bool IsStampGraphicSizeValid(const char* a_path);
    // Copies a graphic into the user's folder and selects the copy. The element
    // <stampgraphicfilename> of a_xml contains the path of the graphic.
    EDBSTS StampGraphicAdd(const char* a_xml);
    // Deletes the graphic whose path is in the element <stampgraphicfilename> of a_xml.
    EDBSTS StampGraphicDelete(const char* a_xml);
    // Restores the graphics that were installed with the driver and that users have deleted.
    // Returns true if there were such graphics. If a_isDryRun is true, restores nothing, but
    // returns the same result.
    //
    // Does nothing if the model doesn't support stamps, unless a_isModelCheckSkipped is true. If
    // a_isRefreshSkipped is true, the setting STAMPGRAPHICFILENAME doesn't offer the restored
    // graphics yet.
    bool StampGraphicRestore(bool a_isDryRun, bool a_isModelCheckSkipped, bool a_isRefreshSkipped);

    // Makes a_setting offer the paths of all graphics for stamps. a_setting is the setting with
    // which users select a graphic.
    void BuildListFromFolderContents(CDbEnum* a_setting);
    // Returns the number of graphics that users can select for stamps.
    int CountFolderContents();

private:
    // A file or folder that ListGraphicPaths() has read, and its state at that time.
    struct FileSnapshot {
        std::string path;
        OsFileState state;
    };

    // Returns the paths of all graphics that users can select for stamps.
    std::vector<std::string> ListGraphicPaths();
    // Records the state of a file or folder in m_fileSnapshots. Returns true if it exists.
    bool RecordFileAndCheckExists(const std::string& a_path);
    // Returns true if the folders with the graphics for stamps, and the files in them, haven't
    // changed since ListGraphicPaths() was last called.
    bool AreGraphicsUnchangedSinceListing() const;

    // The files and folders that ListGraphicPaths() has read. CountFolderContents() reads them
    // again if one of them has changed.
    std::vector<FileSnapshot> m_fileSnapshots;
    bool m_areChangesDetectable = false; // whether every later change can be detected
    int m_graphicCount = 0;              // the graphics that ListGraphicPaths() has found
};
