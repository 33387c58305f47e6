// A page as one window sees it. It is drawn once; from sheet to sheet only the number changes.

#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "simulator/canvas.h"
#include "simulator/jpeg.h"
#include "simulator/page.h"

// What the driver asks of the images of one side.
struct Window {
    std::string id;
    std::string camera;
    std::string format = "bw";        // gray_8, rgb_24
    std::string compression = "none"; // group4 for bw, jpeg for the others
    int quality = 80;
    int dpi = 200;
    bool isInverted = false;
    bool isFramed = false; // the frame is the image, not the sheet
    int transport = 0;     // the feeder's width, if the frame is a part of that
    int sheet = 0;         // where the sheet begins there
    int left = 0;
    int top = 0;
    int width = 0;
    int height = 0;
    std::string toggle = "off";  // on, alwayson
    bool isFindingColor = false; // of both images of its side the scanner delivers one

    bool operator==(const Window&) const = default;
};

class Picture {
public:
    Picture(const Window& a_window, const Page& a_page);

    // Writes the image of a sheet into a new file. Returns its size, 0 when that fails.
    size_t Write(const std::string& a_path, int a_number) const;

    bool Shows(const Window& a_window, const Page& a_page) const;
    const Window& Seen() const { return m_window; } // with what the page lent it
    int InkPercent() const { return m_inkPercent; }

private:
    std::vector<std::string> Draw(int a_from, int a_to, std::atomic<size_t>* a_ink) const;
    std::string Encode(const Canvas& a_canvas, int a_row) const;

    Window m_asked;
    Window m_window;
    Page m_page;
    Raster m_raster;
    std::optional<JpegEncoder> m_jpeg;
    int m_numberRow;
    Canvas m_number;                  // the rows of the number, without it
    std::vector<std::string> m_above; // the encoded rows above these, in parts
    std::vector<std::string> m_below;
    int m_inkPercent = 0;
};
