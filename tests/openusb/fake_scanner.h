// FakeUsbBus and FakeUsbScanner: simulate USB scanners. They replace the kernel's USB interface and
// udev below the real libusb. A program that uses these classes must be started with
// libumockdev-preload.so.0 in LD_PRELOAD.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// A simulated USB bus. While the object exists, this process and the processes that it starts see
// only the devices of this bus.
class FakeUsbBus {
public:
    FakeUsbBus();
    ~FakeUsbBus();

    struct Impl;
    Impl& Get() const { return *m_impl; }

private:
    std::unique_ptr<Impl> m_impl;
};

// A simulated scanner with two bulk pipes, 0x81 for input and 0x02 for output, and the interrupt
// pipe 0x83. It is disconnected until Plug is called.
class FakeUsbScanner {
public:
    struct Properties {
        uint16_t vendor = 0x1209;
        uint16_t product = 1;
        std::string serialNumber = "1324";
        std::string udevNumber = "";  // serial number in udev, if different
        std::string descriptors = ""; // raw descriptors, instead of CreateDescriptors()
    };

    explicit FakeUsbScanner(FakeUsbBus& a_bus);
    FakeUsbScanner(FakeUsbBus& a_bus, const Properties& a_properties);
    ~FakeUsbScanner(); // disconnects the scanner

    static std::string CreateDescriptors(const Properties& a_properties); // the default descriptors

    void Plug();
    void Unplug();

    // Adds bytes for the next reads. A read waits until there are bytes.
    void Send(const std::string& a_bytes);
    // From now on, all reads succeed immediately, and their buffers are filled with this byte.
    void SendForever(char a_byte);
    // Ends all waiting transfers with an error, as a bad cable does.
    void FailTransfers();
    // Sends an interrupt packet, as when a button is pressed.
    void SendInterruptPacket(const std::string& a_packet);
    // Sets a function that is called with everything that is written to the scanner. The scanner
    // sends the returned string.
    void SetCommandHandler(std::function<std::string(const std::string& a_command)> a_handler);
    // Limits how many more bytes the scanner accepts. Writes wait when the limit is reached, until
    // this function is called again.
    void LimitAcceptedBytes(size_t a_bytes);

    std::string GetWrittenBytes() const; // all bytes written so far
    unsigned CountBulkReads() const;     // number of started bulk reads
    int CountWaitingTransfers() const;   // number of unfinished transfers
    bool IsClaimed() const;

    struct Impl;

private:
    // Shared with the bus, which needs the object as long as a program has the device open.
    std::shared_ptr<Impl> m_impl;
};
