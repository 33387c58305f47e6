#include "drv/drv_relay.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_task.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlnode.h"

DrvComponentReply::DrvComponentReply(const std::string& a_reply)
{
    OsXmlDocument document;
    if (document.Load(a_reply.data(), a_reply.size()) != OS_STS_SUCCESS ||
        document.Root() == nullptr) {
        OS_LOG_ERROR("Fail to DocumentLoad...<%.64s>", a_reply.c_str());
        return;
    }
    const OsXmlNode task(document);
    elements = task.Text();
    if (task.GetFirstChild().Name() == "reportstatus") {
        status = task.GetFirstChild()["status"].Text();
    } else {
        OS_LOG_ERROR("Fail to get the <reportstatus>...");
    }
}

std::string_view DrvComponentReply::GetElementsAfterStatus() const
{
    constexpr std::string_view end = "</reportstatus>";
    const std::string_view all = elements;
    return all.substr(std::min(all.size(), all.find(end) + end.size()));
}

DrvComponentReply DrvSendToDeviceOrMirel(CDev& a_deviceSession, bool a_isToMirel,
                                         EDBID_FIRMWARE a_device, std::string_view a_command,
                                         std::string_view a_content)
{
    COsXmlTask task(nullptr, 0, true);
    DevWriteTask(&task, std::string(a_command).c_str(), [&](COsXmlTask& a_elements) {
        if (!a_content.empty()) {
            a_elements.AddPassThrough(a_content.data(), a_content.size(), 0);
        }
    });
    return DrvComponentReply(a_isToMirel ? a_deviceSession.MirEntry(a_device, &task)
                                         : a_deviceSession.ScannerEntry(a_device, &task));
}

DrvComponentReply
DrvSendToAllDevices(CDev& a_deviceSession, bool a_continuesAfterFailure,
                    const std::function<DrvComponentReply(EDBID_FIRMWARE a_part)>& a_send)
{
    const DrvComponentReply feeder = a_send(DB_ID_FIRMWARE_ENUM_ADF);
    if (!a_deviceSession.Database().Config().Exists("modeldirectoryflatbed") ||
        (!feeder.IsSuccess() && !a_continuesAfterFailure)) {
        return feeder;
    }
    const DrvComponentReply flatbed = a_send(DB_ID_FIRMWARE_ENUM_FLATBED);
    return feeder.IsSuccess() ? flatbed : feeder;
}
