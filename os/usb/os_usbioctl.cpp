#include "os/usb/os_usbioctl.h"

// The requests of COsUsb::Ioctl, in the order of their codes. There are no requests that cancel
// transfers on the manager pipes (OS_USBPIPE_MGRIN and OS_USBPIPE_MGROUT). Despite their names,
// "canceliomgrin" and "canceliomgrout" cancel transfers on the lock pipes.
// clang-format off
static constexpr OsUsbIoctlTableRow s_rows[] = {
    {OS_USBIOCTL_UNDEFINED,                "undefined",                OS_USBPIPE_UNDEFINED,        OsUsbAction::REFUSE,       "USB???:", "USB???:"},
    {OS_USBIOCTL_BULKIN,                   "bulkin",                   OS_USBPIPE_BULKIN,           OsUsbAction::READ,         "USBBIN:", "USBGET:"},
    {OS_USBIOCTL_BULKOUT,                  "bulkout",                  OS_USBPIPE_BULKOUT,          OsUsbAction::WRITE,        "USBBOU:", "USBPUT:"},
    {OS_USBIOCTL_CONTROL,                  "control",                  OS_USBPIPE_CONTROL,          OsUsbAction::CONTROL,      "USBCTL:", "USB???:"},
    {OS_USBIOCTL_IMAGEFRONT,               "imagefront",               OS_USBPIPE_IMAGEFRONT,       OsUsbAction::READ,         "USBIMF:", "USBGET:"},
    {OS_USBIOCTL_IMAGEREAR,                "imagerear",                OS_USBPIPE_IMAGEREAR,        OsUsbAction::READ,         "USBIMR:", "USBGET:"},
    {OS_USBIOCTL_INTERRUPT,                "interrupt",                OS_USBPIPE_INTERRUPT,        OsUsbAction::INTERRUPT,    "USBINT:", "USBGET:"},
    {OS_USBIOCTL_CANCELIOBULKIN,           "canceliobulkin",           OS_USBPIPE_BULKIN,           OsUsbAction::CANCEL,       "USBCIN:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOBULKOUT,          "canceliobulkout",          OS_USBPIPE_BULKOUT,          OsUsbAction::CANCEL,       "USBCOU:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOCONTROL,          "canceliocontrol",          OS_USBPIPE_CONTROL,          OsUsbAction::CANCEL,       "USBCCT:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOIMAGEFRONT,       "cancelioimagefront",       OS_USBPIPE_IMAGEFRONT,       OsUsbAction::CANCEL,       "USBCIF:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOIMAGEREAR,        "cancelioimagerear",        OS_USBPIPE_IMAGEREAR,        OsUsbAction::CANCEL,       "USBCIR:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOINTERRUPT,        "canceliointerrupt",        OS_USBPIPE_INTERRUPT,        OsUsbAction::CANCEL,       "USBCIT:", "USBPUT:"},
    {OS_USBIOCTL_TIMEOUTBULKIN,            "timeoutbulkin",            OS_USBPIPE_BULKIN,           OsUsbAction::TIMEOUT,      "USBTCI:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTBULKOUT,           "timeoutbulkout",           OS_USBPIPE_BULKOUT,          OsUsbAction::TIMEOUT,      "USBTCO:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTCONTROL,           "timeoutcontrol",           OS_USBPIPE_CONTROL,          OsUsbAction::TIMEOUT,      "USBTCC:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTIMAGEFRONT,        "timeoutimagefront",        OS_USBPIPE_IMAGEFRONT,       OsUsbAction::TIMEOUT,      "USBTCF:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTIMAGEREAR,         "timeoutimagerear",         OS_USBPIPE_IMAGEREAR,        OsUsbAction::TIMEOUT,      "USBTCR:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTINTERRUPT,         "timeoutinterrupt",         OS_USBPIPE_INTERRUPT,        OsUsbAction::TIMEOUT,      "USBTCT:", "USB???:"},
    {OS_USBIOCTL_RESETALL,                 "resetall",                 OS_USBPIPE_CONTROL,          OsUsbAction::RESET,        "USBRST:", "USBRST:"},
    {OS_USBIOCTL_SCSIIN,                   "scsiin",                   OS_USBPIPE_CONTROL,          OsUsbAction::REFUSE,       "SCSIIN:", "SCSIIN:"},
    {OS_USBIOCTL_SCSIOUT,                  "scsiout",                  OS_USBPIPE_CONTROL,          OsUsbAction::REFUSE,       "SCSIOU:", "SCSIOU:"},
    {OS_USBIOCTL_RETRYBULKIN,              "retrybulkin",              OS_USBPIPE_BULKIN,           OsUsbAction::RETRY,        "USBRTI:", "USB???:"},
    {OS_USBIOCTL_RETRYBULKOUT,             "retrybulkout",             OS_USBPIPE_BULKOUT,          OsUsbAction::RETRY,        "USBRTO:", "USB???:"},
    {OS_USBIOCTL_RETRYCONTROL,             "retrycontrol",             OS_USBPIPE_CONTROL,          OsUsbAction::RETRY,        "USBRTC:", "USB???:"},
    {OS_USBIOCTL_RETRYIMAGEFRONT,          "retryimagefront",          OS_USBPIPE_IMAGEFRONT,       OsUsbAction::RETRY,        "USBRTF:", "USB???:"},
    {OS_USBIOCTL_RETRYIMAGEREAR,           "retryimagerear",           OS_USBPIPE_IMAGEREAR,        OsUsbAction::RETRY,        "USBRTR:", "USB???:"},
    {OS_USBIOCTL_RETRYINTERRUPT,           "retryinterrupt",           OS_USBPIPE_INTERRUPT,        OsUsbAction::RETRY,        "USBRTT:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEBULKIN,       "getchunksizebulkin",       OS_USBPIPE_BULKIN,           OsUsbAction::CHUNKSIZE,    "USBCZI:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEBULKOUT,      "getchunksizebulkout",      OS_USBPIPE_BULKOUT,          OsUsbAction::CHUNKSIZE,    "USBCZO:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZECONTROL,      "getchunksizecontrol",      OS_USBPIPE_CONTROL,          OsUsbAction::CHUNKSIZE,    "USBCZC:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEIMAGEFRONT,   "getchunksizeimagefront",   OS_USBPIPE_IMAGEFRONT,       OsUsbAction::CHUNKSIZE,    "USBCZF:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEIMAGEREAR,    "getchunksizeimagerear",    OS_USBPIPE_IMAGEREAR,        OsUsbAction::CHUNKSIZE,    "USBCZR:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEINTERRUPT,    "getchunksizeinterrupt",    OS_USBPIPE_INTERRUPT,        OsUsbAction::CHUNKSIZE,    "USBCZT:", "USB???:"},
    {OS_USBIOCTL_SCANBEGIN,                "scanbegin",                OS_USBPIPE_CONTROL,          OsUsbAction::SCANBEGIN,    "USBSBN:", "USB???:"},
    {EOSUSBIOCTL(35),                      "",                         OS_USBPIPE_CONTROL,          OsUsbAction::REFUSE,       "USB???:", "USB???:"},
    {EOSUSBIOCTL(36),                      "",                         OS_USBPIPE_CONTROL,          OsUsbAction::REFUSE,       "USB???:", "USB???:"},
    {EOSUSBIOCTL(37),                      "",                         OS_USBPIPE_CONTROL,          OsUsbAction::REFUSE,       "USB???:", "USB???:"},
    {EOSUSBIOCTL(38),                      "",                         OS_USBPIPE_CONTROL,          OsUsbAction::REFUSE,       "USB???:", "USB???:"},
    {OS_USBIOCTL_DEVICEINFO,               "deviceinfo",               OS_USBPIPE_CONTROL,          OsUsbAction::DEVICEINFO,   "USBNFO:", "USB???:"},
    {OS_USBIOCTL_SETMINIMUMDATAXFER,       "setminimumdataxfer",       OS_USBPIPE_BULKIN,           OsUsbAction::MINIMUM,      "USBMDX:", "USBMDX:"},
    {OS_USBIOCTL_BULKINVARIABLE,           "bulkinvariable",           OS_USBPIPE_BULKIN,           OsUsbAction::READVARIABLE, "USBXIN:", "USBXET:"},
    {OS_USBIOCTL_IMAGEFRONTVARIABLE,       "imagefrontvariable",       OS_USBPIPE_IMAGEFRONT,       OsUsbAction::READVARIABLE, "USBXMF:", "USBXET:"},
    {OS_USBIOCTL_IMAGEREARVARIABLE,        "imagerearvariable",        OS_USBPIPE_IMAGEREAR,        OsUsbAction::READVARIABLE, "USBXMR:", "USBXET:"},
    {OS_USBIOCTL_LOCKIN,                   "lockin",                   OS_USBPIPE_LOCKIN,           OsUsbAction::READ,         "USBLKI:", "USBGET:"},
    {OS_USBIOCTL_LOCKOUT,                  "lockout",                  OS_USBPIPE_LOCKOUT,          OsUsbAction::WRITE,        "USBLKO:", "USBPUT:"},
    {OS_USBIOCTL_MGRIN,                    "mgrin",                    OS_USBPIPE_MGRIN,            OsUsbAction::READ,         "USBMGI:", "USBGET:"},
    {OS_USBIOCTL_MGROUT,                   "mgrout",                   OS_USBPIPE_MGROUT,           OsUsbAction::WRITE,        "USBMGO:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOLOCKIN,           "canceliolockin",           OS_USBPIPE_LOCKIN,           OsUsbAction::CANCEL,       "USBCLI:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOLOCKOUT,          "canceliolockout",          OS_USBPIPE_LOCKOUT,          OsUsbAction::CANCEL,       "USBCLO:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOMGRIN,            "canceliomgrin",            OS_USBPIPE_LOCKIN,           OsUsbAction::CANCEL,       "USBCMI:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOMGROUT,           "canceliomgrout",           OS_USBPIPE_LOCKOUT,          OsUsbAction::CANCEL,       "USBCMO:", "USBPUT:"},
    {OS_USBIOCTL_BULKOUTINTERRUPT,         "bulkoutinterrupt",         OS_USBPIPE_BULKOUTINTERRUPT, OsUsbAction::WRITE,        "USBBKI:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOBULKOUTINTERRUPT, "canceliobulkoutinterrupt", OS_USBPIPE_BULKOUTINTERRUPT, OsUsbAction::REFUSE,       "USBCKI:", "USBPUT:"},
};
// clang-format on

static constexpr bool AreInOrder()
{
    int code = 0;
    for (const OsUsbIoctlTableRow& row : s_rows) {
        if (row.code != code++) {
            return false;
        }
    }
    return true;
}
static_assert(AreInOrder());

const OsUsbIoctlTableRow& OsGetUsbIoctlTableRow(int a_code)
{
    static constexpr OsUsbIoctlTableRow unknown = {
        OS_USBIOCTL_UNDEFINED, "", OS_USBPIPE_UNDEFINED, OsUsbAction::REFUSE, "USB???:", "USB???:"};
    return a_code >= 0 && a_code < static_cast<int>(std::size(s_rows)) ? s_rows[a_code] : unknown;
}
