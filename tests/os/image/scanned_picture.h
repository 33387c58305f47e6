// Pictures as a scanner delivers them, and the eyes of other programs on the files made of them.

#pragma once

#include <string>

#include "os/image/os_cosimage.h"

// What a program prints. The test fails when the program does.
std::string RunProgram(const std::string& a_command);

struct Pixels {
    int width = 0;
    int height = 0;
    std::string rgb; // three bytes each
};
// The picture that a_command prints in one of the portable formats.
Pixels ReadPixels(const std::string& a_command);
// The largest difference between two pixels in one colour; 256 for pictures of different sizes.
int Difference(const Pixels& a_left, const Pixels& a_right);

// An odd-sized picture with gradients and edges, at 300 dots per inch.
struct ScannedPicture {
    ScannedPicture(const std::string& a_folder, EOSIMAGEFORMAT a_format,
                   EOSIMAGECOMPRESSION a_compression, int a_padding = 0,
                   const std::string& a_jpegOptions = "");

    std::string Report() const; // with what a test has changed

    std::string file; // the bytes as they come from the scanner
    std::string compressionWord;
    std::string formatWord;
    std::string extra; // elements
    int resolution = 300;
    int bytes = 0;
    Pixels pixels;
};
