#pragma once

#include "camfirm/bases/CAFilterBase.h"

// Local tone mapping. It can apply the channel's tone curve too.
class CLTM : public CAFilterBase {
 public:
  using CAFilterBase::CAFilterBase;

  virtual int DeInit();  // forgets the stream that has ended
  virtual int EnableRGBToneCurve(bool on, bool now);
  virtual int StartRGBToneCurve();
  virtual int StopRGBToneCurve();
};
