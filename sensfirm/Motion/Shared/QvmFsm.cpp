/*
 * Reports a state machine's transition to both the log and the profiler, which gets the machine's
 * identifier as event code.
 */
#include "sensfirm/Motion/Shared/QvmFsm.h"

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Motion/Shared/QvmProfile.h"

void QvmFsmLogTransition(std::uint8_t identifier, std::uint8_t event, std::uint8_t from, std::uint8_t to) {
  QVM_LOG("[FSM] %u,event,%u,transition,from,%u,to,%u", identifier, event, from, to);
  QvmProfile(identifier, event, from, to);
}
