// CDevMirel: the link to the imaging component, which works on a scan's images before the caller
// sees them. There is none yet, so every scan goes without; the link will stand here.

#pragma once

#include "db/model/db_types.h"

class CDevMirel {
public:
    bool HaveAdf() const { return false; }
    bool HaveFlatbed() const { return false; }
    bool IsUsedToScan() const { return false; }
};
