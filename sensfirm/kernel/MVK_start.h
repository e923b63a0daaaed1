#pragma once

// The start, once the port has made the processor run C++: the memory map, then the firmware's main function.
[[noreturn]] void MVK_start();
void Vnx_main();  // never returns

// Native builds only: power comes back after a suspend.
[[noreturn]] void MVK_restart();
