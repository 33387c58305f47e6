#include "simulator/picture.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

// What a missing frame or an odd wish leaves open, the sheet decides.
static Window Complete(Window a_window, const Page& a_page)
{
    if (!a_window.isFramed || a_window.width <= 0 || a_window.height <= 0) {
        a_window.left = a_window.top = 0;
        a_window.width = a_page.width;
        a_window.height = a_page.height;
    }
    const std::string_view fitting = a_window.format == "bw" ? "group4" : "jpeg";
    if (a_window.compression != fitting) {
        a_window.compression = "none";
    }
    return a_window;
}

static Raster RasterOf(const Window& a_window)
{
    const auto pixels = [&](int length) {
        return static_cast<int>(static_cast<int64_t>(length) * a_window.dpi / UnitsPerInch);
    };
    return {a_window.dpi, pixels(a_window.width), pixels(a_window.height), a_window.left,
            a_window.top};
}

// The row of the image at that height of the sheet.
static int RowAt(const Raster& a_raster, int a_y)
{
    return std::clamp((a_y - a_raster.top) * a_raster.dpi / UnitsPerInch, 0, a_raster.height);
}

Picture::Picture(const Window& a_window, const Page& a_page)
    : m_asked(a_window), m_window(Complete(a_window, a_page)), m_page(a_page),
      m_raster(RasterOf(m_window)), m_numberRow(RowAt(m_raster, Page::NumberTop)),
      m_number(m_raster, m_numberRow, RowAt(m_raster, Page::NumberBottom))
{
    constexpr int most = 256; // rows at a time, so that large pages don't need much memory
    size_t ink = 0;
    const auto encode = [&](int from, int to) {
        std::string rows;
        for (int row = from; row < to; row += most) {
            Canvas canvas(m_raster, row, std::min(row + most, to));
            m_page.Draw(&canvas);
            ink += canvas.Ink();
            rows += Encode(canvas);
        }
        return rows;
    };
    m_above = encode(0, m_numberRow);
    m_page.Draw(&m_number);
    m_below = encode(RowAt(m_raster, Page::NumberBottom), m_raster.height);
    const size_t pixels =
        std::max(static_cast<size_t>(m_raster.width) * m_raster.height, size_t{1});
    m_inkPercent = static_cast<int>((ink * 100 + pixels - 1) / pixels);
}

std::string Picture::Encode(const Canvas& a_rows) const
{
    std::string rows = m_window.format == "bw"       ? a_rows.Bits()
                       : m_window.format == "gray_8" ? a_rows.Grays()
                                                     : a_rows.Colors();
    if (m_window.isInverted) {
        std::transform(rows.begin(), rows.end(), rows.begin(),
                       [](char each) { return static_cast<char>(~each); });
    }
    return rows;
}

bool Picture::Shows(const Window& a_window, const Page& a_page) const
{
    return m_asked == a_window && m_page == a_page;
}

static bool WriteAll(int a_file, std::string_view a_bytes)
{
    while (!a_bytes.empty()) {
        const ssize_t written = write(a_file, a_bytes.data(), a_bytes.size());
        if (written <= 0) {
            return false;
        }
        a_bytes.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

size_t Picture::Write(const std::string& a_path, int a_number) const
{
    Canvas number = m_number;
    m_page.DrawNumber(&number, a_number);
    const std::string between = Encode(number);

    const int file = open(a_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    const bool isWritten =
        file >= 0 && WriteAll(file, m_above) && WriteAll(file, between) && WriteAll(file, m_below);
    if (file >= 0) {
        close(file);
    }
    return isWritten ? m_above.size() + between.size() + m_below.size() : 0;
}
