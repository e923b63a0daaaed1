#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct _sLenPositionXY {
  std::uint8_t unused[56] = {};
  float x = 0;
  float y = 0;
  std::uint32_t words[2] = {};
  std::uint64_t time = 0;
};
static_assert(sizeof(_sLenPositionXY) == 80 && offsetof(_sLenPositionXY, time) == 72);

// Where each channel's lens was. Nothing is kept yet.
class CLensService : public CObject {
 public:
  CLensService(const char* name, CObject* parent);
  ~CLensService() override;
  virtual int AddLenXYPos(std::uint64_t channel, const _sLenPositionXY* position);

  static CLensService* instance;
};
