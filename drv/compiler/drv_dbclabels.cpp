// The step of the database compiler that creates the LABELS resource. The resource has a column
// with the names of the labels, and one column for each language.

#include <cstdio>
#include <map>

#include "drv/compiler/drv_dbcsteps.h"
#include "drv/compiler/drv_dbctext.h"

// The languages of the labels, in the order of their columns in the LABELS resource.
static constexpr const char* s_languages[] = {"en_usa", "ar_arb", "ch_chn", "ch_twn", "cs_cze",
                                              "de_deu", "el_grc", "es_esp", "fr_fra", "hu_hun",
                                              "it_ita", "jp_jpn", "ko_kor", "nl_nld", "pl_pol",
                                              "pt_bra", "ro_rom", "ru_rus", "tr_tur"};
static constexpr char s_firstLanguage = 'c'; // the letter of the first language's column

static std::string CreateHandlersXml()
{
    std::string handlers = "<labels exit='this.ExitLabelLabels'><item exit='this.ExitLabelItem'>"
                           "<label enter='this.EnterLabelLabel'/>";
    char column = s_firstLanguage;
    for (const std::string language : s_languages) {
        handlers += "<" + language + " enter='this.EnterLabelText' user='0x" +
                    DbcFormatHex(column++) + "'/>";
    }
    return handlers + "</item></labels>";
}

// Replaces @r, @t and @n by the control characters '\r', '\t' and '\n'. Then removes all remaining
// '@' characters.
static std::string ReplaceEscapes(const std::string& a_text)
{
    std::string text;
    bool isEscaped = false;
    for (const char c : a_text) {
        if (c != '@') {
            const bool isControl = isEscaped && (c == 'r' || c == 't' || c == 'n');
            text += !isControl ? c : c == 'r' ? '\r' : c == 't' ? '\t' : '\n';
        }
        isEscaped = c == '@';
    }
    return text;
}

static void PrintAndLog(const std::string& a_message)
{
    printf("%s", a_message.c_str());
    OS_LOG_SEVERE("%s", a_message.c_str());
}

class CDbcLabels {
public:
    const std::string& GetText() const { return m_text; }

    OS_XML_HANDLER(CDbcLabels, EnterLabelLabel)
    {
        m_label = a_callback->content;
        if (!DbcHasNoMarkup(m_label)) {
            OS_LOG_SEVERE("markup in a name...<%s>", m_label.c_str());
            return OS_STS_FAILED;
        }
        m_expected = s_firstLanguage;
        m_text += DbcCreateElement("a", m_label);
        m_columns['a'].Add(m_label);
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcLabels, EnterLabelText)
    {
        // The maximum length of a text in bytes. Longer texts don't fit into the buffers of
        // programs that read the resource.
        constexpr size_t maxSize = 8191;
        const std::string source = a_callback->content;
        const char column = static_cast<char>(a_callback->user);
        if (source.size() > maxSize) {
            OS_LOG_SEVERE("label is too long...<%s> <%s>", m_label.c_str(), a_callback->name);
            return OS_STS_NOROOM;
        }
        if (column != m_expected) {
            PrintAndLog("Labels for a language are not in the proper order <" +
                        std::string(a_callback->name) + " at " +
                        std::to_string(m_expected - s_firstLanguage) + ">...");
            return OS_STS_FAILED;
        }
        ++m_expected;
        const std::string text = ReplaceEscapes(source);
        const bool isPlain = DbcHasNoMarkup(text);
        if (!isPlain && !DbcFitsCdata(text)) {
            OS_LOG_SEVERE("label can't hold ]]>...<%s> <%s>", m_label.c_str(), a_callback->name);
            return OS_STS_FAILED;
        }
        m_text += DbcCreateElement({&column, 1}, isPlain ? text : "<![CDATA[" + text + "]]>");
        m_columns[column].name = a_callback->name;
        m_columns[column].Add(text);
        return OS_STS_SUCCESS;
    }

    // Reports an error if the label lacks a language. Each label must have all columns, because
    // CDbLabel finds a language by counting the columns.
    OS_XML_HANDLER(CDbcLabels, ExitLabelItem)
    {
        for (const auto& [letter, column] : m_columns) {
            if (column.count != m_columns['a'].count) {
                PrintAndLog("Wrong number of languages at label <" + m_label + ">...");
            }
        }
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcLabels, ExitLabelLabels)
    {
        constexpr int digits = 6;
        m_text += "</labels>";
        // The number of records includes the header.
        std::string header = "<labels bytes='" +
                             DbcFormatHex(static_cast<int>(m_text.size()), digits) + "' records='" +
                             DbcFormatHex(m_columns['a'].count + 1, digits) + "'>";
        int index = 0;
        for (const auto& [letter, column] : m_columns) {
            header += DbcCreateElement(column.name, "bytes=" + DbcFormatHex(column.bytes, digits) +
                                                        "," + DbcFormatHex(index++));
        }
        m_text = header + "<endlangs></endlangs>" + m_text;
        return OS_STS_SUCCESS;
    }

private:
    struct Column {
        std::string name;
        int count = 0;
        int bytes = 0; // size of the texts, each with a terminating NUL

        void Add(const std::string& a_text)
        {
            ++count;
            bytes += static_cast<int>(a_text.size()) + 1;
        }
    };

    std::string m_text;
    std::map<char, Column> m_columns{{'a', {"a"}}};
    std::string m_label;               // name of the current label
    char m_expected = s_firstLanguage; // column of the label's next text
};

std::string DbcCompileLabels(const std::string& a_sourceXml)
{
    return DbcRunStep(CDbcLabels(), CreateHandlersXml(), a_sourceXml);
}
