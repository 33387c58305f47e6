// What a new value of a setting asks of the preview.

#pragma once

#include "db/values/db_setting.h"
#include "drv/window/drv_uipreview.h"

class CDatabase;
class CStamp;

// Before it is set, and while people see a preview. Adds to what earlier changes have asked for.
void DrvUiWantPreview(CDatabase& a_database, const CStamp& a_stamps, const DbSetting& a_setting,
                      int a_value, CDrvUiPreview::Wanted* a_wanted);
