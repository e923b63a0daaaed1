#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"

int main();

// In a file of its own, so that only a program that runs the whole firmware needs its main.
void cstartup() {
  cinitialize();
  main();
  StopCore();
}
