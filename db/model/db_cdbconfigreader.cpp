// Reads the elements of a <reportinquiry> and stores them as keys.

#include "db/model/db_cdbconfigreader.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <string>
#include <utility>

#include "db/model/db_cdbconfig.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmldocument.h"

namespace {

// The feeder and the flatbed have their own values for the ids in these three arrays.
constexpr std::string_view s_deviceRanges[] = {"barcodecount", "sheetheight", "sheetwidth"};
constexpr std::string_view s_deviceLists[] = {
    "background",        "backgroundrear",      "barcodesearcharea",
    "barcodesearchmode", "barcodetype",         "calibrationtype",
    "diagnostictype",    "frontside",           "illumination",
    "language",          "metertype",           "imagerotateorthogonalcharset",
    "sheetalignment",    "usenotificationonly",
};
constexpr std::string_view s_deviceFlags[] = {
    "calibrationtypeenabled",
    "ecdo",
    "ecdoincludenondropped",
    "metertypeenabled",
};

// Elements that follow an <id> and describe it. Other elements are ignored.
constexpr std::string_view s_valueElements[] = {"rangemin", "rangemax", "value"};

bool ContainsId(std::span<const std::string_view> a_ids, std::string_view a_id)
{
    return std::ranges::find(a_ids, a_id) != a_ids.end();
}

class Reader {
public:
    Reader(CDbConfig& a_config, const DbConfigSource& a_source)
        : m_config(a_config), m_source(a_source), m_isFlatbed(a_source.isFlatbed)
    {
    }
    bool Read(std::string_view a_document);

private:
    struct Element {
        std::string_view name;
        bool (Reader::*read)(const OsXmlAtom& a_element);
        std::span<const Element> children; // the elements that can occur in this one
    };
    static constexpr size_t ms_longestId = 63;
    // The number of rows at the beginning of ms_root whose elements can also occur in
    // <inquiryflatbed> and <stamp>.
    static constexpr size_t ms_sharedRows = 4;
    static const Element ms_flag[];
    static const Element ms_friendlyName[];
    static const Element ms_device[];
    static const Element ms_flatbedViaAdf[];
    static const Element ms_root[];

    // Calls Element::read for each child element that a_elements lists. Other elements are ignored.
    bool ReadChildren(const OsXmlAtom& a_parent, std::span<const Element> a_elements);
    template <class Visit>
    bool ReadValues(const OsXmlAtom& a_element, const Visit& a_visit);

    bool ReadRange(const OsXmlAtom& a_element);
    bool ReadEnum(const OsXmlAtom& a_element);
    bool ReadString(const OsXmlAtom& a_element);
    bool ReadFlag(const OsXmlAtom& a_element);
    bool ReadSorting(const OsXmlAtom& a_element);
    bool ReadFlatbed(const OsXmlAtom& a_element);
    bool ReadStamp(const OsXmlAtom& a_element);
    bool ReadDeviceList(const OsXmlAtom& a_element);
    bool ReadFriendlyName(const OsXmlAtom& a_element);
    bool EnterElement(const OsXmlAtom&) { return true; }

    EDBCONFIGTARGET GetCurrentDevice() const
    {
        return m_isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    }
    EDBCONFIGTARGET GetDeviceOfKey(bool a_isDeviceSpecific) const
    {
        return a_isDeviceSpecific ? GetCurrentDevice() : DB_CONFIGTARGET_COMMON;
    }
    std::string AddPrefix(std::string_view a_id) const
    {
        std::string id(m_source.prefix);
        return (id.empty() ? id : id + "_").append(a_id);
    }

    CDbConfig& m_config;
    const DbConfigSource m_source;
    bool m_isFlatbed;
    OsXmlDocument m_document;
};

const Reader::Element Reader::ms_flag[] = {{"id", &Reader::ReadFlag, {}}};
const Reader::Element Reader::ms_friendlyName[] = {
    {"devicefriendlyname", &Reader::ReadFriendlyName, {}},
};
const Reader::Element Reader::ms_device[] = {{"device", &Reader::EnterElement, ms_friendlyName}};
const Reader::Element Reader::ms_flatbedViaAdf[] = {
    {"flatbedviaadf", &Reader::EnterElement, ms_device}};
const Reader::Element Reader::ms_root[] = {
    {"range", &Reader::ReadRange, {}},
    {"enum", &Reader::ReadEnum, {}},
    {"string", &Reader::ReadString, {}},
    {"supported", &Reader::EnterElement, ms_flag},
    {"sortbarcode", &Reader::ReadSorting, {}},
    {"sortmultifeed", &Reader::ReadSorting, {}},
    {"sortpatch", &Reader::ReadSorting, {}},
    {"sortsize", &Reader::ReadSorting, {}},
    {"sortapp", &Reader::ReadSorting, {}},
    {"inquiryflatbed", &Reader::ReadFlatbed, {}},
    {"stamp", &Reader::ReadStamp, {ms_root, ms_sharedRows}},
    {"devdevicelist", &Reader::ReadDeviceList, ms_flatbedViaAdf},
};

bool Reader::Read(std::string_view a_document)
{
    if (m_document.Load(a_document.data(), a_document.size()) != OS_STS_SUCCESS) {
        return false;
    }
    const OsXmlAtom* root = m_document.Root();
    return root == nullptr || m_document.Name(*root) != "reportinquiry" ||
           ReadChildren(*root, ms_root);
}

bool Reader::ReadChildren(const OsXmlAtom& a_parent, std::span<const Element> a_elements)
{
    for (const OsXmlAtom* child = a_parent.FirstChild(); child != nullptr;
         child = child->NextSibling()) {
        const auto element = std::ranges::find(a_elements, m_document.Name(*child), &Element::name);
        if (element != a_elements.end() &&
            (!(this->*element->read)(*child) || !ReadChildren(*child, element->children))) {
            return false;
        }
    }
    return true;
}

// a_element contains an <id>, followed by elements that describe it, such as <value>. Calls a_visit
// for each of these elements.
template <class Visit>
bool Reader::ReadValues(const OsXmlAtom& a_element, const Visit& a_visit)
{
    std::string_view id;
    for (const OsXmlAtom* child = a_element.FirstChild(); child != nullptr;
         child = child->NextSibling()) {
        const std::string_view name = m_document.Name(*child);
        const std::string_view value = m_document.Data(*child);
        if (name == "id") {
            if (!id.empty()) {
                OS_LOG_SEVERE("cfg>>> we already have an id...<%.*s> vs <%.*s>", int(id.size()),
                              id.data(), int(value.size()), value.data());
                return false;
            }
            if (value.size() > ms_longestId) {
                OS_LOG_SEVERE("cfg>>> id is too long...<%.*s>", int(value.size()), value.data());
                return false;
            }
            id = value;
        } else if (!ContainsId(s_valueElements, name)) {
            continue;
        } else if (id.empty()) {
            OS_LOG_SEVERE("cfg>>> id had not been specified...<%.*s>", int(value.size()),
                          value.data());
            return false;
        } else {
            a_visit(id, name, value);
        }
    }
    return true;
}

bool Reader::ReadRange(const OsXmlAtom& a_element)
{
    return ReadValues(a_element, [this](std::string_view a_id, std::string_view a_name,
                                        std::string_view a_value) {
        const std::string id = AddPrefix(a_id);
        const EDBCONFIGTARGET target = GetDeviceOfKey(ContainsId(s_deviceRanges, a_id));
        // strtoull stops at the tag after the number.
        const uint64_t number = std::strtoull(a_value.data(), nullptr, 10);
        if (a_name == "rangemin") {
            m_config.RangeSetMin(id, number, target);
        } else if (a_name == "rangemax") {
            m_config.RangeSetMax(id, number, target);
        }
    });
}

bool Reader::ReadEnum(const OsXmlAtom& a_element)
{
    return ReadValues(a_element, [this](std::string_view a_id, std::string_view a_name,
                                        std::string_view a_value) {
        if (a_name == "value") {
            const std::string id =
                AddPrefix(m_source.isImaging ? "mirel" + std::string(a_id) : a_id);
            m_config.EnumAdd(id, a_value, GetDeviceOfKey(ContainsId(s_deviceLists, a_id)));
        }
    });
}

bool Reader::ReadString(const OsXmlAtom& a_element)
{
    return ReadValues(a_element, [this](std::string_view a_id, std::string_view a_name,
                                        std::string_view a_value) {
        if (a_name != "value") {
            return;
        }
        if (a_id == "serialnumber") { // a device may have several serial numbers
            m_config.EnumAdd(AddPrefix(a_id), a_value, GetCurrentDevice());
        } else {
            m_config.SetString(AddPrefix(a_id), a_value);
        }
    });
}

bool Reader::ReadFlag(const OsXmlAtom& a_element)
{
    const std::string_view id = m_document.Data(a_element);
    if (id == "ia") { // the model supports image addresses
        m_config.EnumAdd("indexingformat", "none");
        m_config.EnumAdd("indexingformat", "imageaddress");
    } else if (!id.empty()) {
        // The front end TWAINBridge supports only one device. For this front end, the key
        // "paperdetectable" must apply to both the feeder and the flatbed.
        const bool isFlatbedPaper = id == "paperdetectable" && m_isFlatbed &&
                                    COsCfg::GetLong(OS_CFGTAG_APPLICATION_TWAIN_BRIDGE, 0) == 0;
        m_config.Add(id, GetDeviceOfKey(isFlatbedPaper || ContainsId(s_deviceFlags, id)));
    }
    return true;
}

// Stores the element as XML text, because CDbSortChoices reads it later.
bool Reader::ReadSorting(const OsXmlAtom& a_element)
{
    const std::string name(m_document.Name(a_element));
    const std::string text =
        "\t\t<" + name + ">" + std::string(m_document.Data(a_element)) + "</" + name + ">\n";
    m_config.SetString(AddPrefix(name), text);
    return true;
}

// This element describes the flatbed, even if it is in the inquiry of a feeder.
bool Reader::ReadFlatbed(const OsXmlAtom& a_element)
{
    const bool wasFlatbed = std::exchange(m_isFlatbed, true);
    m_config.Add("inquiryflatbed");
    m_config.Add("metertypeenabled", DB_CONFIGTARGET_FLATBED);
    m_config.Add("calibrationtypeenabled", DB_CONFIGTARGET_FLATBED);
    const bool isRead = ReadChildren(a_element, {ms_root, ms_sharedRows});
    m_isFlatbed = wasFlatbed;
    return isRead;
}

bool Reader::ReadStamp(const OsXmlAtom&)
{
    m_config.Add("stamp");
    return true;
}

bool Reader::ReadDeviceList(const OsXmlAtom& a_element)
{
    m_config.SetString("devdevicelist", m_document.Data(a_element));
    return true;
}

bool Reader::ReadFriendlyName(const OsXmlAtom& a_element)
{
    m_config.SetString("devicefriendlyname", m_document.Data(a_element), DB_CONFIGTARGET_FLATBED);
    return true;
}

} // namespace

bool DbReadConfigDocument(CDbConfig& a_config, std::string_view a_xml,
                          const DbConfigSource& a_source)
{
    const bool isRead = Reader(a_config, a_source).Read(a_xml);
    if (!isRead) {
        OS_LOG_ERROR("cfg>>> DispatchLoadAndDispatch failed...");
    }
    return isRead;
}
