#pragma once

#include "drv/twaindirect/drv_swordtree.h"

// Returns the reply to a TWAIN Direct task in JSON: the parts that have been applied, or the error.
std::string SwordCreateReply(const CSwordTask& a_task);
