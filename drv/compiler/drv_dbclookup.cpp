// The step of the database compiler that creates the LOOKUP resource.

#include "drv/compiler/drv_dbcsteps.h"
#include "drv/compiler/drv_dbcsymbols.h"
#include "drv/compiler/drv_dbctext.h"

// Turns the XML of the lookup table into the text of the LOOKUP resource, which connects the names
// of settings with their numbers and words. Each method writes its element to m_output as soon as
// it is called, so the output follows the order of the source. Meanwhile m_item records what the
// current item has contained. Leaving the item checks this record, and leaving the root element
// completes the resource.
static constexpr const char* s_handlers =
    "<lookup_dbc exit='this.ExitLookup'>"
    "<item enter='this.EnterLookupItem' exit='this.ExitLookupItem'>"
    "<db><id enter='this.EnterDbId'/></db>"
    "<lx><id enter='this.EnterLexiconId'/></lx>"
    "<tw><grp enter='this.EnterTwainGroup'/><lx enter='this.EnterTwainLexicon'/></tw>"
    "<en enter='this.EnterEnum' exit='this.ExitEnum'>"
    "<db enter='this.EnterDbIdEnum'/><lx enter='this.EnterLexiconIdEnum'/></en>"
    "</item></lookup_dbc>";

class CDbcLookup {
public:
    explicit CDbcLookup(const CDbcSymbols& a_symbols) : m_symbols(a_symbols) {}
    const std::string& GetText() const { return m_output.text; }

    OS_XML_HANDLER(CDbcLookup, EnterLookupItem)
    {
        // The checks in ExitLookupItem apply to one item, so the record must start empty for each
        // of them.
        m_item = {};
        return OS_STS_SUCCESS;
    }

    // Writes the ID twice: its name as "a" and its number as "b". The number is left out if the
    // name is refused.
    OS_XML_HANDLER(CDbcLookup, EnterDbId)
    {
        if (*a_callback->content == '\0') {
            OS_LOG_SEVERE("Every item must have an EDBID value...");
            return OS_STS_FAILED;
        }
        ++m_output.records;
        const EOSSTS status = Add(FIELD_ID, "a", a_callback->content);
        return status == OS_STS_SUCCESS
                   ? AddConstantNumber("b", a_callback->content, "Unrecognized edbid: <%s>")
                   : status;
    }

    OS_XML_HANDLER(CDbcLookup, EnterLexiconId)
    {
        return Add(FIELD_LEXICON, "c", a_callback->content);
    }

    OS_XML_HANDLER(CDbcLookup, EnterTwainGroup)
    {
        if (*a_callback->content == '\0') {
            OS_LOG_SEVERE("Item must have a group...");
            return OS_STS_FAILED;
        }
        // The bit is set here and not by Add, because a group is written as a number alone,
        // without its name.
        m_item.fields |= FIELD_TWAINGROUP;
        return AddConstantNumber("k", a_callback->content, "Unrecognized TWAIN conversion: %s");
    }

    OS_XML_HANDLER(CDbcLookup, EnterTwainLexicon)
    {
        // "l" is also the name of an enumeration value in EnterDbIdEnum. The two differ by their
        // place, since the values are inside a "Z" element.
        return Add(FIELD_TWAINLEXICON, "l", a_callback->content);
    }

    OS_XML_HANDLER(CDbcLookup, EnterEnum)
    {
        // The tag is written by hand because the methods for the children append directly to the
        // output. ExitEnum must add the end tag.
        m_output.text += "<Z>";
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcLookup, EnterDbIdEnum)
    {
        // ExitLookupItem compares this number with the number of words. Both cover the whole item,
        // even if it has several enumerations.
        ++m_item.enumNames;
        ++m_output.enums;
        const EOSSTS status = AddTextElement("l", a_callback->content);
        return status == OS_STS_SUCCESS ? AddConstantNumber("m", a_callback->content,
                                                            "Unrecognized edbid enumeration: %s")
                                        : status;
    }

    OS_XML_HANDLER(CDbcLookup, EnterLexiconIdEnum)
    {
        ++m_item.enumWords;
        return AddTextElement("n", a_callback->content);
    }

    OS_XML_HANDLER(CDbcLookup, ExitEnum)
    {
        m_output.text += "</Z>";
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcLookup, ExitLookupItem)
    {
        // The fields are combined as bits, so their order doesn't matter. An item without a group,
        // for example, has 1 + 2 + 4 = 7 instead of 15 and is refused.
        if (m_item.fields != FIELD_ALL) {
            OS_LOG_SEVERE("Missing field...0x%0x", m_item.fields);
            return OS_STS_FAILED;
        }
        // Each name of a value needs a word. Three <db> elements with two <lx> elements fail here.
        // An item without an enumeration passes with 0 and 0.
        if (m_item.enumNames != m_item.enumWords) {
            OS_LOG_SEVERE("Mismatch of db/lx fields in enum...%d %d", m_item.enumNames,
                          m_item.enumWords);
            return OS_STS_FAILED;
        }
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcLookup, ExitLookup)
    {
        m_output.AddRootElement("lookup");
        return OS_STS_SUCCESS;
    }

private:
    // The fields that each <item> in the source (lookup.dbc) must have.
    enum Field : unsigned {
        // Each field needs its own bit, and FIELD_ALL must be the sum of them all. A fifth field
        // would be 16, and FIELD_ALL would become 31.
        FIELD_ID = 1,
        FIELD_LEXICON = 2,
        FIELD_TWAINLEXICON = 4,
        FIELD_TWAINGROUP = 8,
        FIELD_ALL = 15,
    };
    struct Item {
        unsigned fields = 0; // combination of the fields found so far
        int enumNames = 0;
        int enumWords = 0;
    };

    EOSSTS Add(Field a_field, const char* a_element, const char* a_text)
    {
        m_item.fields |= a_field;
        return AddTextElement(a_element, a_text);
    }
    EOSSTS AddTextElement(const char* a_elementName, const char* a_text)
    {
        // The text is written without a CDATA section, so markup in it would change the structure
        // of the resource.
        if (!DbcHasNoMarkup(a_text)) {
            OS_LOG_SEVERE("markup in a name...<%s>", a_text);
            return OS_STS_FAILED;
        }
        m_output.text += DbcCreateElement(a_elementName, a_text);
        return OS_STS_SUCCESS;
    }
    // Writes the number of a constant. If the constant is unknown, the element is empty.
    EOSSTS AddConstantNumber(const char* a_elementName, const char* a_constantName,
                             const char* a_errorFormat)
    {
        // Reports success even for an unknown constant, so that the remaining items are still
        // processed. The empty element keeps the place of the number.
        const std::optional<int> value = m_symbols.Find(a_constantName, a_errorFormat);
        m_output.text += DbcCreateElement(a_elementName, value ? DbcFormatHex(*value) : "");
        return OS_STS_SUCCESS;
    }

    const CDbcSymbols& m_symbols;
    DbcResourceContent m_output;
    Item m_item;
};

std::string DbcCompileSettingLookup(const std::string& a_sourceXml, const CDbcSymbols& a_symbols)
{
    return DbcRunStep(CDbcLookup(a_symbols), s_handlers, a_sourceXml);
}
