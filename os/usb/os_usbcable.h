// OsUsbCable: an open USB scanner, and the transfers on its pipes.

#pragma once

#include <atomic>

#include "os/base/os_mutex.h"
#include "os/usb/os_usbdescriptors.h"
#include "os/usb/os_usbport.h"

class OsUsbCable final : public OsUsbPort {
public:
    explicit OsUsbCable(const COpenUsb& a_usb) : m_usb(a_usb) {}
    ~OsUsbCable() override;
    OsUsbCable(const OsUsbCable&) = delete;
    OsUsbCable& operator=(const OsUsbCable&) = delete;

    // Opens the device a_info->devid and claims its interface. The other members of a_info receive
    // the description of the device. a_maxTransferSize is the maximum size of one transfer in
    // bytes; 0 means the maximum of the device.
    //
    // *a_pipes must contain the pipes to open. If the scanner sends events on a bulk pipe, this
    // function moves the entry of this pipe to the index OS_USBPIPE_INTERRUPT.
    EOSSTS Open(const OsUsbOpen& a_request, unsigned a_maxTransferSize, OsUsbInfo* a_info,
                OsUsbPipes* a_pipes);

    EOSSTS Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                unsigned a_timeoutMs, bool a_returnsPartialData) override;
    EOSSTS Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size, unsigned* a_written,
                 unsigned a_timeoutMs) override;
    EOSSTS Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_transferred,
                   unsigned a_timeoutMs) override;
    void Cancel(EOSUSBPIPE a_pipe) override;
    void CancelAllTransfers() override;
    bool HasPipe(EOSUSBPIPE a_pipe) const override { return m_pipes[a_pipe].endpoint != 0; }

    EOSSTS Claim() override; // claims the interface
    int32_t TryClaim();      // like Claim, but doesn't wait; returns an openusb_result
    EOSSTS Release() override;
    void ResetInterface(); // configures the device again, and claims its interface again

private:
    struct Pipe {
        uint8_t endpoint = 0; // with the direction bit; 0: no such pipe
        bool isInterrupt = false;
        std::atomic<bool> isCancelled = false;
        openusb_request_handle request = {};
        OsMutex lock;
        bool hasEnded OS_GUARDED_BY(lock) = true;
        OsCondition ended;
    };
    class RunningTransfer; // a running transfer

    bool IsInterfaceClaimed() const;
    EOSSTS ReadAndCheckDescriptors(const OsUsbOpen& a_request, openusb_devid_t a_devid,
                                   usb_config_desc* a_foundConfiguration) const;
    EOSSTS OpenDevice(openusb_devid_t a_devid);
    EOSSTS SetUsbConfiguration(const OsUsbOpen& a_request);
    EOSSTS SetAlternateSetting(uint8_t a_alternate);
    EOSSTS AssignEndpoints(openusb_devid_t a_devid, const usb_config_desc& a_configuration,
                           uint8_t a_alternate, OsUsbPipes* a_pipes);
    void AssignEndpointToPipe(const usb_endpoint_desc& a_endpoint, OsUsbPipes* a_pipes);
    EOSSTS CheckPipesAndResetIfConfigured(const OsUsbPipes& a_pipes);
    void ResetDevice();

    static int32_t OnTransferEnded(openusb_request_handle* a_request);
    EOSSTS Run(Pipe& a_pipe, const openusb_request_result& a_result);
    EOSSTS Transfer(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_transferred,
                    unsigned a_timeoutMs);
    EOSSTS TransferChunk(Pipe& a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_transferred,
                         unsigned a_timeoutMs);

    const COpenUsb& m_usb;
    openusb_dev_handle_t m_device = 0;
    uint8_t m_configuration = 0;
    uint8_t m_interface = 0;
    unsigned m_maxTransferSize = 0;
    unsigned m_maxControlSize = 0;
    std::atomic<bool> m_isEnding = false;
    std::array<Pipe, OS_USBPIPE_LAST> m_pipes;
};
