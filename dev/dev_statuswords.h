// The keywords for statuses in replies of device libraries, and in replies to front ends.

#pragma once

#include <string_view>

#include "dev/dev_types.h"

struct DevStatusKeyword {
    // The replies in which the keyword is used.
    enum Direction { BOTH, FROM_DEVICE, TO_FRONTEND };

    const char* word;
    EDEVSTS status;
    Direction direction = BOTH;

    constexpr bool Matches(std::string_view a_keyword) const
    {
        return direction != TO_FRONTEND && a_keyword == word;
    }
    constexpr bool Matches(EDEVSTS a_status) const
    {
        return direction != FROM_DEVICE && a_status == status;
    }
};

// The keywords for statuses in replies. A status that has no keyword for front ends is reported to
// them as "fail".
inline constexpr DevStatusKeyword g_devStatusKeywords[] = {
    {"success", DEV_STS_SUCCESS},
    {"fail", DEV_STS_FAIL},
    {"endofinput", DEV_STS_FAIL, DevStatusKeyword::FROM_DEVICE},
    {"invalidstate", DEV_STS_FAIL, DevStatusKeyword::FROM_DEVICE},
    {"busy", DEV_STS_BUSY},
    {"calibrationrequired", DEV_STS_CALIBRATIONREQUIRED},
    {"cancel", DEV_STS_CANCEL, DevStatusKeyword::TO_FRONTEND},
    {"cleanguides", DEV_STS_CLEANGUIDES},
    {"coveropen", DEV_STS_COVEROPEN},
    {"criticalerror", DEV_STS_CRITICALERROR},
    {"disconnected", DEV_STS_DISCONNECTED},
    {"multifeed", DEV_STS_DOUBLEDOCUMENT},
    {"ecdocustomlearnfail", DEV_STS_ECDOCUSTOMLEARNFAIL},
    {"endofoutput", DEV_STS_ENDOFJOB},
    {"lampswarming", DEV_STS_LAMPSWARMINGUP},
    {"nomemory", DEV_STS_LOWMEMORY, DevStatusKeyword::TO_FRONTEND},
    {"nofeederfound", DEV_STS_NOFEEDERFOUND},
    {"noimageready", DEV_STS_NOIMAGEAVAILABLE},
    {"noprintheadfound", DEV_STS_NOPRINTHEADFOUND},
    {"notcomplete", DEV_STS_NOTCOMPLETE},
    {"notenoughcolor", DEV_STS_NOTENOUGHCOLOR},
    {"notenoughpages", DEV_STS_NOTENOUGHPAGES},
    {"nowhitepatchfound", DEV_STS_NOWHITEPATCHFOUND},
    {"paperjam", DEV_STS_PAPERJAM},
    {"imageprocessingerror", DEV_STS_PROCESSERROR, DevStatusKeyword::TO_FRONTEND},
    {"nomedia", DEV_STS_NOMEDIA, DevStatusKeyword::TO_FRONTEND},
    {"endofsheet", DEV_STS_ENDOFSHEET},
    {"endofmessages", DEV_STS_ENDOFMESSAGES, DevStatusKeyword::FROM_DEVICE},
    {"useraction", DEV_STS_USERACTION},
    {"notowner", DEV_STS_NOTOWNER},
};
