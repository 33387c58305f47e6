// Makes the images of sheets, and keeps the pictures that it has drawn for them.

#pragma once

#include <map>
#include <memory>
#include <string>

#include "simulator/scan.h"

class Studio {
public:
    // The images go into that folder. Its name ends in six letters that no other one has.
    Studio(std::string a_model, std::string a_folder)
        : m_model(std::move(a_model)), m_folder(std::move(a_folder))
    {
    }
    Output Make(const Shot& a_shot);

private:
    const Picture& PictureOf(const Shot& a_shot);

    std::string m_model;
    std::string m_folder;
    std::map<std::string, std::unique_ptr<Picture>> m_pictures; // by window
    int m_images = 0;
};
