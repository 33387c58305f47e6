// ImageServices: a fixture for tests of image files. It provides running OS services and an image
// object that can write every format.

#pragma once

#include <gtest/gtest.h>
#include <optional>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/image/os_cosimage.h"
#include "tests/support/pdf_encoder.h"
#include "tests/support/running_services.h"

class ImageServices : public testing::Test {
protected:
    ImageServices()
    {
        InstallPdfEncoder();
        m_image.emplace();
    }

    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }
    static void SetConfigValue(EOSCFGTAG a_tag, const char* a_value)
    {
        EXPECT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, a_tag, a_value));
    }

    RunningServices m_services;
    std::optional<COsImage> m_image;
};
