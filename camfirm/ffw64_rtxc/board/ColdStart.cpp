// From the first C++ code to the firmware's main. It has a file of its own, so that only a program that runs the whole
// firmware needs that function.

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"

int main();

void cstartup() {
  cinitialize();
  main();
  StopCore();
}
