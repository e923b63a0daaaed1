/*
 * Keeps the settings of the AD5844's position loops as a register image and writes them to the
 * chip. Write() sends the whole image with the loops disabled; after that a loop is enabled and
 * then closed, and it has to be opened before it can be disabled. Enable() and Close() enforce
 * this order with the flags in State. Values are fixed point, cut to 19 or 20 bits in two's
 * complement and split across 16-bit registers.
 */
#include "camfirm/drivers/FOCUS/lens/AD5844InnerLoop.h"

#include <array>

#include "camfirm/drivers/FOCUS/aps/CApsController.h"
#include "camfirm/drivers/FOCUS/lens/LensMath.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace Focus {
namespace {

// The blocks adjoin. A controller takes 3 + 2 * 5 = 13 registers, so X runs from 0x28 up to 0x35,
// Y up to 0x42, and focus from 0x47 up to 0x54. The 12 OIS inputs fill 0x1C to 0x27, and the three
// interactions 0x44 to 0x46.
enum eRegister : std::uint8_t {
  REG_LATCH = 0x00,
  REG_LOOP_RESET = 0x1B,
  REG_OIS_INPUT = 0x1C,
  REG_OIS_X = 0x28,  // A controller has three registers of gains, and then five for each notch.
  REG_OIS_Y = 0x35,
  REG_FEED_HIGH = 0x42,
  REG_FEED_LOW = 0x43,
  REG_INTERACTION = 0x44,
  REG_FOCUS = 0x47,
  REG_OIS_MODE = 0x54,
  REG_FOCUS_MODE = 0x55,
  REG_SWITCHES = 0x56,
};
constexpr int kGainRegisters = 3, kNotchRegisters = 5;

constexpr std::uint16_t kDisabled = 0x0006, kFocusEnabled = 0x0025, kOisEnabled = 0x1015;
constexpr std::uint16_t kSecondNotchBypass = 0x0002, kHandOver = 0x0008;
constexpr int kSpinShift = 14;
constexpr std::uint16_t kOisOpen = 0x0001, kFocusOpen = 0x0002;

constexpr std::uint32_t k19Bits = 0x7FFFF, k20Bits = 0xFFFFF;
constexpr double kCoarseUnit = 1 << 14, kFineUnit = 1 << 18;

void NotchConfigSet(AD5844NotchConfig& out, const sInnerLoopParams::Notch& in) {
  out.enable = in.enable;
  // The mask keeps the two's complement of a negative value. Twenty bits with 18 of fraction reach
  // from -2 to just below 2; anything beyond wraps round.
  for (int i = 0; i < 4; ++i) out.c[i] = Truncated(in.coefficients[i] * kFineUnit) & k20Bits;
}

// The fifth register collects the four low nibbles.
void NotchParamWrite(RegisterPort port, std::uint8_t reg, const AD5844NotchConfig& notch) {
  std::uint32_t nibbles = 0;
  for (const std::uint32_t coefficient : notch.c) {
    // The upper 16 of the 20 bits go out here: 0x12345 writes 0x1234 and leaves 5, and the first
    // coefficient's nibble ends up in the top four bits.
    port.Write(reg++, coefficient >> 4);
    nibbles = nibbles << 4 | (coefficient & 0xF);
  }
  port.Write(reg, nibbles);
}

std::array<std::uint16_t, kGainRegisters> GainWords(const AD5844InnerLoop::Controller& controller) {
  // The upper 16 of 19 bits fill a word each, and the low three bits share the last. The default
  // gain 61830 gives 7728 and 6, the default pole 390719 gives 48839 and 7, so the last word is
  // 0xC0E0.
  return {static_cast<std::uint16_t>(controller.gain >> 3), static_cast<std::uint16_t>(controller.pole >> 3),
          static_cast<std::uint16_t>((controller.gain & 7) << 13 | (controller.pole & 7) << 5)};
}

}  // namespace

void AD5844InnerLoop::Controller::Take(const sInnerLoopParams& parameters) {
  // Negative values wrap into the 19 bits: a pole of 390719 reads as 390719 - 524288 = -133569, or
  // -0.5095 with 18 bits of fraction.
  gain = Truncated(parameters.gain * kCoarseUnit) & k19Bits;
  pole = Truncated(parameters.a1 * kFineUnit) & k19Bits;
  for (int i = 0; i < 2; ++i)
    if (parameters.notches[i].enable) NotchConfigSet(notches[i], parameters.notches[i]);
}

// Being const, this leaves focusState and oisState alone, so they must already say that both loops
// are disabled and open.
int AD5844InnerLoop::Write(RegisterPort port) const {
  constexpr int kScalings = 4;
  // The focus loop is switched off before its coefficients are replaced.
  port.Write({{REG_LOOP_RESET, 0x0204}, {REG_LOOP_RESET, 0}, {REG_FOCUS_MODE, kDisabled}});
  for (int i = 0; i < std::ssize(oisInput); ++i) {
    if (i == kScalings) port.Trigger();
    port.Queue(REG_OIS_INPUT + i, oisInput[i]);
  }
  port.Trigger();
  for (int i = 0; i < kInteractions; ++i) port.Queue(REG_INTERACTION + i, interaction[i]);
  port.Trigger();

  const struct {
    std::uint8_t base;
    const Controller& controller;
  } controllers[] = {{REG_OIS_X, oisX}, {REG_OIS_Y, oisY}, {REG_FOCUS, focus}};
  for (const auto& [base, controller] : controllers) {
    NotchParamWrite(port, base + kGainRegisters, controller.notches[0]);
    NotchParamWrite(port, base + kGainRegisters + kNotchRegisters, controller.notches[1]);
  }
  for (const auto& [base, controller] : controllers) {
    std::uint8_t reg = base;
    for (const std::uint16_t word : GainWords(controller)) port.Write(reg++, word);
    port.Write(REG_LATCH, 0);
  }

  port.Queue(REG_FEED_HIGH, feed >> 4);
  port.Queue(REG_FEED_LOW, (feed & 0xF) << 12 | 5);
  // The spin mode shares this register, so each write to it has to include those bits.
  return port.Send(REG_OIS_MODE, spinMode << kSpinShift | kDisabled);
}

void AD5844InnerLoop::SwitchesQueue(RegisterPort port, bool hallSwap) {
  // The two words differ only in the top bit. Both have kOisOpen and kFocusOpen set.
  port.Queue(REG_SWITCHES, hallSwap ? 0xD7FF : 0x57FF);
}

// One transfer, so that the running loop never sees half a gain.
void AD5844InnerLoop::FocusGainWrite(RegisterPort port, float gain) {
  // Stored in the image as well, so that a later Write() keeps the gain. The last word also holds
  // pole bits, which come from the stored pole.
  focus.gain = Truncated(gain * kCoarseUnit) & k19Bits;
  std::uint8_t bytes[2 * kGainRegisters];
  std::uint8_t* next = bytes;
  for (const std::uint16_t word : GainWords(focus)) {
    *next++ = word >> 8;
    *next++ = word & 0xFF;
  }
  port.Write(REG_FOCUS, bytes);
}

bool AD5844InnerLoop::InteractionQueue(RegisterPort port, eInteraction which, std::int16_t gain) {
  // The image stands for what the chip holds, so an equal gain needs no traffic. Otherwise the
  // value is only queued, and the caller has to send it.
  if (interaction[which] == gain) return false;
  interaction[which] = gain;
  port.Queue(REG_INTERACTION + static_cast<int>(which), gain);
  return true;
}

int AD5844InnerLoop::Enable(RegisterPort port, eLoop loop, bool on, const char* operation) {
  State& state = loop == FOCUS ? focusState : oisState;
  if (state.enabled == on) return 0;
  // A closed loop has to be opened first. Asking for the state it is already in succeeds even
  // then.
  if (state.closed) return 1;
  CLogger::Print("%s %s\n", operation, on ? "Enable" : "Disable");
  // Both OIS axes share one mode register, so a second notch on either axis keeps it active for
  // both.
  const bool secondNotch = loop == FOCUS ? focus.notches[1].enable : oisX.notches[1].enable || oisY.notches[1].enable;
  const unsigned bypass = secondNotch ? 0 : kSecondNotchBypass;
  if (loop == FOCUS)
    port.Send(REG_FOCUS_MODE, on ? kFocusEnabled | bypass : kDisabled);
  else
    port.Send(REG_OIS_MODE, spinMode << kSpinShift | (on ? kOisEnabled | bypass : kDisabled));
  state.enabled = on;
  return 0;
}

int AD5844InnerLoop::Close(RegisterPort port, eLoop loop, bool close, const char* operation) {
  State& state = loop == FOCUS ? focusState : oisState;
  if (state.closed == close) return 0;
  if (!state.enabled) return 1;
  CLogger::Print("%s %s\n", operation, close ? "Close" : "Open");
  const std::uint8_t modeRegister = loop == FOCUS ? REG_FOCUS_MODE : REG_OIS_MODE;
  const std::uint16_t open = loop == FOCUS ? kFocusOpen : kOisOpen;
  std::uint16_t switches, mode;
  // Both registers are read before anything is queued, so a failed read returns 1 with the chip
  // and the flags unchanged.
  if (port.Read(REG_SWITCHES, &switches) != BUS_OK || port.Read(modeRegister, &mode) != BUS_OK) return 1;
  port.Queue(modeRegister, mode | kHandOver);
  // Changes only this loop's bit, which keeps the Hall swap and the other loop: closing focus
  // turns 0x57FF into 0x57FD, and closing OIS then gives 0x57FC.
  port.Send(REG_SWITCHES, close ? switches & ~open : switches | open);
  state.closed = close;
  return 0;
}

void AD5844InnerLoop::FeedSet(double codesPerCount) { feed = Truncated(codesPerCount * kCoarseUnit) & k20Bits; }

// Shifting up by 12 puts the sign of the 20 bits at the top, and the arithmetic shift back extends
// it. A feed of -0.5 is stored as 0xFE000 and returns as -8192 / 16384 = -0.5.
float AD5844InnerLoop::Feed() const { return (static_cast<std::int32_t>(feed << 12) >> 12) / kCoarseUnit; }

}  // namespace Focus
