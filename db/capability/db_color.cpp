// Settings for the brightness, contrast and color balance, and for color tables.

#include "db/capability/db_rules.h"
#include "db/model/db_cdblookup.h"

static constexpr DbAccessRule s_gray = {
    Is(DB_ID_IMAGEFORMAT_ENUM_BW, DB_ID_IMAGEFORMAT_ENUM_GRAY_8)};
static constexpr DbAccessRule s_notByHand =
    Unless(Is(DB_ID_COLORBRIGHTNESSMODE_ENUM_MANUAL), DB_ACCESS_READWRITEDISABLED);

DB_RULES(COLORBRIGHTNESSMODE, {.list = DbListSource::FILTERED, .isOptional = true})
DB_RULES(BRIGHTNESS, {.accessRules = {s_notByHand}})
// Bitonal images only use the contrast if their threshold is adaptive.
DB_RULES(CONTRAST, {.accessRules = {{Is(DB_ID_HALFTONES_ENUM_ATP, DB_ID_HALFTONES_ENUM_STAVEMARK,
                                        DB_ID_HALFTONES_ENUM_STAVEMARKWITHQUALITYCHECK,
                                        DB_ID_HALFTONES_ENUM_STAVEMARKBASIC),
                                     DB_ACCESS_READWRITE},
                                    {Is(DB_ID_IMAGEFORMAT_ENUM_BW)},
                                    s_notByHand}})

DB_RULES(COLORBALANCEMODE,
         {.list = DbListSource::FILTERED, .isOptional = true, .accessRules = {s_gray}})
DB_RULES(COLORBALANCEAUTOMATICAGGRESSIVENESS,
         {.accessRules = {s_gray, Unless(Is(DB_ID_COLORBALANCEMODE_ENUM_AUTOMATIC))}})
static constexpr DbRules s_channel = {
    .accessRules = {s_gray,
                    Unless(Is(DB_ID_COLORBALANCEMODE_ENUM_MANUAL), DB_ACCESS_READWRITEDISABLED)}};
DB_RULES(COLORBALANCEBLUE, s_channel)
DB_RULES(COLORBALANCEGREEN, s_channel)
DB_RULES(COLORBALANCERED, s_channel)

DB_PLAIN(COLOROUTPUTROMM)
DB_PLAIN(COLORSHARPEN)
DB_PLAIN(COLORTABLEDEFAULT)

// ---- Color tables, whose names are in the user's language

static constexpr struct {
    EDBID_COLORTABLE value;
    const char* name;
    const char* label;
} s_tables[] = {
    {DB_ID_COLORTABLE_ENUM_FILE01, "Pictures", "colortable_picture"},
    {DB_ID_COLORTABLE_ENUM_FILE02, "Text", "colortable_text"},
    {DB_ID_COLORTABLE_ENUM_FILE03, "Text with Pictures", "colortable_textwithpicture"},
};

class CCOLORTABLE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void FixDefault() override
    {
        UpdateTableNames();
        CDbRuleBased::FixDefault();
    }
    void ReactToChange(const CDbDatum&) override { UpdateTableNames(); }

private:
    void UpdateTableNames()
    {
        std::vector<DbColorTable>& tables = DbGetDatabase().DeviceGetColorTableHeader();
        tables.clear();
        for (const auto& [value, name, label] : s_tables) {
            tables.push_back({value, name, DbGetDatabase().LabelGet(label, name)});
            if (DbValueNames* const word = CDbLookup::FindDbEnum(GetLookupRecord(), value)) {
                word->label = DbGetDatabase().GetSettingLookup()->StoreString(tables.back().label);
            }
        }
    }
};
DB_CLASS(COLORTABLE, {.triggers = {DB_ID_LANGUAGE}})
