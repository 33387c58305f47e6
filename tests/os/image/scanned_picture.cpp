// Calculates test images, and compresses them with programs that don't use the library.

#include "tests/os/image/scanned_picture.h"

#include <algorithm>
#include <cstdio>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/wait.h>

#include "tests/support/installed_tree.h"

std::string RunProgram(const std::string& a_command)
{
    FILE* const output = popen(a_command.c_str(), "r");
    std::string text;
    char buffer[65536];
    for (size_t got = 0; (got = fread(buffer, 1, sizeof buffer, output)) > 0;) {
        text.append(buffer, got);
    }
    const int status = pclose(output);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0) << a_command << "\n" << text;
    return text;
}

Pixels ReadPixels(const std::string& a_command)
{
    std::istringstream picture(RunProgram("{ " + a_command + "; } 2>/dev/null"));
    Pixels pixels;
    std::string kind;
    int most = 1;
    picture >> kind >> pixels.width >> pixels.height;
    if (kind != "P4") {
        picture >> most;
    }
    picture.get();
    for (int y = 0; y < pixels.height; ++y) {
        for (int x = 0, byte = 0; x < pixels.width; ++x) {
            if (kind == "P4") {
                byte = x % 8 == 0 ? picture.get() : byte;
                pixels.rgb.append(3, (byte >> (7 - x % 8) & 1) != 0 ? '\0' : '\xFF');
            } else if (kind == "P5") {
                pixels.rgb.append(3, static_cast<char>(picture.get()));
            } else {
                for (int i = 0; i < 3; ++i) {
                    pixels.rgb += static_cast<char>(picture.get());
                }
            }
        }
    }
    EXPECT_TRUE(picture.good()) << a_command;
    return pixels;
}

int GetMaxDifference(const Pixels& a_left, const Pixels& a_right)
{
    if (a_left.width != a_right.width || a_left.height != a_right.height || a_left.rgb.empty()) {
        return 256;
    }
    int most = 0;
    for (size_t i = 0; i < a_left.rgb.size(); ++i) {
        most = std::max(most, std::abs(static_cast<uint8_t>(a_left.rgb[i]) -
                                       static_cast<uint8_t>(a_right.rgb[i])));
    }
    return most;
}

// Returns the value of one color component of a pixel. a_colour is the index of the component. The
// image consists of gradients with dark bars.
static uint8_t GetBrightness(int a_x, int a_y, int a_colour)
{
    const bool isBar = a_y % 20 < 7 && a_x % 12 < 5 && a_x > 20;
    return static_cast<uint8_t>(isBar ? 20 : 80 + (a_colour == 0 ? a_x : a_colour * a_y) % 170);
}

ScannedPicture::ScannedPicture(const std::string& a_folder, EOSIMAGEFORMAT a_format,
                               EOSIMAGECOMPRESSION a_compression, int a_padding,
                               const std::string& a_jpegOptions)
    : file(a_folder + "/scanned.raw")
{
    constexpr const char* formats[] = {"", "bw", "gray_8", "rgb_24"};
    constexpr const char* compressions[] = {"", "none", "group4", "jpeg"};
    formatKeyword = formats[a_format];
    compressionKeyword = compressions[a_compression];
    pixels.width = 101;
    pixels.height = 67;
    const bool isBw = a_format == OS_IMAGEFORMAT_BW;
    const int colours = a_format == OS_IMAGEFORMAT_RGB24 ? 3 : 1;
    std::string rows;
    std::string portable; // in the PBM format, in which 1 means black
    for (int y = 0; y < pixels.height; ++y) {
        std::string row;
        for (int x = 0; x < pixels.width; ++x) {
            if (isBw) {
                const bool isWhite = GetBrightness(x, y, 0) > 127;
                if (x % 8 == 0) {
                    row += '\0';
                }
                row.back() = static_cast<char>(row.back() | isWhite << (7 - x % 8));
                continue;
            }
            for (int colour = 0; colour < colours; ++colour) {
                row += static_cast<char>(GetBrightness(x, y, colour));
            }
        }
        portable += row;
        rows += row.append(static_cast<size_t>(a_padding), '?');
    }
    if (isBw) {
        std::transform(portable.begin(), portable.end(), portable.begin(),
                       [](char a_byte) { return static_cast<char>(~a_byte); });
    }
    const std::string source = a_folder + "/scanned.pnm";
    const std::string head = (isBw           ? "P4\n"
                              : colours == 1 ? "P5\n"
                                             : "P6\n") +
                             std::to_string(pixels.width) + " " + std::to_string(pixels.height) +
                             (isBw ? "\n" : "\n255\n");
    TemporaryRoot::Write(source, head + portable);
    pixels = ReadPixels("cat " + source);
    if (a_compression == OS_IMAGECOMPRESSION_NONE) {
        TemporaryRoot::Write(file, rows);
    } else if (a_compression == OS_IMAGECOMPRESSION_GROUP4) {
        RunProgram("convert " + source + " group4:" + file);
    } else {
        RunProgram("convert " + source + " -density 300 -units PixelsPerInch -quality 90 " +
                   a_jpegOptions + " jpeg:" + file);
        pixels = ReadPixels("djpeg -pnm " + file);
    }
    bytes = static_cast<int>(TemporaryRoot::Read(file).size());
}

std::string ScannedPicture::CreateReport() const
{
    const auto units = [this](int a_pixels) { // converts pixels to 1/1200 inch, rounded up
        return (a_pixels * 1200 + resolution - 1) / resolution;
    };
    std::ostringstream report;
    report << "<reportimage>\n"
           << "<compressionmode>" << compressionKeyword << "</compressionmode>\n"
           << "<imagefilename><![CDATA[" << file << "]]></imagefilename>\n"
           << "<imageformat>" << formatKeyword << "</imageformat>\n"
           << "<imagewidth>" << units(pixels.width) << "</imagewidth>\n"
           << "<imageheight>" << units(pixels.height) << "</imageheight>\n"
           << "<imagesize>" << bytes << "</imagesize>\n"
           << "<imageresolutionx>" << resolution << "_dpi</imageresolutionx>\n"
           << extra << "</reportimage>\n";
    return report.str();
}
