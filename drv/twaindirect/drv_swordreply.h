#pragma once

#include "drv/twaindirect/drv_swordtree.h"

// What has become of a task, in JSON.
std::string SwordReply(const CSwordTask& a_task);
