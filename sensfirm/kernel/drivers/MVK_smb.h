#pragma once

#include "sensfirm/kernel/MVK_device.h"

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

inline constexpr std::uint32_t MVK_SMB_CLOCK = 20;  // control functions
inline constexpr std::uint32_t MVK_SMB_ERROR_CALLBACK = 21;
