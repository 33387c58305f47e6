// Studio: creates the images of sheets, and stores the drawn pages to use them again.

#pragma once

#include <map>
#include <memory>
#include <string>

#include "simulator/scan.h"

class Studio {
public:
    // a_folder is the folder for the images. Its name must end with six characters that are unique,
    // because they become part of the images' ids.
    Studio(std::string a_model, std::string a_folder)
        : m_model(std::move(a_model)), m_folder(std::move(a_folder))
    {
    }
    // Creates an image. This takes some time, so call it without the library's lock.
    Output Make(const Shot& a_shot);

private:
    const Picture& PictureOf(const Shot& a_shot);

    std::string m_model;
    std::string m_folder;
    std::map<std::string, std::unique_ptr<Picture>> m_pictures; // by window
    int m_images = 0;
};
