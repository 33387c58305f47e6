// DrvUiAddPreviewUpdateIfNeeded: determines whether a changed setting requires a new preview.

#pragma once

#include "db/values/db_setting.h"
#include "drv/window/drv_uipreview.h"

class CDatabase;
class CStamp;

// Determines whether a new preview must be scanned if a_setting is set to a_newValue, and whether
// the user is asked first. Call this before the change, and only if a preview is shown. The result
// is added to *a_pendingUpdate, which may already contain the results for other changes.
void DrvUiAddPreviewUpdateIfNeeded(CDatabase& a_database, const CStamp& a_stamps,
                                   const DbSetting& a_setting, int a_newValue,
                                   CDrvUiPreview::PendingUpdate* a_pendingUpdate);
