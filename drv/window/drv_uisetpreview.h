// DrvUiAddPreviewUpdateIfNeeded: determines whether a changed setting requires a new preview.

#pragma once

#include "db/values/db_setting.h"
#include "drv/window/drv_uipreview.h"

class CDatabase;
class CStamp;

// Updates *a_pendingUpdate, which says whether a new preview must be scanned. Call this function
// just before a_setting is changed to a_newValue, and only while the preview mode is on.
void DrvUiAddPreviewUpdateIfNeeded(CDatabase& a_database, const CStamp& a_stamps,
                                   const DbSetting& a_setting, int a_newValue,
                                   CDrvUiPreview::PendingUpdate* a_pendingUpdate);
