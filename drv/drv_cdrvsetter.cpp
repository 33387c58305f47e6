// New values, and the cameras that share them.

#include "drv/drv_cdrvsetter.h"

#include <algorithm>
#include <set>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cfgtags.h"
#include "drv/drv_cdrvreports.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

// ---- Which cameras

static std::vector<EDBBIN> GetDriverSetBin(const DrvSetRecord& a_record)
{
    const bool isBoth = a_record.cameraType == "frontrear";
    const bool isAll = a_record.windowType == "all";
    std::vector<EDBBIN> bins;
    const auto add = [&](const char* a_window, EDBBIN a_front, EDBBIN a_rear) {
        if (!isAll && a_record.windowType != a_window) {
            return;
        }
        if (isBoth || a_record.cameraType == "front") {
            bins.push_back(a_front);
        }
        if (isBoth || a_record.cameraType == "rear") {
            bins.push_back(a_rear);
        }
    };
    add("color", DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR);
    add("bitonal", DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR);
    return bins;
}

CDrvSetter::CDrvSetter(CDatabase& a_database, const DrvSetRecord& a_record)
    : m_database(a_database), m_record(a_record), m_bins(GetDriverSetBin(a_record))
{
}

// The capability that is set. While the sides are the same that is the front's, and the rear
// follows it.
CDbDatum* CDrvSetter::FindTarget(EDBID a_id, CDbDatum** a_linkedSide)
{
    CDbDatum* datum = nullptr;
    for (const EDBBIN bin : m_bins) {
        datum = datum == nullptr ? m_database.FindInBin(bin, a_id) : datum;
    }
    m_isBinned = datum != nullptr;
    datum = m_isBinned ? datum : m_database.Find(a_id);
    if (datum == nullptr) {
        return nullptr;
    }
    *a_linkedSide = m_database.GetLinkedSide(datum);
    if (*a_linkedSide != nullptr && DbIsRearBin(m_database.GetBin(datum))) {
        std::swap(datum, *a_linkedSide);
    }
    return datum;
}

// ---- A value

const char* CDrvSetter::SetCurrentLexicon()
{
    DbLookup2* const lookup = m_database.LookupDriverLexicon(m_record.id.c_str());
    CDbDatum* linkedSide = nullptr;
    CDbDatum* const datum = lookup == nullptr || m_record.id == "outputimagecount"
                                ? nullptr
                                : FindTarget(lookup->id, &linkedSide);
    if (datum == nullptr) {
        return "fail";
    }
    const char* const status = SetValue(datum);
    if (std::string_view(status) != "success") {
        return status;
    }
    if (lookup->id == DB_ID_SIDESDIFFERENT &&
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_ENABLE_COPY_SIDES_DIFFERENT, 0) !=
            0) {
        m_database.CopySidesDifferent();
    } else {
        CopyToOthers(datum, linkedSide);
    }
    return "success";
}

const char* CDrvSetter::SetValue(CDbDatum* a_datum)
{
    switch (m_database.GetAccess(a_datum)) {
    case DB_ACCESS_DISABLED:
        return "notavailable";
    case DB_ACCESS_HIDDEN:
    case DB_ACCESS_READONLY:
    case DB_ACCESS_READONLYHIDDEN:
        return "readonly";
    default:
        break;
    }

    const unsigned form = m_record.type & (DRV_SET_ENUM | DRV_SET_RANGE);
    const int number = atoi(m_record.value.c_str());
    EDBSTS status = DB_STS_FAILED;
    switch (m_database.GetContainerType(a_datum)) {
    case DB_CONTAINERTYPE_ENUM:
        status = form == DRV_SET_RANGE ? DB_STS_FAILED : SetCurrentLexiconEnum(a_datum);
        break;
    case DB_CONTAINERTYPE_STRING:
        status = m_database.SetCurrentString(a_datum, m_record.value.c_str());
        break;
    case DB_CONTAINERTYPE_RANGE:
        if (form == 0) {
            status = m_database.SetCurrentLong(a_datum, number);
        } else if (form == DRV_SET_RANGE) {
            status = m_database.RangeSetCurrent(a_datum, number, m_record.Number("rangemin"),
                                                m_record.Number("rangemax"),
                                                m_record.Number("rangestep"));
        }
        break;
    }
    return status == DB_STS_SUCCESS                                    ? "success"
           : status == DB_STS_BADVALUE || status == DB_STS_BADARGUMENT ? "badvalue"
           : status == DB_STS_NOTMODIFIABLE                            ? "notavailable"
                                                                       : "fail";
}

EDBSTS CDrvSetter::ReplaceList(CDbDatum* a_datum, const std::vector<int>& a_values)
{
    EDBSTS status = m_database.EnumDeleteAllItems(a_datum);
    for (const int value : a_values) {
        status = status == DB_STS_SUCCESS ? m_database.EnumAddItem(a_datum, value) : status;
    }
    return status;
}

// A list that can't be had, or a value that isn't in it, changes nothing.
EDBSTS CDrvSetter::SetCurrentLexiconEnum(CDbDatum* a_datum)
{
    const DbLookupEnum* const word =
        m_database.LookupLexiconEnum(m_database.LookupGet(a_datum), m_record.value.c_str());
    const auto isOffered = [&](int a_value) {
        const bool isThere = m_database.EnumHasDefaultItem(a_datum, a_value);
        if (!isThere) {
            OS_LOG_ERROR("App asked to add unsupported enum...%d", a_value);
        }
        return isThere;
    };
    if (word == nullptr || !std::ranges::all_of(m_record.values, isOffered)) {
        return DB_STS_BADVALUE;
    }
    std::vector<int> before;
    EDBSTS status = DB_STS_SUCCESS;
    const bool isListed = (m_record.type & DRV_SET_ENUM) != 0;
    if (isListed) {
        for (int index = 0; index < m_database.EnumGetItemCount(a_datum); ++index) {
            before.push_back(m_database.EnumGetItem(a_datum, index));
        }
        status = ReplaceList(a_datum, m_record.values);
    }
    if (status == DB_STS_SUCCESS) {
        status = m_database.EnumHasCurrentItem(a_datum, word->value)
                     ? m_database.SetCurrentLong(a_datum, word->value)
                     : DB_STS_BADVALUE;
    }
    if (isListed && status != DB_STS_SUCCESS) {
        std::ignore = ReplaceList(a_datum, before); // it was there a moment ago
    }
    return status;
}

// ---- Cameras that share it

// What can't be the same on the other side, or in the other image, stays as it is.
void CDrvSetter::Copy(EDBSTS (CDatabase::*a_copy)(CDbDatum*, CDbDatum*), CDbDatum* a_target,
                      CDbDatum* a_source)
{
    if (a_target != nullptr && a_source != nullptr) {
        std::ignore = (m_database.*a_copy)(a_target, a_source);
    }
}

void CDrvSetter::CopyDataContainer(CDbDatum* a_target, CDbDatum* a_source)
{
    if (a_target == nullptr || a_source == nullptr ||
        m_database.GetBin(a_target) == m_database.GetBin(a_source)) {
        return;
    }
    const EDBBIN target = m_database.GetBin(a_target);
    const EDBBIN source = m_database.GetBin(a_source);
    if (source == CDatabase::GetBinOtherSide(target)) {
        Copy(&CDatabase::CopySideToSide, a_target, a_source);
    } else if (source == CDatabase::GetBinSameSide(target)) {
        Copy(&CDatabase::CopyImageToImage, a_target, a_source);
    } else {
        Copy(&CDatabase::CopyImageToImage, a_target, m_database.GetDatumOtherSide(a_source));
    }
}

void CDrvSetter::CopyToOthers(CDbDatum* a_datum, CDbDatum* a_linkedSide)
{
    if (m_isBinned) {
        for (const EDBBIN bin : m_bins) {
            CopyDataContainer(m_database.FindInBin(bin, m_database.GetId(a_datum)), a_datum);
        }
        return;
    }
    Copy(&CDatabase::CopySideToSide, a_linkedSide, a_datum);
    Copy(&CDatabase::CopyImageToImage, m_database.GetLinkedImage(a_datum), a_datum);
    if (a_linkedSide != nullptr) {
        Copy(&CDatabase::CopyImageToImage, m_database.GetLinkedImage(a_linkedSide), a_linkedSide);
    }
}

// ---- Frames

void CDrvSetter::PlaceRegion(EDBBIN a_bin)
{
    const int x = m_record.Number("imageoffsetx");
    const int y = m_record.Number("imageoffsety");
    const int width = m_record.Number("imagewidth");
    const int height = m_record.Number("imageheight");
    const EDBID_WINDOW window = m_database.GetWindow();
    if (DrvRegionOf(m_record.id).ids.back() == DB_ID_UNDEFINED) {
        m_database.SetBarcodeSearchRegion(window, a_bin, x, y, width, height);
    } else {
        m_database.SetFrameAngle(window, a_bin, x, y, width, height,
                                 m_record.Number("imageskewangle"));
    }
}

// The first that is refused ends it.
EDBSTS CDrvSetter::SetRegionRanges(EDBBIN a_bin)
{
    const std::array<EDBID, 5>& ids = DrvRegionOf(m_record.id).ids;
    for (size_t index = 0; index < ids.size(); ++index) {
        const std::string name = g_drvRegionElements[index];
        CDbDatum* const datum = m_database.FindInBin(a_bin, ids[index]);
        const EDBSTS status = m_database.RangeSetCurrent(
            datum, m_record.Number(name), m_record.Number(name + ".rangemin"),
            m_record.Number(name + ".rangemax"), m_record.Number(name + ".rangestep"));
        if (status != DB_STS_SUCCESS) {
            OS_LOG_DEBUG("Failed to set range %d...", ids[index]);
            return DB_STS_BADVALUE;
        }
        Copy(&CDatabase::CopySideToSide, m_database.GetLinkedSide(datum), datum);
    }
    return DB_STS_SUCCESS;
}

const char* CDrvSetter::SetRegion()
{
    const DrvRegion& region = DrvRegionOf(m_record.id);
    const bool isFrame = region.ids.back() != DB_ID_UNDEFINED;
    const bool hasRanges = isFrame && (m_record.type & DRV_SET_REGIONRANGES) != 0;
    CDbDatum* linkedSide = nullptr;
    CDbDatum* const width = FindTarget(region.ids[2], &linkedSide);
    if (width == nullptr) {
        return "fail";
    }
    const EDBBIN bin = m_database.GetBin(width);
    CDbDatum* const height = m_database.FindInBin(bin, region.ids[3]);
    const auto limit = [&](const char* a_given, int (CDatabase::*a_current)(const CDbDatum*),
                           const CDbDatum* a_datum) {
        return hasRanges ? m_record.Number(a_given) : (m_database.*a_current)(a_datum);
    };
    if (isFrame && !m_database.IsValidFrame(
                       m_record.Number("imageoffsetx"), m_record.Number("imageoffsety"),
                       m_record.Number("imagewidth"), m_record.Number("imageheight"),
                       m_record.Number("imageskewangle"),
                       limit("imagewidth.rangemin", &CDatabase::RangeGetCurrentMin, width),
                       limit("imageheight.rangemin", &CDatabase::RangeGetCurrentMin, height),
                       limit("imagewidth.rangemax", &CDatabase::RangeGetCurrentMax, width),
                       limit("imageheight.rangemax", &CDatabase::RangeGetCurrentMax, height))) {
        OS_LOG_DEBUG("Invalid frame...");
        return "badvalue";
    }

    if (hasRanges) {
        if (SetRegionRanges(bin) != DB_STS_SUCCESS) {
            return "badvalue";
        }
    } else {
        PlaceRegion(bin);
        if (linkedSide != nullptr) {
            PlaceRegion(m_database.GetBin(linkedSide));
        }
    }
    for (const EDBBIN other : m_isBinned ? m_bins : std::vector<EDBBIN>()) {
        if (m_database.FindInBin(other, region.ids.front()) == nullptr) {
            continue;
        }
        PlaceRegion(other);
        for (const EDBID id : region.ids) {
            CopyDataContainer(m_database.FindInBin(other, id), m_database.FindInBin(bin, id));
        }
    }
    return "success";
}

// ---- Windows

// Those of the list are on, and no others.
const char* CDrvSetter::SetWindowEnabledList()
{
    DbLookup2* const tags = m_database.LookupEdbid(DB_ID_WINDOWBIN);
    const auto camera = [this](int a_window) {
        return m_database.FindInWindowBin(a_window, DB_ID_CAMERAENABLE);
    };
    std::set<int> wanted;
    for (const std::string& tag : m_record.list) {
        const DbLookupEnum* const window = m_database.LookupLexiconEnum(tags, tag.c_str());
        if (window == nullptr || camera(window->value) == nullptr) {
            OS_LOG_SEVERE("unrecognized windowtag...%zu %s", wanted.size(), tag.c_str());
            return "fail";
        }
        wanted.insert(window->value);
    }
    for (const bool isOn : {true, false}) {
        const int value = isOn ? DB_ID_CAMERAENABLE_ENUM_TRUE : DB_ID_CAMERAENABLE_ENUM_FALSE;
        for (int window = 0; window <= DB_ID_WINDOWBIN_ENUM_REARCOLOR_10; ++window) {
            if (wanted.contains(window) == isOn && camera(window) != nullptr &&
                m_database.GetCurrentLong(camera(window)) != value &&
                m_database.SetCurrentLong(camera(window), value) != DB_STS_SUCCESS) {
                OS_LOG_ERROR("camera %d can't be turned %s", window, isOn ? "on" : "off");
            }
        }
    }
    const auto differ = [this](EDBBIN a_front, EDBBIN a_rear) {
        return m_database.GetCameraEnable(a_front) != m_database.GetCameraEnable(a_rear);
    };
    if (m_database.GetCurrentLongFromId(DB_ID_SIDESDIFFERENT) == DB_ID_SIDESDIFFERENT_ENUM_FALSE &&
        (differ(DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR) ||
         differ(DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR))) {
        std::ignore = m_database.SetCurrentLongFromId(
            DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE); // as the cameras already do
    }
    return "success";
}
