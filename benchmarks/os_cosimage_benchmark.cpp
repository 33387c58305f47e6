// Benchmark of writing a color page of 25 MB to an image file, compared with copying its data with
// cp.

#include <filesystem>
#include <random>

#include "benchmarks/processor_time.h"
#include "os/image/os_cosimage.h"
#include "tests/support/pdf_encoder.h"
#include "tests/support/running_services.h"

namespace {

class ScannedPage {
public:
    ScannedPage()
    {
        std::mt19937 random(5);
        std::string pixels(ms_bytes, '\0');
        for (char& pixel : pixels) {
            pixel = static_cast<char>(random());
        }
        TemporaryRoot::Write(Path("scanned"), pixels);
        InstallPdfEncoder();
    }
    void Copy(benchmark::State& a_state)
    {
        Write(a_state, [&] {
            return RunProgramAndCheckExitCode({"cp", Path("scanned"), Path("page")});
        });
    }
    void Create(benchmark::State& a_state, EOSIMAGEFILEFORMAT a_format, const char* a_encryption)
    {
        const std::string report = "<compressionmode>none</compressionmode><imagefilename>" +
                                   Path("scanned") +
                                   "</imagefilename><imageformat>rgb_24</imageformat>"
                                   "<imagewidth>10200</imagewidth><imageheight>13200</imageheight>"
                                   "<imagesize>25245000</imagesize>"
                                   "<imageresolutionx>300</imageresolutionx>";
        Write(a_state, [&] {
            COsImage image;
            return image.Create(Path("page").c_str(), report.c_str(), false, false, a_format,
                                OS_IMAGEMULTIPAGE_NONE, false, false, 0, nullptr, nullptr,
                                a_encryption) == OS_STS_SUCCESS;
        });
    }

private:
    static constexpr size_t ms_bytes = 2550 * 3300 * 3;

    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }
    void Write(benchmark::State& a_state, const std::function<bool()>& a_work)
    {
        MeasureProcessorTime(a_state, ms_bytes, a_work,
                             [&] { std::filesystem::remove(Path("page")); });
    }

    RunningServices m_services;
};

void PageCp(benchmark::State& a_state) { ScannedPage().Copy(a_state); }
BENCHMARK(PageCp)->UseManualTime()->Unit(benchmark::kMillisecond);

void PageTiff(benchmark::State& a_state)
{
    ScannedPage().Create(a_state, OS_IMAGEFILEFORMAT_TIFF, nullptr);
}
BENCHMARK(PageTiff)->UseManualTime()->Unit(benchmark::kMillisecond);

void PagePdf(benchmark::State& a_state)
{
    ScannedPage().Create(a_state, OS_IMAGEFILEFORMAT_PDFRASTER, nullptr);
}
BENCHMARK(PagePdf)->UseManualTime()->Unit(benchmark::kMillisecond);

void PagePdfEncrypted(benchmark::State& a_state)
{
    ScannedPage().Create(a_state, OS_IMAGEFILEFORMAT_PDFRASTER,
                         "<type>password</type><passwordUser>user</passwordUser>"
                         "<passwordOwner>owner</passwordOwner>");
}
BENCHMARK(PagePdfEncrypted)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace
