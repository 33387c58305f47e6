// ImageFactory: creates the images of sheets, and stores the drawn pages to use them again.

#pragma once

#include <map>
#include <memory>
#include <string>

#include "simulator/scan.h"

class ImageFactory {
public:
    // a_folder is the folder for the images. The last six characters of its name must differ from
    // those of other folders, because they become part of the images' ids.
    ImageFactory(std::string a_model, std::string a_folder)
        : m_model(std::move(a_model)), m_folder(std::move(a_folder))
    {
    }
    // Creates an image. This takes some time, so don't hold Library::m_lock during the call.
    Output CreateImage(const ImageRequest& a_request);

private:
    const Picture& GetPicture(const ImageRequest& a_request);

    std::string m_model;
    std::string m_folder;
    std::map<std::string, std::unique_ptr<Picture>> m_pictures; // by window
    int m_images = 0;
};
