#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/sCIOObjectCmd.h"

class CIOObject;

// Commands to the capture filter and the algorithm filters.
//
// Only a filter's own task touches its state. Other tasks call a front-end operation, which posts a command into the
// filter's mailbox and waits for the acknowledgement. A command is a plain struct that holds its number `kCode`, its
// arguments and room for its reply. Both sides use the same struct:
//
//   return CChannelCmd::Send(*this, channel, AECmd::GainSet{gain}, now);      // in the front end
//   const auto gain = CChannelCmd(data).Get<AECmd::GainSet>().value;          // in the handler
//
// The sender gets 0 once the command is acknowledged, even if the filter refused it, and kFailed if its time-out
// elapsed. It must not be the filter's own task. A command sent without `now` is acknowledged at once and runs at the
// filter's next trigger: its reply goes nowhere, and whatever it points to must live until then.

inline constexpr bool kApplyNow = true;
inline constexpr bool kApplyAtTrigger = false;

// A command without arguments.
template <std::int32_t Code>
struct PlainCmd {
  static constexpr std::int32_t kCode = Code;
};

// A command with a single argument or reply.
template <std::int32_t Code, typename T>
struct ValueCmd {
  static constexpr std::int32_t kCode = Code;
  T value{};
};

// A command that writes or reads a property, which a number names.
template <std::int32_t Code>
struct PropertyCmd {
  static constexpr std::int32_t kCode = Code;
  std::uint32_t id{};
  std::uint32_t value{};  // also the reply to a read
};

// The commands that all algorithm filters share.
namespace AlgorithmCmd {

using Reset = PlainCmd<0>;
using UpdateSuspend = PlainCmd<1>;
using UpdateResume = PlainCmd<2>;
using PropertyWrite = PropertyCmd<3>;
using PropertyRead = PropertyCmd<4>;
using ProcessFreqSet = ValueCmd<5, std::uint16_t>;  // the filter processes every n-th frame

// The multi-camera session of each channel.
struct SessionList {
  static constexpr std::uint8_t kNoSession = 0xff;
  static SessionList From(std::uint8_t count, const std::uint8_t* sessions);  // ignores entries that don't fit
  std::uint8_t session[6];
};

}  // namespace AlgorithmCmd

// The parameter block of a command to a multi-channel filter: the channel, the execute-now flag and the arguments. The
// block is not aligned in its record, so every access is a copy.
class CChannelCmd {
 public:
  static constexpr int kWait = -1;

  // For front ends. Ask() runs the command at once and takes its reply; Fetch() does so for a ValueCmd. Both leave the
  // caller's data alone when they fail. A refused command comes back as it was sent.
  template <typename Command>
  static int Send(CIOObject& filter, std::uint64_t channel, Command command, bool now = kApplyNow,
                  int timeout = kWait) {
    return Exchange(filter, Command::kCode, channel, now, Bytes(command), timeout);
  }
  template <typename Command>
  static int Ask(CIOObject& filter, std::uint64_t channel, Command* command, bool now = kApplyNow) {
    return Exchange(filter, Command::kCode, channel, now, Bytes(*command), kWait);
  }
  template <typename Command>
  static int Fetch(CIOObject& filter, std::uint64_t channel, decltype(Command::value)* value) {
    Command command;
    const int result = Ask(filter, channel, &command);
    if (result == 0) *value = command.value;
    return result;
  }
  // Posts without waiting. `record` must outlive the call; if it is still in the mailbox, the new command replaces it.
  template <typename Command>
  static void Post(CIOObject& filter, sCIOObjectCmd* record, std::uint64_t channel, Command command) {
    Repost(filter, record, Command::kCode, channel, Bytes(command));
  }
  // Makes a message that carries the command through an input pipe. It may be called in interrupt context.
  template <typename Command>
  static ffwMsg Message(std::uint64_t channel, Command command) {
    ffwMsg message{};
    message.WordSet(MsgWord(sizeof Command::kCode + kArgumentsOffset + sizeof command, 0, eMsgClass::Command));
    message.command.code = Command::kCode;
    const CChannelCmd block(message.command.data);
    block.ChannelSet(channel);
    block.Reply(command);
    return message;
  }

  // For handlers. `data` is the block that CmdProcessor received, or a copy of it.
  explicit CChannelCmd(void* data) : block_(static_cast<std::uint8_t*>(data)) {}
  std::uint64_t Channel() const {
    std::uint64_t channel;
    std::memcpy(&channel, block_, sizeof channel);
    return channel;
  }
  void ChannelSet(std::uint64_t channel) const { std::memcpy(block_, &channel, sizeof channel); }
  bool Now() const { return block_[kNowOffset] != 0; }
  template <typename Command>
  Command Get() const {
    Command command;
    std::memcpy(static_cast<void*>(&command), block_ + kArgumentsOffset, Bytes(command).size());
    return command;
  }
  template <typename Command>
  void Reply(Command command) const {
    std::memcpy(block_ + kArgumentsOffset, &command, Bytes(command).size());
  }

 private:
  static constexpr std::uint32_t kNowOffset = 8;
  static constexpr std::uint32_t kArgumentsOffset = 16;
  static constexpr std::uint32_t kAlignment = 8;

  template <typename Command>
  static std::span<std::uint8_t> Bytes(Command& command) {
    static_assert(std::is_trivially_copyable_v<Command>);
    static_assert(kArgumentsOffset + sizeof(Command) <= sCIOObjectCmd::kPayloadMax / kAlignment * kAlignment);
    return {reinterpret_cast<std::uint8_t*>(&command), std::is_empty_v<Command> ? 0 : sizeof(Command)};
  }
  static sCIOObjectCmd Record(CIOObject& filter, std::int32_t code, std::uint64_t channel, bool now,
                              std::span<const std::uint8_t> arguments);
  static int Exchange(CIOObject& filter, std::int32_t code, std::uint64_t channel, bool now,
                      std::span<std::uint8_t> arguments, int timeout);
  static void Repost(CIOObject& filter, sCIOObjectCmd* record, std::int32_t code, std::uint64_t channel,
                     std::span<const std::uint8_t> arguments);

  std::uint8_t* block_;
};

// The parameter block of a command without a channel: the execute-now flag, then the arguments at their natural
// alignment. The operations are those of CChannelCmd.
class CFilterCmd {
 public:
  template <typename Command>
  static int Send(CIOObject& filter, Command command, bool now = kApplyNow, int timeout = CChannelCmd::kWait) {
    return Exchange(filter, Command::kCode, now, alignof(Command), Bytes(command), timeout);
  }
  template <typename Command>
  static int Ask(CIOObject& filter, Command* command) {
    return Exchange(filter, Command::kCode, true, alignof(Command), Bytes(*command), CChannelCmd::kWait);
  }
  template <typename Command>
  static int Fetch(CIOObject& filter, decltype(Command::value)* value) {
    Command command;
    const int result = Ask(filter, &command);
    if (result == 0) *value = command.value;
    return result;
  }
  template <typename Command>
  static void Post(CIOObject& filter, sCIOObjectCmd* record, Command command, bool now) {
    Repost(filter, record, Command::kCode, now, alignof(Command), Bytes(command));
  }

  explicit CFilterCmd(void* data) : block_(static_cast<std::uint8_t*>(data)) {}
  bool Now() const { return block_[0] != 0; }
  template <typename Command>
  Command Get() const {
    Command command;
    std::memcpy(static_cast<void*>(&command), block_ + alignof(Command), Bytes(command).size());
    return command;
  }
  template <typename Command>
  void Reply(Command command) const {
    std::memcpy(block_ + alignof(Command), &command, Bytes(command).size());
  }

 private:
  template <typename Command>
  static std::span<std::uint8_t> Bytes(Command& command) {
    static_assert(std::is_trivially_copyable_v<Command>);
    static_assert(alignof(Command) + sizeof(Command) <= sCIOObjectCmd::kPayloadMax);
    return {reinterpret_cast<std::uint8_t*>(&command), std::is_empty_v<Command> ? 0 : sizeof(Command)};
  }
  static sCIOObjectCmd Record(CIOObject& filter, std::int32_t code, bool now, std::size_t offset,
                              std::span<const std::uint8_t> arguments);
  static int Exchange(CIOObject& filter, std::int32_t code, bool now, std::size_t offset,
                      std::span<std::uint8_t> arguments, int timeout);
  static void Repost(CIOObject& filter, sCIOObjectCmd* record, std::int32_t code, bool now, std::size_t offset,
                     std::span<const std::uint8_t> arguments);

  std::uint8_t* block_;
};
