/*
 * Drives a pin through SMCLink if the patchbay value "pARC" is nonzero. Otherwise the completion,
 * if there is one, is called with the outcome before this returns.
 */
#include "sensfirm/Vnx/board/XWQ_target_smc_request.h"

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_patchbay.h"

void XWQ_target_smc_request(std::uint32_t selector, std::uint32_t level, SMCRequest::Completion completion,
                            void* context) {
  constexpr std::uint8_t kPins[] = {6, 13};
  VnxStatus status = VNX_ST_OK;
  if (MVK_patchbay_get<std::uint8_t>("pARC")) {
    // Selector 0 means pin 6 and 1 means pin 13; from 2 on the request fails.
    if (selector < std::size(kPins)) return SMCLink::writeGpio(kPins[selector], level, completion, context);
    status = VNX_ST_BAD_ARGUMENT;
    Vnx_log_failure("XWQ_target_init", 289, status);
  }
  if (completion) completion(context, status, nullptr, 0);
}
