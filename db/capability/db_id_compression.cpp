// COMPRESSION: color images use JPEG where bitonal images use group 4.

#include "db/capability/db_rules.h"
#include "os/config/os_coscfg.h"

enum : int {
    NONE = DB_ID_COMPRESSION_ENUM_NONE,
    GROUP4 = DB_ID_COMPRESSION_ENUM_GROUP4,
    JPEG = DB_ID_COMPRESSION_ENUM_JPEG
};

// Returns true if the front end, or a program that uses it, doesn't support compressed images.
static bool IsCompressionForbidden()
{
    return DbGetDatabase().Config().EnumExists("compressionallowed", "false") ||
           COsCfg::GetLong(OS_CFGTAG_SANE_TWAIN_VERSION, 0) >= 1;
}

class CCOMPRESSION final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        if (IsCompressionForbidden()) {
            DeleteAllDefaultItems();
            AddDefaultItem(NONE);
            SetDefaultLong(NONE);
            FixDefaultReset();
        }
        CDbRuleBased::FixDefault();
    }

    bool Compare(int a_value, int a_other) const override
    {
        const bool areTwins =
            (a_value == GROUP4 || a_value == JPEG) && (a_other == GROUP4 || a_other == JPEG);
        return a_value != a_other && !areTwins;
    }

    void Copy(int a_value) override
    {
        if (DbIsCameraBin(GetBin()) && (a_value == GROUP4 || a_value == JPEG)) {
            a_value = DbIsColorBin(GetBin()) ? JPEG : GROUP4;
        }
        CopyCurrentLong(a_value);
    }
};
DB_CLASS(COMPRESSION, {.previewValue = NONE})
