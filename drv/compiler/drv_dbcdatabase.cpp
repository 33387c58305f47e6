// The step of the database compiler that creates the DATABASE resource.

#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <map>
#include <vector>

#include "drv/compiler/drv_dbcsteps.h"
#include "drv/compiler/drv_dbcsymbols.h"
#include "drv/compiler/drv_dbctext.h"

// Turns the XML of the setting definitions into the text of the DATABASE resource. The table below
// assigns a method to each element, and the methods share the state of one setting at a time.
// Entering an enum, range or string resets that state and writes the head of the setting, entering
// a bin chooses the camera, and the elements in the bin fill that camera's entry in m_bins.
// Leaving the setting passes a function for its type to WriteSetting, which appends the finished
// element to m_output. The root element is added last, when all settings have been written.
static constexpr const char* s_handlers =
    "<db exit='this.DbExitDb'>"
    "<header exit='this.DbExitHeader'/>"
    "<enum enter='this.DbEnterContainer' exit='this.DbExitEnum'>"
    "<bin enter='this.DbEnterBin'>"
    "<access enter='this.DbEnterAccess'/>"
    "<default enter='this.DbEnterDefault'/>"
    "<defaultenum enter='this.DbEnterListed'/>"
    "<currentenum enter='this.DbEnterListed'/>"
    "<chosenenum enter='this.DbEnterListed'/>"
    "</bin></enum>"
    "<range enter='this.DbEnterContainer' exit='this.DbExitRange'>"
    "<bin enter='this.DbEnterBin'>"
    "<access enter='this.DbEnterAccess'/>"
    "<default enter='this.DbEnterNumber'/>"
    "<min enter='this.DbEnterNumber'/>"
    "<max enter='this.DbEnterNumber'/>"
    "<step enter='this.DbEnterNumber'/>"
    "</bin></range>"
    "<string enter='this.DbEnterContainer' exit='this.DbExitString'>"
    "<bin enter='this.DbEnterBin'>"
    "<access enter='this.DbEnterAccess'/>"
    "<maxstringsize enter='this.DbEnterNumber'/>"
    "<default enter='this.DbEnterDefaultString'/>"
    "</bin></string></db>";

class CDbcDatabase {
public:
    // The symbols must be loaded before this runs, because the constructor already looks up the
    // numbers of the cameras. The map is sorted by these numbers, so they decide the order of the
    // cameras in the output, not the order of this list or of the source.
    explicit CDbcDatabase(const CDbcSymbols& a_symbols)
        : m_symbols(a_symbols), m_binNames{{a_symbols.LookupString("DB_BIN_MACHINE"), "M"},
                                           {a_symbols.LookupString("DB_BIN_BITONAL_FRONT"), "BF"},
                                           {a_symbols.LookupString("DB_BIN_BITONAL_REAR"), "BR"},
                                           {a_symbols.LookupString("DB_BIN_COLOR_FRONT"), "CF"},
                                           {a_symbols.LookupString("DB_BIN_COLOR_REAR"), "CR"}}
    {
    }
    const std::string& GetText() const { return m_output.text; }

    OS_XML_HANDLER(CDbcDatabase, DbExitHeader)
    {
        m_output.text += DbcCreateElement("H", a_callback->content);
        return OS_STS_SUCCESS;
    }

    // Starts a setting with the elements "a" (ID), "b" (type) and "c" (device). The ID and the
    // type are required. A missing device gives 0, and so does a name that isn't found.
    OS_XML_HANDLER(CDbcDatabase, DbEnterContainer)
    {
        const std::optional<std::string> id = OsXmlCurrentAttribute(*a_callback->xml, "id");
        const std::optional<std::string> type = OsXmlCurrentAttribute(*a_callback->xml, "type");
        const std::optional<std::string> device = OsXmlCurrentAttribute(*a_callback->xml, "device");
        if (!id || !type) {
            OS_LOG_ERROR("Missing %s property in container...", id ? "type" : "id");
            return OS_STS_FAILED;
        }
        ++m_output.records;
        // Without this reset, a camera that the new setting doesn't mention would inherit the
        // values of the previous setting.
        m_bins.clear();
        m_bin = 0;
        m_settingXml = CreateNumberElements(
            'a',
            {m_symbols.Find(*id, "Unrecognized edbid: %s").value_or(0),
             m_symbols.Find(*type, "Unrecognized edbdatatype: %s").value_or(0),
             device ? m_symbols.Find(*device, "Unrecognized edbdevicedata: %s").value_or(0) : 0});
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcDatabase, DbEnterBin)
    {
        const std::optional<std::string> id = OsXmlCurrentAttribute(*a_callback->xml, "id");
        if (!id) {
            OS_LOG_ERROR("Missing id property in bin...");
            return OS_STS_FAILED;
        }
        const std::optional<int> bin = m_symbols.Find(*id, "Unrecognized edbbin: %s");
        // WriteSetting walks through m_binNames, so values stored under a number outside that map
        // would be lost without a message.
        if (bin && !m_binNames.contains(*bin)) {
            OS_LOG_ERROR("bin has no name in the resource...<%s>", id->c_str());
            return OS_STS_FAILED;
        }
        m_bin = bin.value_or(m_bin);
        return OS_STS_SUCCESS;
    }

    // The reference creates the entry of the camera if it doesn't exist yet, with access 0. An
    // unrecognized word keeps the previous value, so a camera without a recognized access stays at
    // 0 and is left out of the resource.
    OS_XML_HANDLER(CDbcDatabase, DbEnterAccess)
    {
        int& access = m_bins[m_bin].access;
        access =
            m_symbols
                .Find(a_callback->content, "Unrecognized edbaccess: %s", "Unrecognized access: %s")
                .value_or(access);
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcDatabase, DbEnterDefault)
    {
        constexpr const char* message = "Unrecognized default value: %s";
        // The key is the name of the element, "default", which DbExitEnum uses to read the value.
        // An unrecognized constant leaves the value as it was, 0 at first.
        int& value = m_bins[m_bin].numbers[a_callback->name];
        value = m_symbols.Find(a_callback->content, message, message).value_or(value);
        return OS_STS_SUCCESS;
    }

    // Serves the three lists of an enum, which are kept apart by the name of the element.
    // Unrecognized values are neither stored nor counted, and the others keep the order of the
    // source.
    OS_XML_HANDLER(CDbcDatabase, DbEnterListed)
    {
        constexpr const char* message = "Unrecognized enumeration: %s";
        if (const auto value = m_symbols.Find(a_callback->content, message, message)) {
            ++m_output.enums;
            m_bins[m_bin].lists[a_callback->name].push_back(*value);
        }
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcDatabase, DbEnterNumber)
    {
        // The number is parsed with 64 bits and then cut to an int, so 4294967295 is stored as -1.
        // Parsing stops at the first character that isn't a digit: "12x" gives 12, and text
        // without a number gives 0.
        m_bins[m_bin].numbers[a_callback->name] =
            static_cast<int>(std::strtoll(a_callback->content, nullptr, 10));
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcDatabase, DbEnterDefaultString)
    {
        constexpr size_t maxLength = 1023; // maximum length of a string setting
        if (std::strlen(a_callback->content) > maxLength) {
            OS_LOG_ERROR("default text is too long...<%s>", a_callback->content);
            return OS_STS_NOROOM;
        }
        // DbExitString puts the text into a CDATA section without another check. The first ]]>
        // ends such a section, so the rest of the text would be read as markup.
        if (!DbcFitsCdata(a_callback->content)) {
            OS_LOG_ERROR("default text can't hold ]]>...<%s>", a_callback->content);
            return OS_STS_FAILED;
        }
        m_bins[m_bin].text = a_callback->content;
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(CDbcDatabase, DbExitEnum)
    {
        return WriteSetting("E", [](Bin& a_bin) {
            // "d" is the access and "e" the default. A default that was not in the source is
            // written as 0, because the map creates missing entries.
            std::string text = CreateNumberElements('d', {a_bin.access, a_bin.numbers["default"]});
            // "f" elements contain the supported values. If there are "g" elements, only their
            // values can be chosen at first.
            for (const auto& [list, name] :
                 {std::pair{"defaultenum", "f"}, {"currentenum", "f"}, {"chosenenum", "g"}}) {
                for (const int value : a_bin.lists[list]) {
                    text += DbcCreateElement(name, DbcFormatHex(value));
                }
            }
            return text;
        });
    }

    // The letters follow the order of the list: "d" access, "e" default, "f" minimum, "g" maximum
    // and "h" step. A number inserted in the middle would shift the letters of all numbers after
    // it.
    OS_XML_HANDLER(CDbcDatabase, DbExitRange)
    {
        return WriteSetting("R", [](Bin& a_bin) {
            auto& numbers = a_bin.numbers;
            return CreateNumberElements('d', {a_bin.access, numbers["default"], numbers["min"],
                                              numbers["max"], numbers["step"]});
        });
    }

    // Writes the access as "d", the maximum size as "e" and the default text as "f". Without a
    // default in the source, the CDATA section is empty.
    OS_XML_HANDLER(CDbcDatabase, DbExitString)
    {
        return WriteSetting("S", [](Bin& a_bin) {
            return CreateNumberElements('d', {a_bin.access, a_bin.numbers["maxstringsize"]}) +
                   DbcCreateElement("f", "<![CDATA[" + a_bin.text + "]]>");
        });
    }

    OS_XML_HANDLER(CDbcDatabase, DbExitDb)
    {
        m_output.AddRootElement("db");
        return OS_STS_SUCCESS;
    }

private:
    // The initial state of a setting for one camera, or for the whole scanner. The keys of the maps
    // are names of XML elements, such as "min".
    struct Bin {
        int access = 0; // 0: this camera doesn't have the setting
        // Filled by DbEnterNumber and DbEnterDefault. A name that is missing here reads as 0.
        std::map<std::string, int> numbers;
        std::map<std::string, std::vector<int>> lists;
        std::string text;
    };

    // Writes each number into an element with a one-letter name: a_firstLetter for the first
    // number, then the following letters.
    static std::string CreateNumberElements(char a_firstLetter,
                                            std::initializer_list<int> a_numbers)
    {
        std::string text;
        // The letter is a copy of the argument, so it can be counted up here. For example, 'd'
        // with the numbers {1, 7} gives an element "d" for 1 and an element "e" for 7.
        for (const int number : a_numbers) {
            text += DbcCreateElement({&a_firstLetter, 1}, DbcFormatHex(number));
            ++a_firstLetter;
        }
        return text;
    }

    // Completes the setting that DbEnterContainer has started, and appends it to the output.
    // a_write creates the content for one camera. It gets a Bin that isn't const, because reading
    // a missing key from its maps inserts that key. If DB_BIN_COLOR_FRONT is the only camera with
    // access, the setting consists of "a", "b", "c" and one element "CF". A setting without any
    // accessible camera is still written, with its head alone.
    template <class Write>
    EOSSTS WriteSetting(const char* a_elementName, Write a_write)
    {
        for (const auto& [number, name] : m_binNames) {
            Bin& bin = m_bins[number];
            if (bin.access != 0) {
                m_settingXml += DbcCreateElement(name, a_write(bin));
            }
        }
        m_output.text += DbcCreateElement(a_elementName, m_settingXml);
        return OS_STS_SUCCESS;
    }

    // A reference, so the symbols must outlive this object.
    const CDbcSymbols& m_symbols;
    const std::map<int, const char*> m_binNames;
    DbcResourceContent m_output;

    // The setting that is being read: its XML text so far, its initial states by camera, and the
    // current camera.
    std::string m_settingXml;
    std::map<int, Bin> m_bins;
    int m_bin = 0;
};

std::string DbcCompileDatabase(const std::string& a_sourceXml, const CDbcSymbols& a_symbols)
{
    return DbcRunStep(CDbcDatabase(a_symbols), s_handlers, a_sourceXml);
}
