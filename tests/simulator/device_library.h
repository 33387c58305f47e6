// DeviceLibrary: a simulated device library that a test calls directly, without the driver.

#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

// Returns the content of the first element a_name in a_xml, without its CDATA wrapper. Returns an
// empty string if there is no such element.
std::string ReadElement(const std::string& a_xml, const std::string& a_name);

// The reply to a task. operator[] returns the content of an element in the reply.
struct DeviceReply {
    std::string status;
    std::string text;

    std::string operator[](const std::string& a_name) const { return ReadElement(text, a_name); }
};

class DeviceLibrary {
public:
    // Loads the simulated device library of a model, begins a session and reserves the scanner.
    // a_simulatorLines are lines for the simulator (simulator/README.md). Throws std::runtime_error
    // on failure.
    explicit DeviceLibrary(const std::string& a_model,
                           const std::vector<std::string>& a_simulatorLines = {});
    ~DeviceLibrary(); // closes and unloads the library
    DeviceLibrary(const DeviceLibrary&) = delete;
    DeviceLibrary& operator=(const DeviceLibrary&) = delete;

    // Sends a task with one command and returns the reply.
    DeviceReply SendTask(const std::string& a_command, const std::string& a_arguments = "");
    // Sends lines to the simulator. Returns an error message, or an empty string on success.
    std::string ControlSimulator(const std::string& a_simulatorLines)
    {
        return m_control(a_simulatorLines.c_str());
    }
    // Makes the library call a_procedure, on a library thread, when the event a_name happens.
    void RegisterCallback(const std::string& a_name, void (*a_procedure)(void*, void*),
                          void* a_argument);

    // Sends the scan setup and begins a scan. Each string in a_windows contains the elements of a
    // window. The library may store up to a_maxImages images. Returns the reply to <scanbegin>.
    DeviceReply BeginScan(const std::vector<std::string>& a_windows, int a_maxImages = 6);
    // Returns the next reply to <getoutput> whose status isn't "noimageready". Waits until the
    // library reports that an image is available. If that takes more than 10 seconds, the status is
    // "nobody called".
    DeviceReply Next();
    // Fetches the remaining images and releases each immediately. Returns all replies. The last one
    // has the status that ended the scan.
    std::vector<DeviceReply> ReleaseRemainingImages();
    DeviceReply ReleaseImage(const DeviceReply& a_image);

    // Returns the path of a model's device library.
    static std::string GetPath(const std::string& a_model);

private:
    static void OnImageAvailable(void* a_text, void* a_record);

    void* m_library;
    const char* (*m_entry)(const char*);
    const char* (*m_control)(const char*);
    std::mutex m_lock; // held until the reply is copied: the next task overwrites it
    std::mutex m_callLock;
    std::condition_variable m_callbackEvent;
    int m_callbackCount = 0;
};
