#pragma once

#include <cstdint>

#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

// Auto-exposure of the IR camera, with the sequences of face identification.
// UNBUILT: the IR algorithm and the sequences.
class CAEVorteIR : public CAEVorte {
 public:
  CAEVorteIR(const char* name, CObject* parent, int priority, std::uint64_t channel, eAEMultiChUseCase useCase);
};
