#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxCommand.h"
#include "sensfirm/Vnx/service/VnxSendCompletion.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_argument.h"

struct VnxServiceRow;

// These wait for the answer. When the service answers later, the calling thread serves its run loop meanwhile, which it
// must have.

// `outLength` is the room, then the length of the answer.
VnxStatus Vnx_service_command(VnxServiceRow* row, std::uint32_t code, const void* input = nullptr,
                              std::uint32_t inputLength = 0, void* out = nullptr, std::uint32_t* outLength = nullptr,
                              void* extra = nullptr);

// For codes from VNX_COMMAND_INTERNAL on; their arguments stand there.
VnxStatus Vnx_service_internal_command(VnxServiceRow* row, VnxCommand code, MVK_argument input = {},
                                       MVK_argument inputLength = {}, MVK_argument out = {},
                                       MVK_argument outLength = {}, void* extra = nullptr);

// To every registered service; the last one's status.
VnxStatus Vnx_service_broadcast(std::uint32_t event, MVK_argument first = {}, MVK_argument second = {},
                                MVK_argument third = {}, void* extra = nullptr);

VnxStatus Vnx_service_set_property(VnxServiceRow* row, std::uint32_t key, const void* data, std::uint32_t length,
                                   void* extra = nullptr);
VnxStatus Vnx_service_get_property(VnxServiceRow* row, std::uint32_t key, void* out, std::uint32_t* length,
                                   void* extra = nullptr);

VnxStatus Vnx_service_send_data(VnxServiceRow* row, const void* data, std::uint32_t length, void* extra = nullptr);
VnxStatus Vnx_service_send_data_async(VnxServiceRow* row, std::uint32_t key, const void* data, std::uint32_t length,
                                      void* extra, decltype(VnxSendCompletion::function) completion, void* object);
