#pragma once

// Maps the firmware's RAM, the window shared with the host and the registers. With wiring, the window starts unmapped
// and its pages can be mapped one by one.
void BSP_mmu_init(bool wiring);
