#pragma once

// Keeps the window to the start-up code open while the host is awake, in whose memory that lies.
namespace HostMemoryObserver {
void start();  // once, with the host awake
}
