#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Settings of ISP registers that were found by measurement. There is none yet.
class TunableManager : public CObject {
 public:
  using CObject::CObject;
  static TunableManager* GetInstance() { return instance; }

  virtual void ReLoadAllTunables() = 0;
  // Triples of register offset, mask and value. `words` is their number times three.
  virtual const std::uint32_t* GetTunableTable(std::uint32_t* words, std::uint32_t mode) = 0;

 protected:
  inline static constinit TunableManager* instance = nullptr;
};
