// Picture: the image of a page in one window. The page is drawn only once. For each sheet, only the
// part with the sheet's number is drawn again.

#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "simulator/canvas.h"
#include "simulator/jpeg.h"
#include "simulator/page.h"

// The driver's settings for the images of one window.
struct Window {
    std::string id;
    std::string camera;
    std::string format = "bw";        // "bw", "gray_8" or "rgb_24"
    std::string compression = "none"; // "none", "group4" for bw, or "jpeg" for the other formats
    int quality = 80;
    int dpi = 200;
    bool isInverted = false;
    bool isFramed = false; // the image shows the frame and not the whole sheet
    int transport = 0;     // the width of the feeder if the frame is relative to it, otherwise 0
    int sheet = 0;         // the left edge of the sheet in the feeder
    // The frame, which is the part that the image shows, in 1/1200 inch.
    int left = 0;
    int top = 0;
    int width = 0;
    int height = 0;
    std::string toggle = "off"; // "off", "on" or "alwayson"
    // True if the scanner detects whether a page has color. It then delivers only the color or only
    // the bitonal image of this side.
    bool isDetectingColor = false;

    bool operator==(const Window&) const = default;
};

class Picture {
public:
    Picture(const Window& a_window, const Page& a_page);

    // Writes the image of the sheet a_number to a new file. Returns the size of the file in bytes,
    // or 0 if writing fails.
    size_t Write(const std::string& a_path, int a_number) const;

    // Returns true if a_window and a_page were the arguments of the constructor.
    bool IsCreatedFrom(const Window& a_window, const Page& a_page) const;
    const Window& GetWindow() const { return m_window; } // the window with missing values completed
    int GetDarkPixelPercent() const { return m_darkPixelPercent; }

private:
    std::vector<std::string> DrawAndCompressRows(int a_firstRow, int a_endRow,
                                                 std::atomic<size_t>* a_darkPixels) const;
    std::string CompressCanvas(const Canvas& a_canvas, int a_firstRow) const;

    Window m_requestedWindow; // as passed to the constructor
    Window m_window;
    Page m_page;
    Raster m_raster;
    std::optional<JpegEncoder> m_jpeg;
    int m_numberRow;                  // the first row of m_numberRows
    Canvas m_numberRows;              // the rows for the number, without the number itself
    std::vector<std::string> m_above; // the rows above the number, compressed only for JPEG
    std::vector<std::string> m_below; // the rows below the number, compressed only for JPEG
    int m_darkPixelPercent = 0;
};
