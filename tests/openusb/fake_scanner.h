// FakeBus and FakeScanner: simulate USB scanners. They replace the kernel's USB interface and udev
// below the real libusb. A program that uses these classes must be started with
// libumockdev-preload.so.0 in LD_PRELOAD.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// A simulated USB bus. While the object exists, this process and the processes that it starts see
// only the devices of this bus.
class FakeBus {
public:
    FakeBus();
    ~FakeBus();

    struct Inside;
    Inside& Get() const { return *m_inside; }

private:
    std::unique_ptr<Inside> m_inside;
};

// A simulated scanner with two bulk pipes, 0x81 for input and 0x02 for output, and the interrupt
// pipe 0x83. It is disconnected until Plug is called.
class FakeScanner {
public:
    struct Looks {
        uint16_t vendor = 0x1209;
        uint16_t product = 1;
        std::string serialNumber = "1324";
        std::string udevNumber = "";  // serial number in udev, if different
        std::string descriptors = ""; // raw descriptors, instead of Descriptors()
    };

    explicit FakeScanner(FakeBus& a_bus);
    FakeScanner(FakeBus& a_bus, const Looks& a_looks);
    ~FakeScanner(); // disconnects the scanner

    static std::string Descriptors(const Looks& a_looks); // the default descriptors

    void Plug();
    void Unplug();

    // Adds bytes for the next reads. A read waits until there are bytes.
    void Send(const std::string& a_bytes);
    // From now on, all reads succeed immediately, and their buffers are filled with this byte.
    void SendForever(char a_byte);
    // Ends all waiting transfers with an error, as a bad cable does.
    void Disturb();
    // Sends an interrupt packet, as when a button is pressed.
    void Press(const std::string& a_packet);
    // Sets a function that is called with everything that is written to the scanner. The scanner
    // sends the returned string.
    void OnCommand(std::function<std::string(const std::string& a_command)> a_answer);
    // Limits how many more bytes the scanner accepts. Writes wait when the limit is reached, until
    // this function is called again.
    void TakeOnly(size_t a_bytes);

    std::string Written() const; // all bytes written so far
    unsigned Reads() const;      // number of started bulk reads
    int Waiting() const;         // number of unfinished transfers
    bool IsClaimed() const;

    struct Inside;

private:
    // Shared with the bus, which needs the object as long as a program has the device open.
    std::shared_ptr<Inside> m_inside;
};
