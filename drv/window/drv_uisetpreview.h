// DrvUiAddPreviewUpdateIfNeeded: determines whether a changed setting requires a new preview.

#pragma once

#include "db/values/db_setting.h"
#include "drv/window/drv_uipreview.h"

class CDatabase;
class CStamp;

// Determines whether a new preview must be scanned after a_setting is set to a_newValue, and
// whether the user is asked first. Combines the result with that of earlier changes, which
// *a_pendingUpdate contains.
//
// Call this function before the change, and only while the preview mode is on (see
// CDrvUiPreview::TurnOffPreviewMode).
void DrvUiAddPreviewUpdateIfNeeded(CDatabase& a_database, const CStamp& a_stamps,
                                   const DbSetting& a_setting, int a_newValue,
                                   CDrvUiPreview::PendingUpdate* a_pendingUpdate);
