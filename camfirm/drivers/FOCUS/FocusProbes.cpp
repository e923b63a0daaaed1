#include "camfirm/drivers/FOCUS/FocusProbes.h"

#include "camfirm/drivers/FOCUS/CAutoFocusAD5816.h"
#include "camfirm/drivers/FOCUS/CAutoFocusROHM64290.h"
#include "camfirm/drivers/FOCUS/CAutoFocusSTAMFI.h"
#include "camfirm/drivers/FOCUS/CAutoFocusSX8750.h"
#include "camfirm/drivers/FOCUS/VoiceCoilDrivers.h"

FocusProbes FocusProbesGet() {
  static constexpr FocusProbe kProbes[] = {
      // UNBUILT: CAutoFocusROHM64305 and CAutoFocusROHM64303.
      CAutoFocusROHM64241::IsAttached,
      CAutoFocusROHM64742::IsAttached,
      CAutoFocusROHM64290IMX149::IsAttached,
      CAutoFocusROHM64290OV5690::IsAttached,
      // UNBUILT: CAutoFocusROHM64293.
      CAutoFocusDW9712::IsAttached,
      CAutoFocusAD5823::IsAttached,
      CAutoFocusAD5816::IsAttached,
      CAutoFocusAD5816IMX149::IsAttached,
      CAutoFocusAD5816OV5690::IsAttached,
      CAutoFocusAD5820::IsAttached,
      CAutoFocusDW9717A::IsAttached,
      CAutoFocusDW9718::IsAttached,
      CAutoFocusSTAMFI::IsAttached,
      CAutoFocusSX8750::IsAttached,
  };
  return kProbes;
}

FocusProbes OisProbesGet() {
  return {};  // UNBUILT: CAutoFocusAD5844, AD5843, AD5842, AD5841 and AD5840, in this order.
}
