#include "camfirm/filters/FESTAT/CFEStatTq6.h"

// UNBUILT: the state machine, the header, the nine triggers, and the frame cycle that they serve.
void CFEStatTq6::Initialization() {
  constexpr std::uint64_t kStackBytes = 6144;
  Spawn(kStackBytes, 0, nullptr, true);
  Setup();
}
