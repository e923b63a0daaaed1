/*
 * Packs SPMI commands into the words of the request queue and takes apart the words of the
 * response and fault queues. One table of commands serves both directions: it bounds the size and
 * address of a request, and it turns the low byte of a response back into a command and its
 * operand. A request must pass Initialize first, because the read and write setup checks sizes
 * against the command stored there and adds its bits to the same word. For a response, Initialize
 * tells how many data bytes follow, DataSet stores them and DataGet hands them out.
 */
#include "camfirm/drivers/SPMI/SpmiMessages.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

namespace {

// Fields that requests, responses and faults share.
constexpr unsigned kSlaveShift = 8;
constexpr unsigned kMasterShift = 12;
constexpr unsigned kAddressShift = 16;
constexpr unsigned kDataShift = 24;
constexpr std::uint32_t kSlaves = 16;
constexpr std::uint32_t kMasters = 4;
constexpr std::uint32_t kResponseFlag = 1 << 14;
constexpr std::uint32_t kNotifyFlag = 1 << 15;
constexpr std::uint32_t kFromMaster = 1 << 14;  // of a fault
constexpr std::uint32_t kShortAddressMask = 0x1F;
constexpr std::uint32_t kZeroWriteMask = 0x7F;

struct CommandInfo {
  eSpmiCommand command;
  std::uint8_t maxBytes;
  std::uint16_t addressMask;
  std::uint8_t codes;  // how many values of a response's low byte stand for it; 0: it has no response
  bool reads;
};
// The code ranges must not overlap, since a response is matched to the first row that fits.
// SPMI_EXT_READ covers 0x20 to 0x2F, for instance, and SPMI_READ 0x60 to 0x7F.
constexpr CommandInfo kCommands[] = {
    {SPMI_EXT_WRITE, 16, 0xFF, 16, false},
    {SPMI_RESET, 1, 0, 0, false},
    {SPMI_SLEEP, 1, 0, 0, false},
    {SPMI_SHUTDOWN, 1, 0, 0, false},
    {SPMI_WAKEUP, 1, 0, 0, false},
    {SPMI_AUTHENTICATE, 1, 0, 0, false},
    {SPMI_MASTER_READ, 1, 0xFF, 1, true},
    {SPMI_MASTER_WRITE, 1, 0xFF, 1, false},
    {SPMI_EXT_READ, 16, 0xFF, 16, true},
    {SPMI_EXT_WRITE_LONG, 8, 0xFFFF, 8, false},
    {SPMI_EXT_READ_LONG, 8, 0xFFFF, 8, true},
    {SPMI_WRITE, 1, kShortAddressMask, 32, false},
    {SPMI_READ, 1, kShortAddressMask, 32, true},
    {SPMI_ZERO_WRITE, 1, 0, 128, false},
};

const CommandInfo* InfoOf(eSpmiCommand command) {
  const CommandInfo* info = std::ranges::find(kCommands, command, &CommandInfo::command);
  return info == std::end(kCommands) ? nullptr : info;
}

bool IsForMaster(eSpmiCommand command) { return command == SPMI_MASTER_READ || command == SPMI_MASTER_WRITE; }

// A master has two bits from bit 12 and a slave four from bit 8, so 0x2300 holds master 2 or slave
// 3.
std::uint8_t IdOf(std::uint32_t word, bool master) {
  return master ? word >> kMasterShift & (kMasters - 1) : word >> kSlaveShift & (kSlaves - 1);
}

}  // namespace

std::uint32_t SpmiMaxBytes(eSpmiCommand command) {
  const CommandInfo* info = InfoOf(command);
  return info ? info->maxBytes : 0;
}

bool CSpmiMessage::LogsErrors() const { return dbgLevel_ >= CObject::kDbgErrors; }

// Requests

int CSpmiRequest::Initialize(eSpmiCommand commandId, std::uint16_t target, bool response, SemaphoreId done) {
  constexpr char kLogSource[] = "drivers/SPMI/CSpmiRequest";
  // Until the checks have passed, the request has no command. Its size limit is then 0, so a read
  // or write setup after a failure is refused too.
  command = SPMI_NO_COMMAND;
  if (!InfoOf(commandId)) {
    if (LogsErrors()) FFW_ERROR("%s: Unsupported cmdId %#02x", __func__, commandId);
    return 1;
  }
  const bool master = IsForMaster(commandId);
  if (target >= (master ? kMasters : kSlaves)) {
    if (master && LogsErrors()) FFW_ERROR("%s: Invalid Master Id param out of range %u", __func__, target);
    if (!master && LogsErrors()) FFW_ERROR("%s: Invalid Slave Id param out of range %u", __func__, target);
    return 1;
  }

  command = commandId;
  id = static_cast<std::uint8_t>(target);
  semaphore = done;
  buffer = nullptr;
  abandoned = false;
  // The word is built anew below, which drops the bits of an earlier use. SPMI_EXT_READ to slave 3
  // with a response and a semaphore gives 0x20 | 0x300 | 0x4000 | 0x8000 = 0xC320.
  address = length = 0;
  // The master knows a register write from an extended one by its having no data word.
  word = (command == SPMI_WRITE ? 0 : std::uint32_t{command}) | id << (master ? kMasterShift : kSlaveShift) |
         (response ? kResponseFlag : 0) | (done ? kNotifyFlag : 0);
  return 0;
}

int CSpmiRequest::AddressAndLengthSet(std::uint16_t reg, std::size_t bytes) {
  constexpr char kLogSource[] = "drivers/SPMI/CSpmiRequest";
  const std::uint32_t maxBytes = SpmiMaxBytes(command);
  if (bytes == 0 || bytes > maxBytes) {
    if (LogsErrors())
      FFW_ERROR("%s: Data size invalid, cmdId %#02x, expected %u, got %u", __func__, command, maxBytes,
                static_cast<unsigned>(bytes));
    return 1;
  }
  const std::uint16_t mask = InfoOf(command)->addressMask;
  if (!mask && command != SPMI_ZERO_WRITE && LogsErrors())
    FFW_ERROR("%s: No address for cmdId %#02x", __func__, command);
  address = reg & mask;
  length = static_cast<std::uint8_t>(bytes);
  // The low bits of the extended commands are free for the length less one: four bytes turn
  // SPMI_EXT_READ from 0x20 into 0x23. Bits are only added here, so a second setup needs
  // Initialize before it.
  word |= std::uint32_t{address} << kAddressShift | (length - 1u);
  return 0;
}

int CSpmiRequest::InitializeReadInternal(std::uint16_t reg, std::span<std::uint8_t> to) {
  // This is a bare pointer to the caller's memory, which the request does not own; Abandon clears
  // it.
  buffer = to.data();
  return AddressAndLengthSet(reg, to.size());
}

int CSpmiRequest::InitializeWriteInternal(std::uint16_t reg, std::span<const std::uint8_t> from) {
  if (AddressAndLengthSet(reg, from.size()) != 0) return 1;
  // The size check above ensures that the bytes fit and that from[0] exists. Zeroing first keeps
  // bytes of an earlier write out of the unused end of the last data word.
  std::ranges::fill(data_, 0);
  std::ranges::copy(from, data_);
  if (command == SPMI_WRITE) word |= std::uint32_t{from[0]} << kDataShift;
  if (command == SPMI_ZERO_WRITE) word |= (from[0] & kZeroWriteMask) << kDataShift;
  return 0;
}

std::uint32_t CSpmiRequest::DataWordCount() const {
  // Rounds up to whole words, so five bytes take two.
  return command == SPMI_EXT_WRITE || command == SPMI_EXT_WRITE_LONG ? (length + 3u) / 4 : 0;
}

std::uint32_t CSpmiRequest::DataWord(std::uint32_t index) const {
  std::uint32_t value;
  std::memcpy(&value, &data_[4 * index], sizeof value);
  return value;
}

void CSpmiRequest::Abandon() {
  buffer = nullptr;
  semaphore = 0;
  abandoned = true;
}

// Responses

int CSpmiResponse::Initialize(std::uint32_t word) {
  constexpr char kLogSource[] = "drivers/SPMI/CSpmiResponse";
  const std::uint32_t code = word & 0xFF;
  header = word;
  command = SPMI_NO_COMMAND;
  dataSet_ = notify = false;
  // The subtraction is unsigned, so a code below the row's command wraps to a huge value and one
  // comparison tests both ends of the range. Code 0x65 less 0x60 is 5, below 32, hence SPMI_READ.
  // Rows with no codes cannot match.
  const CommandInfo* info =
      std::ranges::find_if(kCommands, [code](auto& row) { return code - row.command < row.codes; });
  if (info == std::end(kCommands)) {
    if (LogsErrors()) FFW_ERROR("%s: Unsupported cmdId %#02x", __func__, code);
    return 1;
  }

  // The operand's meaning depends on the command: the register for SPMI_READ and SPMI_WRITE, the
  // length less one for the extended ones. Code 0x23 thus announces four bytes.
  const auto operand = static_cast<std::uint8_t>(code - info->command);
  command = info->command;
  id = IdOf(word, IsForMaster(command));
  address = info->addressMask == kShortAddressMask ? operand : 0;
  byteCount = info->maxBytes > 1 ? operand + 1 : 1;
  followingBytes = info->reads ? byteCount : 0;
  // A zero write has its data in the code itself, so 0x85 stores the byte 5 at once.
  return command == SPMI_ZERO_WRITE ? DataSet({&operand, 1}) : 0;
}

int CSpmiResponse::SizeCheck(const char* operation, std::size_t size) const {
  constexpr char kLogSource[] = "drivers/SPMI/CSpmiResponse";
  // The size must match exactly; a larger buffer is refused as well. This also keeps the copies
  // within data_.
  if (size == byteCount) return 0;
  if (LogsErrors())
    FFW_ERROR("%s: data size mismatch, cmdId %#02x, expected %u, got %u", operation, command, byteCount,
              static_cast<unsigned>(size));
  return 1;
}

int CSpmiResponse::DataSet(std::span<const std::uint8_t> bytes) {
  if (SizeCheck(__func__, bytes.size()) != 0) return 1;
  std::ranges::copy(bytes, data_);
  dataSet_ = true;
  return 0;
}

int CSpmiResponse::DataGet(std::span<std::uint8_t> bytes) const {
  constexpr char kLogSource[] = "drivers/SPMI/CSpmiResponse";
  if (!dataSet_) {
    if (LogsErrors()) FFW_ERROR("%s: Data not set", __func__);
    return 1;
  }
  if (SizeCheck(__func__, bytes.size()) != 0) return 1;
  std::copy_n(data_, byteCount, bytes.begin());
  return 0;
}

// Faults

void CSpmiFault::Initialize(std::uint32_t faultWord) {
  word = faultWord;
  type = word >> 30;
  command = word & 0xFF;
  master = word & kFromMaster;
  id = IdOf(word, master);
  address = static_cast<std::uint16_t>(word >> kAddressShift);
  // Type 0 has no error until ExtraWordSet supplies it, type 1 has it in bits 24 to 26, and the
  // others report the whole word. 0x45000000 is type 1 with error 5.
  error = type == 0 ? 0 : type == 1 ? word >> 24 & 7 : word;
  extra = 0;
}

void CSpmiFault::ExtraWordSet(std::uint32_t extraWord) {
  extra = extraWord;
  error = extra & 0x7F;
}
