// The scan from which a color is learned that shall drop out. Its images are for the scanner, or
// the imaging component: nobody else looks at them.

#include <optional>

#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"
#include "os/base/os_costime.h"
#include "os/document/os_xmlelement.h"

EDEVSTS CDriver::EcdoCustomLearn()
{
    constexpr int pause = 50; // milliseconds
    OS_LOG_DEBUG(">>> EcdoCustomLearn...");
    std::optional<CDbDoing> flatbed;
    if (m_database.GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED) {
        flatbed.emplace(DB_STATE_FLATBEDSCAN);
    }
    m_database.Config().SetNumber("useendofsheet", 0);
    m_device.Events().SkipOthers(true);
    EDEVSTS status = DEV_STS_FAIL;
    if (ScanBegin(DRV_SCANTYPE_SCAN) == OS_STS_SUCCESS) {
        do {
            DevOutput image;
            status =
                m_gui.Is(DRV_GUIACTION_REQUESTCANCELPRESSED) ? DEV_STS_CANCEL : GetOutput(&image);
            if (status == DEV_STS_SUCCESS) {
                m_device.Scan().ImageEnd(OsXmlElement(image.text, "imagefilename"));
            } else if (status == DEV_STS_NOIMAGEAVAILABLE) {
                COsTime::Sleep(pause);
            }
        } while (status == DEV_STS_SUCCESS || status == DEV_STS_NOIMAGEAVAILABLE);
        ScanEnd();
    }
    m_device.Events().SkipOthers(false);
    return status == DEV_STS_ENDOFJOB ? DEV_STS_SUCCESS : status;
}
