// The commands of a scan, from <scanbegin> to <scanend>.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"

static constexpr const char* s_elements = R"(
<scanbegin enter='scan.EnterScanbegin' exit='scan.ExitScanbegin'>
    <useendofsheet enter='scan.TakeUseendofsheet'/>
</scanbegin>
<getoutput exit='scan.ExitGetoutput'/>
<imageend exit='scan.ExitImageend'/>
<scanrequeststop exit='scan.ExitScanrequeststop'/>
<scanend exit='scan.ExitScanend'/>
)";

class DrvScanCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    OS_XML_HANDLER(DrvScanCommands, EnterScanbegin)
    {
        m_database.ConfigSetNumber("useendofsheet", 0, DB_CONFIGTARGET_COMMON);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvScanCommands, TakeUseendofsheet)
    {
        const bool isWanted = std::string_view(a_callback->content) == "true";
        m_database.ConfigSetNumber("useendofsheet", isWanted, DB_CONFIGTARGET_COMMON);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvScanCommands, ExitScanbegin)
    {
        const EDEVSTS status = m_device.ResourceBegin(false);
        if (status != DEV_STS_SUCCESS) {
            Answer(CDev::GetLexiconStatus(status));
            return OS_STS_FAILED;
        }
        if (m_driver.ScanBegin(DRV_SCANTYPE_SCAN) != OS_STS_SUCCESS) {
            m_device.ResourceEnd();
            return OS_STS_FAILED;
        }
        m_device.AllowNotifyImageAvailable(true);
        Answer("reportscanbegin", [this](COsXmlTask& a_reply) {
            a_reply.AddArgument("outputimagecount",
                                std::max(m_device.ScanImageCountRemaining(), 0));
        });
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(DrvScanCommands, ExitGetoutput)
    {
        DevOutput output;
        const EDEVSTS status = m_driver.GetOutput(&output);
        if (status != DEV_STS_SUCCESS) {
            Answer(CDev::GetLexiconStatus(status));
            return OS_STS_SUCCESS;
        }
        Answer("reportimage", [&](COsXmlTask& a_reply) {
            a_reply.AddPassThrough(output.text.data(), output.text.size(), 0);
            a_reply.AddArgument("outputimagecount", output.imageCount);
            a_reply.AddArgument("outputsheetcount", output.sheetCount);
            a_reply.AddArgument("outputsheetimagecount", output.sheetImageCount);
        });
        if (m_device.ScanImageCountRemaining() == 0) {
            m_device.AllowNotifyImageAvailable(false);
        }
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvScanCommands, ExitImageend)
    {
        Answer(CDev::GetLexiconStatus(m_device.ImageEnd(a_callback->content)));
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(DrvScanCommands, ExitScanrequeststop)
    {
        std::ignore = m_device.ScanRequestStop(DEV_STOPACTION_DEVICE); // it ends by itself, too
        Answer("success");
        return OS_STS_SUCCESS;
    }

    OS_XML_HANDLER(DrvScanCommands, ExitScanend)
    {
        m_driver.FinishScan();
        Answer("reportscanend", [this](COsXmlTask& a_reply) {
            const auto addCount = [&](const char* a_name) {
                a_reply.AddArgument(a_name,
                                    m_database.ConfigGetNumber(a_name, DB_CONFIGTARGET_COMMON));
            };
            addCount("multifeedcount");
            if (m_database.IsIdSupported(DB_ID_TOGGLEPATCH)) {
                addCount("patchcountfront");
                addCount("patchcountrear");
            }
            if (m_database.IsIdSupported(DB_ID_STAMPCOUNT) &&
                m_database.IsDigitalStampingEnabled()) {
                a_reply.AddArgument("stampcount", DbAt(DB_ID_STAMPCOUNT).Number());
            }
            a_reply.AddArgument("sheetcount", m_device.ScanStatisticsGetSheetCount().c_str());
        });
        return OS_STS_SUCCESS;
    }
};

DrvCommandGroup DrvScanCommandGroup(const DrvParts& a_parts)
{
    return DrvMakeGroup<DrvScanCommands>("scan", s_elements, a_parts);
}
