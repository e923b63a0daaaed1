#pragma once

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"

// What the parts of the I2C driver share.

enum _mvk_smb_register : std::uint32_t {
  _MVK_SMB_COMMANDS = 0x00,
  _MVK_SMB_RECEIVED = 0x04,  // a byte with each read
  _MVK_SMB_TRANSFER = 0x08,  // bits 0-7 errors, 8-15 received bytes
  _MVK_SMB_STATUS = 0x14,    // cleared by writing 1
  _MVK_SMB_ENABLE = 0x18,    // of interrupts
};

enum _mvk_smb_status : std::uint32_t {
  _MVK_SMB_TIMEOUTS = 1u << 6 | 1u << 23,
  _MVK_SMB_NOT_ACKNOWLEDGED = 1u << 21,
  _MVK_SMB_BUS_ERRORS = 7u << 24,
  _MVK_SMB_ERROR = 1u << 28,
};

enum _mvk_smb_enable : std::uint32_t {
  _MVK_SMB_ON_COMPLETION = 0x8000000,
  _MVK_SMB_ON_COMPLETION_OR_BYTE = 0x8080000,
  _MVK_SMB_ON_ERROR = 0x6a00040,
};

// Flags of a command word, whose low byte is sent.
inline constexpr std::uint32_t _MVK_SMB_START = 0x100;
inline constexpr std::uint32_t _MVK_SMB_STOP = 0x200;
inline constexpr std::uint32_t _MVK_SMB_READ_BYTES = 0x400;  // the low byte tells how many

inline MVK_smb_device* _mvk_smb(void* device) { return static_cast<MVK_smb_device*>(static_cast<MVK_device*>(device)); }

void _mvk_smb_add_power(MVK_smb_device* self);
MVK_status _mvk_smb_drop_power(MVK_smb_device* self);
void _mvk_smb_recover(MVK_smb_device* self);
void _mvk_smb_set_error_mode(MVK_smb_device* self, bool on);

extern const MVK_method _mvk_smb_methods[];
MVK_status _mvk_smb_control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out);
