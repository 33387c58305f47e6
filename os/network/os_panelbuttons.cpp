#include "os/network/os_panelbuttons.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <span>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/os_openfile.h"
#include "os/base/text/os_base64.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_fileio.h"
#include "os/network/os_uritext.h"
#include "os/process/os_user.h"

namespace fs = std::filesystem;

namespace {

constexpr unsigned s_lastButton = 31; // the highest supported number of a button

// A keyword in a .buttons file, and the corresponding keyword of the scanner. Only "adf" and
// "leftoftext" may be written in upper case.
struct Keyword {
    const char* word;
    const char* scannerKeyword;
};
constexpr Keyword s_paperSources[] = {{"adf", "ADF"}, {"flatbed", "Flatbed"}, {"either", "Either"}};
constexpr Keyword s_locations[] = {{"leftoftext", "Left"},
                                   {"topoftext", "Top"},
                                   {"bottomoftext", "Bottom"},
                                   {"rightoftext", "Right"}};

const char* TranslateKeyword(std::span<const Keyword> a_words, const std::string& a_word,
                             const Keyword& a_fallback, const char* a_name)
{
    if (strcasecmp(a_word.c_str(), a_words[0].word) == 0) {
        return a_words[0].scannerKeyword;
    }
    for (const Keyword& row : a_words) {
        if (a_word == row.word) {
            return row.scannerKeyword;
        }
    }
    if (!a_word.empty()) {
        OS_LOG_ERROR("unrecognized %s...<%s>..using %s", a_name, a_word.c_str(), a_fallback.word);
    }
    return a_fallback.scannerKeyword;
}

// Returns true if all users can read the open file, whose state is a_state.
bool IsPublicFile(const OsFd& a_file, struct stat a_state)
{
    std::error_code error; // if set, the path is empty
    fs::path path = fs::read_symlink(OsGetPathOfFd(a_file.Get()), error);
    bool isPublic = !path.empty() && (a_state.st_mode & S_IROTH) != 0;
    while (isPublic && path.has_relative_path()) {
        path = path.parent_path();
        isPublic = stat(path.c_str(), &a_state) == 0 && (a_state.st_mode & S_IXOTH) != 0;
    }
    return isPublic;
}

// Returns an image file in Base64, or an empty string if the user a_reader can't read the file.
// Without root's rights, this can't be checked, so only public files are read. Exception: a scanner
// service runs the programs of the buttons with its own rights, so it also reads all images.
std::string ReadImageAsBase64(const std::string& a_path, uid_t a_reader)
{
    const bool needsPublicFile = geteuid() != 0 && !OsIsRunningInScannerService();
    OsFd file;
    if (!a_path.empty()) {
        const OsUserRightsScope rights(a_reader);
        file = OsOpenFile(a_path, O_RDONLY | O_NONBLOCK);
    }
    struct stat state = {};
    if (!file || fstat(file.Get(), &state) != 0 || !S_ISREG(state.st_mode) ||
        (needsPublicFile && !IsPublicFile(file, state)) || OsIsClosedSharedFile(a_path, file)) {
        return {};
    }
    std::string bytes(static_cast<size_t>(state.st_size), '\0');
    size_t length = 0;
    const bool isRead = OsReadAll(file.Get(), bytes.data(), bytes.size(), &length);
    bytes.resize(length);
    return isRead ? OsEncodeBase64(bytes) : "";
}

// Percent-encodes a text. If the result would be longer than a_maxSize, omits complete characters
// at the end.
std::string PercentEncodeTruncated(const std::string& a_text, size_t a_maxSize)
{
    std::string uri;
    for (size_t at = 0, end = 0; at < a_text.size(); at = end) {
        end = at + 1;
        while (end < a_text.size() && (a_text[end] & 0xC0) == 0x80) {
            ++end;
        }
        const std::string character = OsPercentEncode(a_text.substr(at, end - at));
        if (uri.size() + character.size() > a_maxSize) {
            break;
        }
        uri += character;
    }
    return uri;
}

std::string CreateEventButtonJson(int a_number, const std::string& a_button, uid_t a_reader)
{
    const auto element = [&](const char* a_name) { return OsXmlReadElement(a_button, a_name); };
    return "{\"ButtonNumber\":\"" + std::to_string(a_number) + "\",\"Text\":\"" +
           PercentEncodeTruncated(element("text"), 1024) + "\",\"PaperSource\":\"" +
           TranslateKeyword(s_paperSources, element("papersource"), s_paperSources[2],
                            "papersource") +
           "\",\"OcpGraphicLocation\":\"" +
           TranslateKeyword(s_locations, element("ocpgraphiclocation"), s_locations[0],
                            "ocpgraphiclocation") +
           "\",\"Image\":\"" + ReadImageAsBase64(element("filename"), a_reader) + "\"}";
}

// Returns the picture that the scanner's panel shows for the user a_user, in Base64. Uses the PNG
// file a_path. If this file can't be read, uses the user's picture in the folder "avatars".
//
// Reads only files that the user a_reader may read.
std::string ReadDisplayImage(const std::string& a_path, const std::string& a_user, uid_t a_reader)
{
    std::string image =
        a_path.find(".png") == a_path.npos ? "" : ReadImageAsBase64(a_path, a_reader);
    if (!image.empty()) {
        OS_LOG_DEBUG("user image from registercallback caller...");
        return image;
    }
    if (OsIsSafeFileName(a_user)) {
        image = ReadImageAsBase64(OsScannerServiceFilePath("avatars", a_user + ".png"), a_reader);
    }
    if (image.empty()) {
        OS_LOG_DEBUG("user image not found...<%s>", a_path.c_str());
    } else {
        OS_LOG_DEBUG("user image from username.png file...");
    }
    return image;
}

// Returns the buttons in a_document as a JSON member, sorted by their numbers. Ignores buttons with
// a number above a_maxNumber. Leaves out icons that the user a_reader may not read.
std::string CreateEventButtonsJson(const std::string& a_document, int a_maxNumber, uid_t a_reader)
{
    std::map<int, std::string> buttons;
    for (OsXmlElementIterator elements(a_document, "button"); elements.Next();) {
        const std::string button(elements.Content());
        const int number = std::atoi(OsXmlReadElement(button, "buttonnumber").c_str());
        const std::string program = OsXmlReadElement(button, "program");
        if (number <= 0 || number > a_maxNumber) {
            OS_LOG_DEBUG("Skipping #%d: no data...%d", number, a_maxNumber);
        } else if (program.empty() || !OsPathExists(program)) {
            OS_LOG_DEBUG("Skipping #%d: missing program...%d <%s>", number, a_maxNumber,
                         program.c_str());
        } else {
            buttons[number] = CreateEventButtonJson(number, button, a_reader);
        }
    }
    std::string text;
    for (const auto& [number, button] : buttons) {
        text += (text.empty() ? "\"EventButtons\":[" : ",") + button;
    }
    return text.empty() ? text : text + "]";
}

} // namespace

bool OsReadPanelButtons(const std::string& a_buttonsXml, uid_t a_documentOwner,
                        const std::string& a_defaultUserName, unsigned a_maxButtonNumber,
                        OsPanelButtons* a_buttons)
{
    if (a_buttonsXml.find("<ocpbuttons>") == a_buttonsXml.npos ||
        COsXml().DocumentLoad(a_buttonsXml.c_str()) != OS_STS_SUCCESS) {
        return false;
    }
    std::string name = OsXmlReadElement(a_buttonsXml, "displaystring");
    name = name.empty() ? a_defaultUserName : name;
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_HTTP_EVENT_ADD_HOSTNAME, 0) != 0) {
        name.append(" - ").append(g_poscfg->InfoGetString(OS_CFGINFO_NET_HOSTNAME));
    }
    a_buttons->displayString = PercentEncodeTruncated(name, 256);
    a_buttons->securityPin = OsXmlReadElement(a_buttonsXml, "securitypin");
    a_buttons->displayImage = ReadDisplayImage(OsXmlReadElement(a_buttonsXml, "displayimage"),
                                               a_defaultUserName, a_documentOwner);
    a_buttons->eventButtons = CreateEventButtonsJson(
        a_buttonsXml, static_cast<int>(std::min(a_maxButtonNumber, s_lastButton)), a_documentOwner);
    return true;
}
