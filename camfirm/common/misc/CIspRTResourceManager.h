#pragma once

#include <cstdint>

enum eFrontEndPipeUse : std::uint32_t { FE_PIPE_LIVE = 0, FE_PIPE_M2M = 1 };

// Knows which of the two front-end pipes work from memory to memory. Whoever shares the pipes out between the channels
// may create one; without it, each channel that starts chooses the register tunables by its own streaming mode.
class CIspRTResourceManager {
 public:
  static constexpr std::uint32_t kPipes = 2;

  static inline constinit CIspRTResourceManager* instance = nullptr;

  // Pipes are below kPipes.
  eFrontEndPipeUse PipeUseGet(std::uint32_t pipe) const { return uses_[pipe]; }
  void PipeUseSet(std::uint32_t pipe, eFrontEndPipeUse use) { uses_[pipe] = use; }

  bool suspended = false;  // The manager is not asked.

 private:
  eFrontEndPipeUse uses_[kPipes] = {};
};
