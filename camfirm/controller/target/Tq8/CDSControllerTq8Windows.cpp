#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

// UNBUILT: the statistics pipe and its windows
int CDSControllerTq8::FEStatPipeInit(std::uint64_t, std::uint32_t, CFEStat*) { return 0; }
int CDSControllerTq8::StatWindowsSet(std::uint64_t, CFEStat*) { return 0; }
int CDSControllerTq8::SecondaryStatPipeConfig(sDSCChannelInfo&) { return 0; }
