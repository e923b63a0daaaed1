#pragma once

// Brings all services up and waits until the host has opened their endpoints. Boot code that serves the run loop "main"
// calls it once.
void Vnx_init();
