#pragma once

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_semaphore.h"

// Transactions of the I2C and SMBus controller. `address` has bit 0 clear.
using MVK_smb_byte = std::uint8_t;

inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, const void* bytes, std::uint32_t length)>
    MVK_SMB_SEND{3};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, void* buffer, std::uint32_t length)>
    MVK_SMB_READ{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, const void* data,
                                     std::uint32_t length)>
    MVK_SMB_WRITE{5};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, void* buffer,
                                     std::uint32_t length)>
    MVK_SMB_READ_COMMAND{6};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, std::uint32_t read)> MVK_SMB_QUICK{7};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, void* buffer,
                                     std::uint32_t length)>
    MVK_SMB_WRITE_THEN_READ{8};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, const void* data, std::uint32_t data_length,
                                     void* buffer, std::uint32_t length)>
    MVK_SMB_WRITE_BYTES_THEN_READ{9};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, void* buffer,
                                     std::uint32_t* length)>
    MVK_SMB_BLOCK_READ{10};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, const void* data,
                                     std::uint32_t length)>
    MVK_SMB_BLOCK_WRITE{11};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, std::uint16_t value,
                                     void* answer)>
    MVK_SMB_PROCESS_CALL{12};
inline constexpr MVK_slot<MVK_status(MVK_device*, MVK_smb_byte address, MVK_smb_byte command, const void* data,
                                     std::uint32_t data_length, void* buffer, std::uint32_t* length)>
    MVK_SMB_BLOCK_PROCESS_CALL{13};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t* bit_3, std::uint32_t* bit_4)> MVK_SMB_LINE_STATE{14};

// Control functions. A callback lends the controller to a sequencer and hears of bus errors, in interrupt context.
inline constexpr std::uint32_t MVK_SMB_CLOCK = 20;
inline constexpr std::uint32_t MVK_SMB_ERROR_CALLBACK = 21;
using MVK_smb_error_callback = void (*)(void* context, MVK_status error);

struct MVK_smb_configuration {
  MVK_interrupt_id irq;
  std::uint32_t power_domain;
  std::uint32_t clock_setting;  // only the low byte counts
  std::uint32_t timing[5];
  std::uint64_t timeout_us;     // of a transaction; 0 waits for ever
  bool auto_power;              // transactions switch the power on and off
  const char* name = nullptr;   // in crash records
  std::uint32_t max_read = 0;   // bytes; 0 means 128
  std::uint32_t max_write = 0;  // likewise
  bool reset_on_error = false;  // the whole controller, not only its queues
  bool pec = false;             // transactions end in a packet error code
};

struct MVK_smb_device : MVK_device {
  MVK_smb_configuration config;

  // The rest belongs to the driver.
  MVK_lock lock{};  // held for a transaction and for a power change
  _mvk_semaphore done_sema{};
  std::uint32_t last_status = 0;
  std::uint32_t last_xfer = 0;
  std::uint32_t power_refs = 0;  // the controller has power while there are any
  MVK_smb_error_callback error_callback = nullptr;
  void* error_context = nullptr;
  bool error_mode = false;        // interrupts tell of errors, not of completion
  bool block_pending = false;     // the next byte tells how many follow
  std::uint32_t block_count = 0;  // how many follow
  std::uint32_t saved_enable = 0;
};
extern MVK_smb_device _mvk_smb_0;
extern MVK_smb_device _mvk_smb_1;
