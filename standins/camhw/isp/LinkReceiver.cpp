/*
 * Answers the power handshakes of the serial link receiver and keeps the errors reported to the
 * CSI-2 controllers. LinkReceiver works out its status bits from the stored requests at each read,
 * while CsiReceiver latches the bits it is given and sets its interrupt line again when status or
 * enable changes.
 */
#include "standins/camhw/isp/LinkReceiver.h"

#include "camfirm/drivers/LPDP/LPDPRegisters.h"

using namespace LPDPRegisters;

namespace camhw {
namespace {

constexpr std::uint64_t kCsiController = 0x2'2BAB'8000;
constexpr std::uint64_t kCsiBytes = 0x2000;
constexpr unsigned kFirstCsiLine = 18;
constexpr std::uint64_t kCsiStatus = 0x0C, kCsiEnable = 0x10, kCsiErrorDetail = 0x1C;

}  // namespace

LinkReceiver::LinkReceiver(machine::Machine& machine) { machine.bus.attach(kReceiver, Lane(kLanes), *this); }

std::uint64_t LinkReceiver::read(std::uint64_t offset, unsigned bytes) {
  const std::uint64_t value = Cells::read(offset, bytes);
  // The reset bit follows the request, whatever was stored for it, so a change of phyAnswers shows
  // at the next read.
  if (offset == kPowerControl)
    return phyAnswers && value & kPowerRequest ? value | kResetReleased : value & ~kResetReleased;
  for (unsigned lane = 0; lane < kLanes; ++lane)
    if (offset == PowerOf(lane).status)
      return kLaneAcknowledge.Of(lanesAnswer && Cells::read(PowerOf(lane).control, 4) & kLaneRequest.Mask());
  return value;
}

CsiReceiver::CsiReceiver(machine::Machine& machine, unsigned receiver, InterruptLines lines)
    : lines_(std::move(lines)), line_(kFirstCsiLine + receiver) {
  machine.bus.attach(kCsiController + kCsiBytes * receiver, kCsiBytes, *this);
}

void CsiReceiver::report(std::uint32_t interruptBits, std::uint32_t errorDetail) {
  // Calls the base class because this class's own write() would clear these bits instead of
  // setting them.
  Cells::write(kCsiStatus, 4, read(kCsiStatus, 4) | interruptBits);
  Cells::write(kCsiErrorDetail, 4, read(kCsiErrorDetail, 4) | errorDetail);
  updateLine();
}

void CsiReceiver::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  const bool clears = offset == kCsiStatus || offset == kCsiErrorDetail;
  // Ones clear: writing 2 to a status of 6 leaves 4.
  Cells::write(offset, bytes, clears ? read(offset, bytes) & ~value : value);
  if (offset == kCsiStatus || offset == kCsiEnable) updateLine();
}

void CsiReceiver::updateLine() { lines_(line_, read(kCsiStatus, 4) & read(kCsiEnable, 4)); }

}  // namespace camhw
