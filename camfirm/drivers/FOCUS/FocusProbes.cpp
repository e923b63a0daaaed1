/*
 * Holds the two ordered tables of probe functions that discovery walks to find an actuator. An
 * entry is the static IsAttached of a driver class, and its place in the table is its priority.
 */
#include "camfirm/drivers/FOCUS/FocusProbes.h"

#include "camfirm/drivers/FOCUS/CAutoFocusAD5816.h"
#include "camfirm/drivers/FOCUS/CAutoFocusAD5842.h"
#include "camfirm/drivers/FOCUS/CAutoFocusAD5843.h"
#include "camfirm/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camfirm/drivers/FOCUS/CAutoFocusROHM64290.h"
#include "camfirm/drivers/FOCUS/CAutoFocusROHM64293.h"
#include "camfirm/drivers/FOCUS/CAutoFocusROHM64303.h"
#include "camfirm/drivers/FOCUS/CAutoFocusROHM64305.h"
#include "camfirm/drivers/FOCUS/CAutoFocusSTAMFI.h"
#include "camfirm/drivers/FOCUS/CAutoFocusSX8750.h"
#include "camfirm/drivers/FOCUS/VoiceCoilDrivers.h"

// When the module names no actuator, CAutoFocusROHM64241 accepts any two-byte answer at address
// 0x0C, so it takes such a chip before CAutoFocusDW9712 is asked.
FocusProbes FocusProbesGet() {
  // Static storage keeps the table alive after the return, since the span handed out points into
  // it.
  static constexpr FocusProbe kProbes[] = {
      CAutoFocusROHM64305::IsAttached, CAutoFocusROHM64303::IsAttached,       CAutoFocusROHM64241::IsAttached,
      CAutoFocusROHM64742::IsAttached, CAutoFocusROHM64290IMX149::IsAttached, CAutoFocusROHM64290OV5690::IsAttached,
      CAutoFocusROHM64293::IsAttached, CAutoFocusDW9712::IsAttached,          CAutoFocusAD5823::IsAttached,
      CAutoFocusAD5816::IsAttached,    CAutoFocusAD5816IMX149::IsAttached,    CAutoFocusAD5816OV5690::IsAttached,
      CAutoFocusAD5820::IsAttached,    CAutoFocusDW9717A::IsAttached,         CAutoFocusDW9718::IsAttached,
      CAutoFocusSTAMFI::IsAttached,    CAutoFocusSX8750::IsAttached,
  };
  return kProbes;
}

FocusProbes OisProbesGet() {
  static constexpr FocusProbe kProbes[] = {
      CAutoFocusAD5844::IsAttached, CAutoFocusAD5843::IsAttached, CAutoFocusAD5842::IsAttached,
      CAutoFocusAD5841::IsAttached, CAutoFocusAD5840::IsAttached,
  };
  return kProbes;
}
