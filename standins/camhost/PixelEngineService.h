#pragma once

namespace camhost {

class Host;

// Lets the host's daemon run the pixel engine of phase detection for the firmware, with the firmware's own code. Only
// programs that link the firmware can call this.
void servePixelEngine(Host& host);

}  // namespace camhost
