// The keywords for statuses in replies of device libraries, and in replies to front ends.

#pragma once

#include <string_view>

#include "dev/dev_types.h"

struct DevStatusWord {
    // The replies in which the keyword is used.
    enum Way { BOTH, FROM_DEVICE, TO_CALLER };

    const char* word;
    EDEVSTS status;
    Way way = BOTH;

    constexpr bool IsOf(std::string_view a_word) const
    {
        return way != TO_CALLER && a_word == word;
    }
    constexpr bool IsOf(EDEVSTS a_status) const { return way != FROM_DEVICE && a_status == status; }
};

// The keywords for statuses in replies. A status that has no keyword for front ends is reported to
// them as "fail".
inline constexpr DevStatusWord g_devStatusWords[] = {
    {"success", DEV_STS_SUCCESS},
    {"fail", DEV_STS_FAIL},
    {"endofinput", DEV_STS_FAIL, DevStatusWord::FROM_DEVICE},
    {"invalidstate", DEV_STS_FAIL, DevStatusWord::FROM_DEVICE},
    {"busy", DEV_STS_BUSY},
    {"calibrationrequired", DEV_STS_CALIBRATIONREQUIRED},
    {"cancel", DEV_STS_CANCEL, DevStatusWord::TO_CALLER},
    {"cleanguides", DEV_STS_CLEANGUIDES},
    {"coveropen", DEV_STS_COVEROPEN},
    {"criticalerror", DEV_STS_CRITICALERROR},
    {"disconnected", DEV_STS_DISCONNECTED},
    {"multifeed", DEV_STS_DOUBLEDOCUMENT},
    {"ecdocustomlearnfail", DEV_STS_ECDOCUSTOMLEARNFAIL},
    {"endofoutput", DEV_STS_ENDOFJOB},
    {"lampswarming", DEV_STS_LAMPSWARMINGUP},
    {"nomemory", DEV_STS_LOWMEMORY, DevStatusWord::TO_CALLER},
    {"nofeederfound", DEV_STS_NOFEEDERFOUND},
    {"noimageready", DEV_STS_NOIMAGEAVAILABLE},
    {"noprintheadfound", DEV_STS_NOPRINTHEADFOUND},
    {"notcomplete", DEV_STS_NOTCOMPLETE},
    {"notenoughcolor", DEV_STS_NOTENOUGHCOLOR},
    {"notenoughpages", DEV_STS_NOTENOUGHPAGES},
    {"nowhitepatchfound", DEV_STS_NOWHITEPATCHFOUND},
    {"paperjam", DEV_STS_PAPERJAM},
    {"imageprocessingerror", DEV_STS_PROCESSERROR, DevStatusWord::TO_CALLER},
    {"nomedia", DEV_STS_NOMEDIA, DevStatusWord::TO_CALLER},
    {"endofsheet", DEV_STS_ENDOFSHEET},
    {"endofmessages", DEV_STS_ENDOFMESSAGES, DevStatusWord::FROM_DEVICE},
    {"useraction", DEV_STS_USERACTION},
    {"notowner", DEV_STS_NOTOWNER},
};
