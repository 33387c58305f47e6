// CProcessSwordTask: does one TWAIN Direct task, a JSON text that says what images are wanted.

#pragma once

#include <string>

#include "drv/twaindirect/drv_swordtree.h"

class CDatabase;

// A task is read, then checked as a whole, and only then run: what can't be done changes no
// setting. The reply says what was applied, or why the task has ended.
class CProcessSwordTask {
public:
    explicit CProcessSwordTask(CDatabase& a_database) : m_database(a_database) {}

    // False for what is no task.
    bool Deserialize(const char* a_json);
    // False when the task has ended before its end; what it did until then stays. The encryption
    // profile is the text of the one that it chose, or empty.
    bool ProcessAndRun(std::string* a_encryptionProfile);
    std::string GetTaskReply() const;

private:
    CDatabase& m_database;
    CSwordTask m_task;
};
