#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/CIspHWRegConfig.h"
#include "hardware/RegisterField.h"

void CISPRegActionTq11::AddCmpnAction(std::uint32_t offset, std::uint32_t value) {
  if (!toggles_.full()) toggles_.Add({offset, value});
}

void CISPRegActionTq11::TakeCmpnAction(CIspHWRegConfig* bank, _sRegActionPair* states) {
  constexpr RegisterField kToggle = FieldBit(1);
  // The six readers stay in step with the first of them, and the six writers with the first multi-scale writer.
  constexpr std::uint32_t kReaders = 6, kLeadingReader = 0, kLeadingWriter = 7;
  if (toggles_.empty()) return;

  const std::span<_sRegActionPair> all(states, kToggles);
  for (const _sRegActionPair& action : toggles_) {
    const auto state = std::ranges::find(all, action.offset, &_sRegActionPair::offset);
    const bool known = state != all.end();
    bank->WriteRegValue(action.offset, kToggle.With(action.value, known ? state->value : 1));
    if (known) state->value = !state->value;
  }
  for (std::uint32_t i = 0; i < kToggles; ++i) all[i].value = all[i < kReaders ? kLeadingReader : kLeadingWriter].value;
  toggles_.Clear();
}

void CISPRegActionTq11::Discard() {
  Clear();
  toggles_.Clear();
}
