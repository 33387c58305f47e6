#include "simulator/picture.h"

#include <algorithm>
#include <fcntl.h>
#include <future>
#include <unistd.h>

#include "simulator/group4.h"

// Returns a_window with valid values. If it has no valid frame, the image shows the complete sheet.
static Window CompleteWindow(Window a_window, const Page& a_page)
{
    if (!a_window.isFramed || a_window.width <= 0 || a_window.height <= 0) {
        a_window.left = a_window.top = 0;
        a_window.width = a_page.width;
        a_window.height = a_page.height;
    } else if (a_window.transport > 0) {
        // The sheet is centered in the feeder. Like the positions of frames, its position is
        // rounded to 1/100 inch.
        a_window.sheet = (a_window.transport - a_page.width) / 24 * 12;
    }
    const std::string_view fitting = a_window.format == "bw" ? "group4" : "jpeg";
    if (a_window.compression != fitting) {
        a_window.compression = "none";
    }
    return a_window;
}

static Raster GetRaster(const Window& a_window)
{
    const auto pixels = [&](int length) {
        return static_cast<int>(static_cast<int64_t>(length) * a_window.dpi / UnitsPerInch);
    };
    return {a_window.dpi, pixels(a_window.width), pixels(a_window.height),
            a_window.left - a_window.sheet, a_window.top};
}

// Returns the row of the image that shows the position a_y of the sheet, rounded down to a row at
// which a part of a JPEG image can begin.
static int GetRowAt(const Raster& a_raster, int a_y)
{
    const int row = (a_y - a_raster.top) * a_raster.dpi / UnitsPerInch;
    return std::clamp(row / JpegEncoder::RowStep * JpegEncoder::RowStep, 0, a_raster.height);
}

Picture::Picture(const Window& a_window, const Page& a_page)
    : m_requestedWindow(a_window), m_window(CompleteWindow(a_window, a_page)), m_page(a_page),
      m_raster(GetRaster(m_window)), m_numberRow(GetRowAt(m_raster, Page::NumberTop)),
      m_numberRows(m_raster, m_numberRow, GetRowAt(m_raster, Page::NumberEnd))
{
    if (m_window.compression == "jpeg") {
        m_jpeg.emplace(m_raster.width, m_raster.height, m_raster.dpi, m_window.format == "rgb_24",
                       m_window.quality);
    }
    m_page.Draw(&m_numberRows);
    std::atomic<size_t> ink = m_numberRows.CountDarkPixelsOfSheet(a_page.width, a_page.height);
    m_above = DrawAndCompressRows(0, m_numberRow, &ink);
    m_below = DrawAndCompressRows(GetRowAt(m_raster, Page::NumberEnd), m_raster.height, &ink);
    const size_t pixels =
        static_cast<size_t>(m_raster.width) * static_cast<size_t>(m_raster.height);
    m_darkPixelPercent = static_cast<int>((ink * 100 + pixels - 1) / std::max(pixels, size_t{1}));
}

// Draws and compresses rows of the page. Uses several threads, so that the driver doesn't have to
// wait long for the first image.
std::vector<std::string> Picture::DrawAndCompressRows(int a_firstRow, int a_endRow,
                                                      std::atomic<size_t>* a_darkPixels) const
{
    constexpr int rows = 16 * JpegEncoder::RowStep;
    std::vector<std::string> parts(static_cast<size_t>((a_endRow - a_firstRow + rows - 1) / rows));
    std::atomic<size_t> next = 0;
    const auto draw = [&] {
        for (size_t part; (part = next++) < parts.size();) {
            const int row = a_firstRow + static_cast<int>(part) * rows;
            Canvas canvas(m_raster, row, std::min(row + rows, a_endRow));
            m_page.Draw(&canvas);
            *a_darkPixels += canvas.CountDarkPixelsOfSheet(m_page.width, m_page.height);
            parts[part] = CompressCanvas(canvas, row);
        }
    };
    std::vector<std::future<void>> helpers(std::min(parts.size(), size_t{8}));
    for (std::future<void>& helper : helpers) {
        helper = std::async(std::launch::async, draw);
    }
    for (const std::future<void>& helper : helpers) {
        helper.wait();
    }
    return parts;
}

std::string Picture::CompressCanvas(const Canvas& a_canvas, int a_firstRow) const
{
    std::string rows = m_window.format == "bw"       ? a_canvas.GetBitonalPixels()
                       : m_window.format == "gray_8" ? a_canvas.GetGrayPixels()
                                                     : a_canvas.GetColorPixels();
    if (m_window.isInverted) {
        std::transform(rows.begin(), rows.end(), rows.begin(),
                       [](char each) { return static_cast<char>(~each); });
    }
    return m_jpeg ? m_jpeg->CompressRows(rows, a_firstRow) : rows;
}

bool Picture::IsCreatedFrom(const Window& a_window, const Page& a_page) const
{
    return m_requestedWindow == a_window && m_page == a_page;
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

static size_t WriteFile(const std::string& a_path, const std::vector<std::string_view>& a_parts)
{
    const int file = open(a_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0) {
        return 0;
    }
    size_t size = 0;
    const bool isWritten = std::ranges::all_of(a_parts, [&](std::string_view part) {
        size += part.size();
        return WriteAll(file, part);
    });
    close(file);
    return isWritten ? size : 0;
}

size_t Picture::Write(const std::string& a_path, int a_number) const
{
    Canvas number = m_numberRows;
    m_page.DrawSheetNumber(&number, a_number);
    const std::string rows = CompressCanvas(number, m_numberRow);
    std::vector<std::string_view> parts(m_above.begin(), m_above.end());
    parts.emplace_back(rows);
    parts.insert(parts.end(), m_below.begin(), m_below.end());

    std::string whole;
    if (m_jpeg) {
        whole = m_jpeg->Header();
        parts.insert(parts.begin(), whole);
        parts.push_back(JpegEncoder::End);
    } else if (m_window.compression == "group4") {
        for (const std::string_view part : parts) {
            whole += part;
        }
        whole = EncodeGroup4(whole, m_raster.width);
        parts = {whole};
    }
    return WriteFile(a_path, parts);
}
