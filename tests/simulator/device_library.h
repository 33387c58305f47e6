// A device library as the driver uses it: tasks in, replies out, a call when images are ready.

#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

// The content of the first element of that name.
std::string Content(const std::string& a_text, const std::string& a_name);

struct DeviceReply {
    std::string status;
    std::string text;

    std::string operator[](const std::string& a_name) const { return Content(text, a_name); }
};

class DeviceLibrary {
public:
    // Loads the library of the model and opens it for scans; each line of the script is a flag.
    explicit DeviceLibrary(const std::string& a_model,
                           const std::vector<std::string>& a_lines = {});
    ~DeviceLibrary(); // closes what is open and unloads it
    DeviceLibrary(const DeviceLibrary&) = delete;
    DeviceLibrary& operator=(const DeviceLibrary&) = delete;

    DeviceReply Do(const std::string& a_task, const std::string& a_elements = "");
    std::string Control(const std::string& a_lines) { return m_control(a_lines.c_str()); }
    void Register(const std::string& a_name, void (*a_procedure)(void*, void*), void* a_argument);

    // Sets a scan up, with a window for each text, and begins it. Returns the answer to the last.
    DeviceReply Begin(const std::vector<std::string>& a_windows, int a_buffer = 6);
    // The next answer that isn't "noimageready"; it waits for the call.
    DeviceReply Next();
    // What is left of the scan, up to an answer that is neither an image nor the end of a sheet.
    // Images are released at once.
    std::vector<DeviceReply> Finish();
    DeviceReply Release(const DeviceReply& a_image);

    static std::string Path(const std::string& a_model);

private:
    static void ImageAvailable(void* a_text, void* a_record);

    void* m_library;
    const char* (*m_entry)(const char*);
    const char* (*m_control)(const char*);
    std::mutex m_lock; // a reply holds until the next task
    std::mutex m_callLock;
    std::condition_variable m_called;
    int m_calls = 0;
};
