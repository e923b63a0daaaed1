#include "camfirm/IspEngine/driver/CISPRegAction.h"

#include <cstring>

#include "camfirm/IspEngine/CIspHWRegConfig.h"
#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"

CISPRegAction::CISPRegAction(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t, void* packets,
                             std::uint32_t packetBytes, bool usePio)
    : CObject(name, parent),
      actions_(static_cast<_sRegActionPair*>(_ffwMalloc(capacity * sizeof(_sRegActionPair)))),
      capacity_(actions_ ? capacity : 0),
      packets_(static_cast<std::uint32_t*>(packets)),
      packetCapacity_(packetBytes / 4),
      usePio_(usePio) {}

CISPRegAction::~CISPRegAction() { _ffwFree(actions_); }

void CISPRegAction::AddRun(std::uint32_t offset, std::span<const std::uint32_t> values) {
  if (usePio_) return AddContentsUisngPio(offset, values.data(), static_cast<std::uint32_t>(values.size()));
  if (values.size() > capacity_ - count_) return;
  for (const std::uint32_t value : values) {
    actions_[count_++] = {offset, value};
    offset += 4;
  }
}

void CISPRegAction::AddContentsUisngPio(std::uint32_t offset, const std::uint32_t* data, std::uint32_t words) {
  packetWords_ += CPIODMA::GenPIOOneWrite(packets_ + packetWords_, packetCapacity_ - packetWords_, data, words,
                                          kIspRegisterBase + offset);
}

void CISPRegAction::AddPioPacketForATable(const std::uint32_t* data, std::uint32_t words, std::uint32_t component,
                                          std::uint32_t table) {
  const std::uint32_t written = CPIODMA::GenPIOOneCompOfTableWrite(
      packets_ + packetWords_, packetCapacity_ - packetWords_, data, words, component, table);
  packetWords_ += written;
}

void CISPRegAction::Apply(CIspHWRegConfig& bank) {
  for (const _sRegActionPair& action : Actions()) bank.WriteRegValue(action.offset, action.value);
  bank.WriteRegisterFromPIOPackets(packets_, packetWords_);
  Clear();
}

void CISPRegAction::Clear() { count_ = packetWords_ = 0; }

void CISPRegAction::DumpAction(CBundle* bundle, std::uint32_t directory) {
  const auto bytes = static_cast<std::uint32_t>(Actions().size_bytes());
  bundle->WriteFile(bundle->CreateFile("Action", std::strlen("Action"), bytes, directory, 0), bytes, actions_, 0,
                    false);
}
