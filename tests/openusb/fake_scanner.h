// Scanners on the USB cable, in software: a fake usbfs and udev under the real libusb. Programs
// that use them run with libumockdev-preload.so.0 preloaded.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// The cables. While one lives, this process and those that it starts see its devices and no others.
class FakeBus {
public:
    FakeBus();
    ~FakeBus();

    struct Inside;
    Inside& Get() const { return *m_inside; }

private:
    std::unique_ptr<Inside> m_inside;
};

// Has a bulk pipe for each direction, 0x81 and 0x02, and an interrupt pipe, 0x83.
class FakeScanner {
public:
    struct Looks {
        uint16_t vendor = 0x1209;
        uint16_t product = 1;
        std::string serialNumber = "1324";
        std::string udevNumber = "";  // as udev writes the serial number, when that differs
        std::string descriptors = ""; // instead of the usual ones: any bytes
    };

    explicit FakeScanner(FakeBus& a_bus);
    FakeScanner(FakeBus& a_bus, const Looks& a_looks);
    ~FakeScanner(); // unplugs it

    static std::string Descriptors(const Looks& a_looks); // the usual ones

    void Plug();
    void Unplug();

    // Bytes for the next reads; a read waits while there are none.
    void Send(const std::string& a_bytes);
    // From now on each read is filled, with this byte.
    void SendForever(char a_byte);
    // What waits ends with an error, as on a bad cable.
    void Disturb();
    // An interrupt packet.
    void Press(const std::string& a_packet);
    // Gives the answer to what is written; it is sent.
    void OnCommand(std::function<std::string(const std::string& a_command)> a_answer);
    // Of each write so many bytes are taken, then none, until it is called again.
    void TakeOnly(size_t a_bytes);

    std::string Written() const; // all of it, since the beginning
    unsigned Reads() const;      // transfers on the bulk pipe that were asked for
    int Waiting() const;         // transfers that have not ended
    bool IsClaimed() const;

    struct Inside;

private:
    std::shared_ptr<Inside> m_inside; // lives as long as the bus: somebody may have it open
};
