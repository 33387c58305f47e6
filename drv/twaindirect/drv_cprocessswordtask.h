// CProcessSwordTask: executes a TWAIN Direct task, a JSON text that describes the images to scan.

#pragma once

#include <string>

#include "drv/twaindirect/drv_swordtree.h"

class CDatabase;

// Executes a TWAIN Direct task. Call Deserialize, then ProcessAndRun, then GetTaskReply. The
// complete task is checked before the first setting is changed.
class CProcessSwordTask {
public:
    explicit CProcessSwordTask(CDatabase& a_database) : m_database(a_database) {}

    // Reads the task. Returns false if a_json isn't a valid task.
    bool Deserialize(const char* a_json);
    // Checks the task and applies it to the settings. Returns false after an error. Some settings
    // may then have changed. If the task selects an encryption profile, *a_encryptionProfile is set
    // to the content of this profile.
    bool ProcessAndRun(std::string* a_encryptionProfile);
    // Returns the reply in JSON: the parts of the task that have been applied, or the error.
    std::string GetTaskReply() const;

private:
    CDatabase& m_database;
    CSwordTask m_task;
};
