#pragma once

#include <cstddef>
#include <cstdint>

// Begins every command that concerns no channel.
struct sCIspControllerCmdHdr {
  std::uint32_t hostWord;  // the host's own
  std::uint16_t code;      // eCIspCmdID
  std::uint16_t status;    // eCIspCmdStatus
};
static_assert(sizeof(sCIspControllerCmdHdr) == 8);

// Begins every channel command.
struct sCIspControllerCmdHdrCh {
  std::uint32_t hostWord;  // the host's own
  std::uint16_t code;      // eCIspCmdID
  std::uint16_t status;    // eCIspCmdStatus
  std::uint32_t channelWord;
};
static_assert(sizeof(sCIspControllerCmdHdrCh) == 12 && offsetof(sCIspControllerCmdHdrCh, status) == 6);

enum eCIspCmdStatus : std::uint16_t { CISP_STATUS_DONE = 0, CISP_STATUS_FAILED = 1, CISP_STATUS_NOT_ALLOWED_NOW = 2 };

// A host command as it lies in shared memory, at any address and of any length: CHostCommand reads and writes it.
union uCIspCmd;
