// Test images as a scanner delivers them, and helpers that read image files with other programs.

#pragma once

#include <string>

#include "os/image/os_cosimage.h"

// Runs a shell command and returns its output. The test fails if the command fails.
std::string RunProgram(const std::string& a_command);

struct Pixels {
    int width = 0;
    int height = 0;
    std::string rgb; // three bytes for each pixel
};
// Runs a_command, which must print an image in the PBM, PGM or PPM format, and returns its pixels.
Pixels ReadPixels(const std::string& a_command);
// Returns the largest difference between two pixels in any color, or 256 if the images differ in
// size.
int GetMaxDifference(const Pixels& a_left, const Pixels& a_right);

// An image of 101 x 67 pixels with gradients and sharp edges, at 300 dots per inch.
struct ScannedPicture {
    ScannedPicture(const std::string& a_folder, EOSIMAGEFORMAT a_format,
                   EOSIMAGECOMPRESSION a_compression, int a_padding = 0,
                   const std::string& a_jpegOptions = "");

    std::string CreateReport() const; // builds <reportimage> from the members

    std::string file; // path of the file with the scanned data
    std::string compressionKeyword;
    std::string formatKeyword;
    std::string extra; // further elements for the report
    int resolution = 300;
    int bytes = 0;
    Pixels pixels;
};
