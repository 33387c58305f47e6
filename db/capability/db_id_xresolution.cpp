// XRESOLUTION: a preview has a low resolution, unless users have selected a high quality.

#include "db/capability/db_rules.h"

class CXRESOLUTION final : public CDbEnum {
public:
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isRough = !DbGetDatabase().IsIdSupported(DB_ID_PREVIEWQUALITY) ||
                             Is(DB_ID_PREVIEWQUALITY_ENUM_NORMAL).IsTrueFor(*this);
        if (DbIsPreviewModeOn() && isRough) {
            a_value = TestDbState(DB_STATE_ECDOLEARNING) ? DB_ID_XRESOLUTION_ENUM_200_DPI
                                                         : DB_ID_XRESOLUTION_ENUM_150_DPI;
        }
        CDbEnum::MakeXml(a_value, a_devices);
    }
};
DB_CLASS(XRESOLUTION)
