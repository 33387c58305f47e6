// CDbFrame: calculates frames and paper sizes.

#include "db/paper/db_cdbframe.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>
#include <string>
#include <string_view>
#include <strings.h>

#include "db/model/db_lock.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

// ---- Frames

namespace {

struct Corner {
    int64_t x;
    int64_t y;
};

} // namespace

// Returns the corners of a rotated frame. The first one is at the frame's offset, around which the
// frame is rotated.
static std::array<Corner, 4> GetFrameCorners(int a_x, int a_y, int a_width, int a_height,
                                             int a_angle)
{
    constexpr double unitsPerDegree = 10'000;
    const double angle = a_angle / unitsPerDegree * std::numbers::pi / 180;
    const double sine = std::sin(angle);
    const double cosine = std::cos(angle);
    const auto at = [=](double a_across, double a_down) {
        return Corner{a_x + static_cast<int64_t>(a_across * cosine - a_down * sine),
                      a_y + static_cast<int64_t>(a_across * sine + a_down * cosine)};
    };
    return {at(0, 0), at(a_width, 0), at(0, a_height), at(a_width, a_height)};
}

static const char* FindFrameError(int a_x, int a_y, int a_width, int a_height, int a_angle)
{
    constexpr int fullTurn = 3'600'000;
    return a_x < 0                                     ? "a_lFrameXoffset < 0"
           : a_y < 0                                   ? "a_lFrameYoffset < 0"
           : a_width <= 0                              ? "a_lFrameWidth <= 0"
           : a_height <= 0                             ? "a_lFrameHeight <= 0"
           : a_angle < -fullTurn || a_angle > fullTurn ? "a_lFrameAngle out of range"
                                                       : nullptr;
}

bool CDbFrame::IsValidFrame(int a_x, int a_y, int a_width, int a_height, int a_angle,
                            int a_minWidth, int a_minHeight, int a_maxWidth, int a_maxHeight)
{
    const char* fault = FindFrameError(a_x, a_y, a_width, a_height, a_angle);
    if (fault == nullptr && a_width < a_minWidth) {
        fault = "a_lFrameWidth < a_lMinWidth";
    } else if (fault == nullptr && a_height < a_minHeight) {
        fault = "a_lFrameHeight < a_lMinHeight";
    }
    if (fault != nullptr) {
        OS_LOG_DEBUG("%s", fault);
        return false;
    }
    const auto corners = GetFrameCorners(a_x, a_y, a_width, a_height, a_angle);
    OS_LOG_DEBUG("a_lFrameXoffset:%d a_lFrameYoffset:%d a_lFrameWidth:%d a_lFrameHeight:%d "
                 "a_lFrameAngle:%d a_lPhysicalWidth:%d a_lPhysicalHeight:%d  "
                 "(x,y):(%d,%d);(%d,%d);(%d,%d);(%d,%d)",
                 a_x, a_y, a_width, a_height, a_angle, a_maxWidth, a_maxHeight,
                 static_cast<int>(corners[0].x), static_cast<int>(corners[0].y),
                 static_cast<int>(corners[1].x), static_cast<int>(corners[1].y),
                 static_cast<int>(corners[2].x), static_cast<int>(corners[2].y),
                 static_cast<int>(corners[3].x), static_cast<int>(corners[3].y));
    int number = 0;
    for (const Corner& corner : corners) {
        if (corner.x < 0 || corner.x > a_maxWidth) {
            OS_LOG_DEBUG("(X%d < 0) || (X%d > a_lPhysicalWidth)", number, number);
            return false;
        }
        if (corner.y < 0 || corner.y > a_maxHeight) {
            OS_LOG_DEBUG("(Y%d < 0) || (Y%d > a_lPhysicalHeight)", number, number);
            return false;
        }
        ++number;
    }
    return true;
}

int CDbFrame::GetMaxHeight(int a_x, int a_y, int a_width, int a_height, int a_angle)
{
    if (a_angle == 0) {
        return a_height;
    }
    if (const char* const fault = FindFrameError(a_x, a_y, a_width, a_height, a_angle)) {
        OS_LOG_DEBUG("%s", fault);
        return 0;
    }
    const auto corners = GetFrameCorners(a_x, a_y, a_width, a_height, a_angle);
    const int64_t lowest = std::ranges::max(corners, {}, &Corner::y).y;
    return static_cast<int>(std::min<int64_t>(lowest - a_y, std::numeric_limits<int>::max()));
}

// ---- Paper sizes

namespace {

struct PaperSize {
    int value;
    int width;
    int height;
};

} // namespace

static constexpr PaperSize s_sizes[] = {
    {DB_ID_SUPPORTEDSIZES_ENUM_NONE, 14400, 31200},
    {DB_ID_SUPPORTEDSIZES_ENUM_USLETTER, 10200, 13200},
    {DB_ID_SUPPORTEDSIZES_ENUM_USLEGAL, 10200, 16800},
    {DB_ID_SUPPORTEDSIZES_ENUM_A5, 6984, 9912},
    {DB_ID_SUPPORTEDSIZES_ENUM_USLEDGER, 13200, 20400},
    {DB_ID_SUPPORTEDSIZES_ENUM_USEXECUTIVE, 8700, 12600},
    {DB_ID_SUPPORTEDSIZES_ENUM_A3, 14028, 19836},
    {DB_ID_SUPPORTEDSIZES_ENUM_B3, 16668, 23616},
    {DB_ID_SUPPORTEDSIZES_ENUM_A6, 4956, 6984},
    {DB_ID_SUPPORTEDSIZES_ENUM_C4, 10812, 15300},
    {DB_ID_SUPPORTEDSIZES_ENUM_C5, 7644, 10812},
    {DB_ID_SUPPORTEDSIZES_ENUM_C6, 5376, 7644},
    {DB_ID_SUPPORTEDSIZES_ENUM_4A0, 79464, 112344},
    {DB_ID_SUPPORTEDSIZES_ENUM_2A0, 56172, 79464},
    {DB_ID_SUPPORTEDSIZES_ENUM_A0, 39732, 56172},
    {DB_ID_SUPPORTEDSIZES_ENUM_A1, 28056, 39732},
    {DB_ID_SUPPORTEDSIZES_ENUM_A2, 19836, 28056},
    {DB_ID_SUPPORTEDSIZES_ENUM_A4, 9912, 14028},
    {DB_ID_SUPPORTEDSIZES_ENUM_A7, 3492, 4956},
    {DB_ID_SUPPORTEDSIZES_ENUM_A8, 2448, 3492},
    {DB_ID_SUPPORTEDSIZES_ENUM_A9, 1740, 2448},
    {DB_ID_SUPPORTEDSIZES_ENUM_A10, 1224, 1740},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB0, 47244, 66792},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB1, 33396, 47244},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB2, 23616, 33396},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB3, 16668, 23616},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB4, 11808, 16668},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB5, 8304, 11808},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB6, 5904, 8304},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB7, 4152, 5904},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB8, 2928, 4152},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB9, 2076, 2928},
    {DB_ID_SUPPORTEDSIZES_ENUM_ISOB10, 1464, 2076},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB0, 48660, 68784},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB1, 34392, 48660},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB2, 24324, 34392},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB3, 17196, 24324},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB4, 12132, 17196},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB5, 8592, 12132},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB6, 6036, 8592},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB7, 4296, 6036},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB8, 3012, 4296},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB9, 2124, 3012},
    {DB_ID_SUPPORTEDSIZES_ENUM_JISB10, 1500, 2124},
    {DB_ID_SUPPORTEDSIZES_ENUM_C0, 43320, 61272},
    {DB_ID_SUPPORTEDSIZES_ENUM_C1, 30612, 43320},
    {DB_ID_SUPPORTEDSIZES_ENUM_C2, 21636, 30612},
    {DB_ID_SUPPORTEDSIZES_ENUM_C3, 15300, 21636},
    {DB_ID_SUPPORTEDSIZES_ENUM_C7, 3816, 5376},
    {DB_ID_SUPPORTEDSIZES_ENUM_C8, 2688, 3816},
    {DB_ID_SUPPORTEDSIZES_ENUM_C9, 1884, 2688},
    {DB_ID_SUPPORTEDSIZES_ENUM_C10, 1320, 1884},
    {DB_ID_SUPPORTEDSIZES_ENUM_USSTATEMENT, 6600, 10200},
    {DB_ID_SUPPORTEDSIZES_ENUM_BUSINESSCARD, 4248, 2376},
    {DB_ID_SUPPORTEDSIZES_ENUM_6X5, 7200, 6000},
    {DB_ID_SUPPORTEDSIZES_ENUM_12X12, 14400, 14400},
    {DB_ID_SUPPORTEDSIZES_ENUM_3X5, 4200, 6000},
    {DB_ID_SUPPORTEDSIZES_ENUM_4X6, 4800, 7200},
    {DB_ID_SUPPORTEDSIZES_ENUM_5X7, 6000, 8400},
    {DB_ID_SUPPORTEDSIZES_ENUM_8X10, 9600, 12000},
    {DB_ID_SUPPORTEDSIZES_ENUM_4X7, 4800, 8400},
    {DB_ID_SUPPORTEDSIZES_ENUM_4X10, 4800, 12000},
    {DB_ID_SUPPORTEDSIZES_ENUM_100X150, 4716, 7080},
    {DB_ID_SUPPORTEDSIZES_ENUM_122X177, 6000, 8352},
    {DB_ID_SUPPORTEDSIZES_ENUM_90X130, 4248, 6132},
    {DB_ID_SUPPORTEDSIZES_ENUM_57X88, 2688, 4152},
    {DB_ID_SUPPORTEDSIZES_ENUM_5X3, 6000, 4200},
    {DB_ID_SUPPORTEDSIZES_ENUM_6X4, 7200, 4800},
    {DB_ID_SUPPORTEDSIZES_ENUM_7X5, 8400, 6000},
    {DB_ID_SUPPORTEDSIZES_ENUM_7X4, 8400, 4800},
    {DB_ID_SUPPORTEDSIZES_ENUM_150X100, 7080, 4716},
    {DB_ID_SUPPORTEDSIZES_ENUM_177X127, 8352, 6000},
    {DB_ID_SUPPORTEDSIZES_ENUM_130X90, 6132, 4248},
    {DB_ID_SUPPORTEDSIZES_ENUM_88X57, 4152, 2688},
};
static_assert(std::ranges::all_of(s_sizes, [](const PaperSize& a_size) {
    return &a_size - s_sizes == a_size.value - DB_ID_SUPPORTEDSIZES_ENUM_NONE;
}));

static constexpr int s_firstUserSize = DB_ID_SUPPORTEDSIZES_ENUM_USER0;
// The paper sizes that users have defined. They are empty until LoadCustomSupportedSizes is called.
static std::array<PaperSize, 10> s_userSizes OS_GUARDED_BY(g_dbLock);
static constexpr int s_lastSize = s_firstUserSize + static_cast<int>(s_userSizes.size()) - 1;

static PaperSize GetPaperSize(int a_value)
{
    const OsGuard guard(g_dbLock);
    return a_value < s_firstUserSize ? s_sizes[a_value - DB_ID_SUPPORTEDSIZES_ENUM_NONE]
                                     : s_userSizes[a_value - s_firstUserSize];
}

int CDbFrame::SupportedSizesFromCurrentFrame(int a_x, int a_y, int a_width, int a_height)
{
    OS_LOG_DEBUG("a_lFrameXoffset:%d a_lFrameYoffset:%d a_lFrameWidth:%d a_lFrameHeight:%d", a_x,
                 a_y, a_width, a_height);
    const bool canHaveName = a_y == 0 && a_width > 0 && a_height > 0;
    for (int value = DB_ID_SUPPORTEDSIZES_ENUM_NONE + 1; canHaveName && value <= s_lastSize;
         ++value) {
        const PaperSize size = GetPaperSize(value);
        if (size.width == a_width && size.height == a_height) {
            return value;
        }
    }
    return DB_ID_SUPPORTEDSIZES_ENUM_NONE;
}

int CDbFrame::Cvt1200FromSupportedSizes(int a_paperSize, bool a_isCentered, int a_width,
                                        int a_height, int a_id)
{
    if (a_paperSize < DB_ID_SUPPORTEDSIZES_ENUM_NONE || a_paperSize > s_lastSize) {
        OS_LOG_ERROR("bad a_edbidsupportedsizes...%d", a_paperSize);
        return 0;
    }
    constexpr int grain = 12; // offsets are multiples of 1/100 inch
    const bool isFree = a_paperSize == DB_ID_SUPPORTEDSIZES_ENUM_NONE;
    const PaperSize size = GetPaperSize(a_paperSize);
    switch (a_id) {
    case DB_ID_FRAMEWIDTH:
        return isFree ? a_width : size.width;
    case DB_ID_FRAMEHEIGHT:
        return isFree ? a_height : size.height;
    case DB_ID_FRAMEXOFFSET:
        return isFree || !a_isCentered ? 0 : (a_width - size.width) / 2 / grain * grain;
    case DB_ID_FRAMEYOFFSET:
        return 0;
    default:
        OS_LOG_ERROR("Unrecognized frame side...%d", a_id);
        return 0;
    }
}

// ---- Paper sizes that users have defined

// Splits a line of the configuration into the name, the unit, the width and the height. The width
// and the height consist of two words each: a whole number, and hundredths.
static std::array<std::string_view, 6> SplitSizeLine(std::string_view a_line)
{
    constexpr std::string_view blanks = " \t";
    std::array<std::string_view, 6> words;
    for (std::string_view& word : words) {
        a_line.remove_prefix(std::min(a_line.find_first_not_of(blanks), a_line.size()));
        word = a_line.substr(0, a_line.find_first_of(blanks));
        a_line.remove_prefix(word.size());
    }
    return words;
}

static int ParseLength(bool a_isInches, std::string_view a_whole, std::string_view a_hundredths)
{
    constexpr int64_t perInch = 1200;
    constexpr int64_t hundredthsPerInch = 254; // one inch is 2.54 cm
    int whole = 0;
    int hundredths = 0;
    std::from_chars(a_whole.data(), a_whole.data() + a_whole.size(), whole);
    std::from_chars(a_hundredths.data(), a_hundredths.data() + a_hundredths.size(), hundredths);
    const int64_t length = (whole * int64_t{100} + hundredths) * perInch;
    const int64_t result = length / (a_isInches ? 100 : hundredthsPerInch);
    return result > 0 && result <= std::numeric_limits<int>::max() ? static_cast<int>(result) : 0;
}

void CDbFrame::LoadCustomSupportedSizes()
{
    const OsGuard guard(g_dbLock);
    for (unsigned tag = OS_CFGTAG_N0; tag <= OS_CFGTAG_N50; ++tag) {
        const std::string_view line = COsCfg::GetText(OS_CFGSECTION_SUPPORTEDSIZES, tag);
        if (line.empty()) {
            return;
        }
        const auto words = SplitSizeLine(line);
        if (words.back().empty()) {
            continue;
        }
        const bool isInches =
            words[1].size() == 6 && strncasecmp(words[1].data(), "inches", 6) == 0;
        for (int own = 0; own < static_cast<int>(s_userSizes.size()); ++own) {
            if (line.find("USER" + std::to_string(own)) != line.npos) {
                s_userSizes[own] = {s_firstUserSize + own,
                                    ParseLength(isInches, words[2], words[3]),
                                    ParseLength(isInches, words[4], words[5])};
            }
        }
    }
}
