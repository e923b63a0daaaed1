#include "camfirm/filters/PDAF/CPDAF.h"

int CPDAF::configure(std::uint64_t, const PDAF::Sensor&) { return 0; }
