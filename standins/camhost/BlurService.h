#pragma once

namespace camhost {

class Host;

// Lets the host's daemon answer the firmware's requests for a blur measurement, with the firmware's own algorithm.
// Only programs that link the firmware can call this.
void serveBlurMeasure(Host& host);

}  // namespace camhost
