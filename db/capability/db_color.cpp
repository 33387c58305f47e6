// Settings for the brightness, contrast and color balance of color and gray images.

#include "db/capability/db_rules.h"
#include "db/model/db_cdblookup.h"

static constexpr DbStep s_gray = {Is(DB_ID_IMAGEFORMAT_ENUM_BW, DB_ID_IMAGEFORMAT_ENUM_GRAY_8)};
static constexpr DbStep s_notByHand =
    Unless(Is(DB_ID_COLORBRIGHTNESSMODE_ENUM_MANUAL), DB_ACCESS_READWRITEDISABLED);

DB_RULES(COLORBRIGHTNESSMODE, {.list = DbList::CUT, .isOptional = true})
DB_RULES(BRIGHTNESS, {.steps = {s_notByHand}})
// Bitonal images only use the contrast if their threshold is adaptive.
DB_RULES(CONTRAST, {.steps = {{Is(DB_ID_HALFTONES_ENUM_ATP, DB_ID_HALFTONES_ENUM_STAVEMARK,
                                  DB_ID_HALFTONES_ENUM_STAVEMARKWITHQUALITYCHECK,
                                  DB_ID_HALFTONES_ENUM_STAVEMARKBASIC),
                               DB_ACCESS_READWRITE},
                              {Is(DB_ID_IMAGEFORMAT_ENUM_BW)},
                              s_notByHand}})

DB_RULES(COLORBALANCEMODE, {.list = DbList::CUT, .isOptional = true, .steps = {s_gray}})
DB_RULES(COLORBALANCEAUTOMATICAGGRESSIVENESS,
         {.steps = {s_gray, Unless(Is(DB_ID_COLORBALANCEMODE_ENUM_AUTOMATIC))}})
static constexpr DbRules s_channel = {
    .steps = {s_gray, Unless(Is(DB_ID_COLORBALANCEMODE_ENUM_MANUAL), DB_ACCESS_READWRITEDISABLED)}};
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

class CCOLORTABLE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void FixDefault() override
    {
        Name();
        CDbRuled::FixDefault();
    }
    void React(const CDbDatum&) override { Name(); }

private:
    void Name()
    {
        std::vector<DbColorTable>& tables = Db().DeviceGetColorTableHeader();
        tables.clear();
        for (const auto& [value, name, label] : s_tables) {
            tables.push_back({value, name, Db().LabelGet(label, name)});
            if (DbLookupEnum* const word = CDbLookup::FindDbEnum(GetLookup(), value)) {
                word->label = Db().GetDbLookup()->Keep(tables.back().label);
            }
        }
    }
};
DB_CLASS(COLORTABLE, {.triggers = {DB_ID_LANGUAGE}})
