#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/uCIspCmd.h"
#include "camfirm/ffw64_rtxc/ffw/CHostBytes.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

// The end of a command's trace line. Handlers return 0, kFailed or the status of the operation that failed.
constexpr const char* ResultText(int result) { return result == 0 ? "" : "--- FAILED!!!"; }

// Accepted, but not carried out.
enum eCommandAuxiliary : std::uint32_t { AUXILIARY_NOT_STREAMING = 1, AUXILIARY_WRONG_STATE = 2 };

// Access to one host command, whose offsets count from the start of its record. A handler that must not act on a short
// record asks Holds() first. The code and the channel are read once, so that the command that runs is the one that was
// accepted, for the channel that was looked at.
class CHostCommand : public CHostBytes {
 public:
  static constexpr std::uint32_t kPayload = 8;
  static constexpr std::uint32_t kChannelPayload = sizeof(sCIspControllerCmdHdrCh);
  static constexpr std::uint16_t kNoCode = 0xffff;

  CHostCommand(uCIspCmd* record, std::uint32_t length, std::uint32_t* replyLength, std::uint32_t* auxiliary)
      : CHostBytes(record, length),
        replyLength_(replyLength),
        auxiliary_(auxiliary),
        code_(Holds(kPayload) ? Get<std::uint16_t>(kCode) : kNoCode),
        channelWord_(Get<std::uint32_t>(kChannelWord)) {}

  std::uint16_t Code() const { return code_; }
  void SetCode(std::uint16_t code) {
    code_ = code;
    Set<std::uint16_t>(kCode, code);
  }
  void SetStatus(eCIspCmdStatus status) { Set<std::uint16_t>(kStatus, status); }

  std::uint32_t Word(std::uint32_t index) const { return Get<std::uint32_t>(kPayload + 4 * index); }
  void SetWord(std::uint32_t index, std::uint32_t value) { Set<std::uint32_t>(kPayload + 4 * index, value); }

  std::uint32_t ChannelWord() const { return channelWord_; }
  void SetChannelWord(std::uint32_t word) {
    channelWord_ = word;
    Set<std::uint32_t>(kChannelWord, word);
  }
  std::uint16_t Channel() const { return static_cast<std::uint16_t>(ChannelWord()); }
  void SetChannel(std::uint16_t channel) {
    channelWord_ = (channelWord_ & ~0xffffu) | channel;
    Set<std::uint16_t>(kChannelWord, channel);
  }
  std::uint32_t ChannelMask() const { return ChannelWord() >> 16 & 0x7fff; }  // 0: that of the channel's group
  bool IsMultiChannel() const { return ChannelWord() >> 31; }

  // The payload of a global command that consists of one value.
  template <typename T>
  T Payload() const {
    return Get<T>(kPayload);
  }
  template <typename T>
  void SetPayload(const std::type_identity_t<T>& value) {
    Set<T>(kPayload, value);
  }

  // The payload of a channel command that consists of one value.
  template <typename T>
  T Value() const {
    return Get<T>(kChannelPayload);
  }
  template <typename T>
  void SetValue(std::type_identity_t<T> value) {
    __builtin_clear_padding(&value);  // The host isn't to see what the stack held.
    Set<T>(kChannelPayload, value);
  }

  bool Flag() const { return Value<std::uint8_t>() != 0; }  // a payload of one byte that switches something

  // Copies the record into a structure that begins with the header. Fields beyond the record's end are zero.
  template <typename Record>
  Record Read() const {
    static_assert(std::is_trivially_copyable_v<Record>);
    Record record;
    std::memset(static_cast<void*>(&record), 0, sizeof record);
    const std::size_t bytes = std::min<std::size_t>(sizeof record, Length());
    if (bytes) std::memcpy(static_cast<void*>(&record), At(0, bytes), bytes);
    return record;
  }
  // Copies the payload of such a structure back, as far as the record has room.
  template <typename Record>
  void Write(const Record& record) {
    const std::size_t end = std::min<std::size_t>(sizeof record, Length());
    if (end > kPayload)
      std::memcpy(At(kPayload, end - kPayload), reinterpret_cast<const std::uint8_t*>(&record) + kPayload,
                  end - kPayload);
  }

  // How much of the record the host gets back; without a call as much as it asked for.
  void Reply(std::uint32_t bytes) { *replyLength_ = std::min(bytes, Length()); }
  void Auxiliary(eCommandAuxiliary value) { *auxiliary_ = value; }
  // Returns the result of a command that is accepted, but cannot be carried out now.
  int WrongState() {
    Auxiliary(AUXILIARY_WRONG_STATE);
    return 0;
  }

 private:
  static constexpr std::uint32_t kCode = offsetof(sCIspControllerCmdHdrCh, code);
  static constexpr std::uint32_t kStatus = offsetof(sCIspControllerCmdHdrCh, status);
  static constexpr std::uint32_t kChannelWord = offsetof(sCIspControllerCmdHdrCh, channelWord);

  std::uint32_t* replyLength_;
  std::uint32_t* auxiliary_;
  std::uint16_t code_;
  std::uint32_t channelWord_;
};
