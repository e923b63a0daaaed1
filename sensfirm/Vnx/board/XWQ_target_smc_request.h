#pragma once

#include "sensfirm/Vnx/smc/SMCLink.h"

// Sets the level of a pin of the system management controller, 0 or 1 of those that the board uses. On a board without
// that link it succeeds at once.
void XWQ_target_smc_request(std::uint32_t selector, std::uint32_t level, SMCRequest::Completion completion,
                            void* context);
