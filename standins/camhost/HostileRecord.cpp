#include "standins/camhost/HostileRecord.h"

#include <algorithm>
#include <cstring>
#include <random>

#include "camfirm/protocol/HostCommands.h"

namespace camhost {
namespace {

using Random = std::mt19937_64;

constexpr std::uint16_t kLeftOut[] = {
    CISP_CMD_POWER_DOWN,
    CISP_CMD_SUSPEND,
    CISP_CMD_FRAME_COALESCE_FREQ_SET,
    CISP_CMD_CH_MC_XWQ_ISP_INFO_SET,
    CISP_CMD_SET_ISP_PMU_BASE,
    CISP_CMD_PMP_CTRL_SET,
    CISP_CMD_SET_ISP_SPMI_BASE,
    CISP_CMD_SET_DSID_CLR_REG_BASE,
    CISP_CMD_IPC_ENDPOINT_SET,
    CISP_CMD_CH_MC_XWQ_ISP_ENDPOINT_INFO_SET,
};

// Little else is accepted after these.
constexpr std::uint16_t kEndStreams[] = {
    CISP_CMD_START, CISP_CMD_STOP, CISP_CMD_RESET, CISP_CMD_CH_STOP, CISP_CMD_CH_RESET, CISP_CMD_CH_STANDBY,
};

std::vector<std::uint16_t> sentCodes() {
  std::vector<std::uint16_t> codes = {
#define HOST_COMMAND(code, name) code,
#include "camfirm/protocol/HostCommands.inc"
#undef HOST_COMMAND
  };
  std::erase_if(codes, [](std::uint16_t code) { return std::ranges::count(kLeftOut, code) != 0; });
  return codes;
}

std::uint64_t below(Random& random, std::uint64_t limit) { return random() % limit; }

template <typename T, std::size_t count>
T oneOf(Random& random, const T (&values)[count]) {
  return values[below(random, count)];
}

// Each code once in each round. In most rounds the cameras stream nearly to the end.
std::uint16_t codeOf(std::uint64_t number) {
  static const std::vector<std::uint16_t> codes = sentCodes();
  Random order(number / codes.size());
  std::vector<std::uint16_t> round = codes;
  for (std::size_t i = round.size(); i > 1; --i) std::swap(round[i - 1], round[below(order, i)]);
  if (below(order, 4) != 0)
    std::ranges::stable_partition(round, [](std::uint16_t code) { return std::ranges::count(kEndStreams, code) == 0; });
  return round[number % codes.size()];
}

// Most handlers want less than 100 bytes, and some thousands. A long record reaches all of them, and a short one shows
// who looks beyond its end.
std::size_t payloadSize(Random& random) {
  switch (below(random, 8)) {
    case 0:
      return below(random, 16);
    case 1:
      return below(random, 300);
    case 2:
      return 4 * below(random, 20);
    case 3:
      return 4 * below(random, 5000);
    default:
      return 4 * below(random, 600);
  }
}

enum Kind { kSmall, kByte, kAny, kExtreme, kReal, kAddress, kMixed };

std::uint32_t field(Random& random, Kind kind, std::uint32_t scratch) {
  constexpr std::uint32_t kExtremes[] = {0,      1,      0x7f,        0x80,        0xff,       0x7fff,
                                         0x8000, 0xffff, 0x7fff'ffff, 0x8000'0000, ~0u - 0xff, ~0u};
  constexpr std::uint32_t kReals[] = {0x3f80'0000, 0xbf80'0000, 0x3f00'0000, 0x4480'0000, 0x0000'0001,
                                      0x7f7f'ffff, 0xff7f'ffff, 0x7f80'0000, 0xff80'0000, 0x7fc0'0000};
  switch (kind) {
    case kSmall:
      return below(random, 4);
    case kByte:
      return below(random, 256);
    case kAny:
      return random();
    case kExtreme:
      return oneOf(random, kExtremes);
    case kReal:
      return oneOf(random, kReals);
    case kAddress:
      return scratch + 64 * below(random, 16);
    case kMixed:
      break;
  }
  return field(random, static_cast<Kind>(below(random, kMixed)), scratch);
}

// Usually one of the first two cameras. Bit 31 asks for several, whose mask lies below it.
std::uint32_t channelWord(Random& random) {
  switch (below(random, 16)) {
    case 0:
      return random();
    case 1:
      return 1u << 31 | below(random, 16) << 16 | below(random, 4);
    case 2:
      return below(random, 5);
    default:
      return below(random, 2);
  }
}

// The firmware rightly uses what memory the host names, even by chance. Only the scratch memory is there for it.
void spareMemory(std::vector<std::uint8_t>& payload, const machine::SharedMemory& memory, std::uint32_t scratch) {
  std::uint32_t word;
  for (std::size_t at = 0; at + sizeof word <= payload.size(); at += sizeof word) {
    std::memcpy(&word, &payload[at], sizeof word);
    const bool meant = word >= scratch && word - scratch < memory.sizeOf(scratch);
    if (!meant && memory.at(word, 1)) std::fill_n(&payload[at], sizeof word, 0);
  }
}

}  // namespace

HostileRecord hostileRecord(std::uint64_t number, const machine::SharedMemory& memory, std::uint32_t scratch) {
  Random random(number);
  HostileRecord record{codeOf(number), std::vector<std::uint8_t>(payloadSize(random))};
  const Kind kind = static_cast<Kind>(below(random, kMixed + 1));
  const unsigned widths[] = {1, 2, 4, 4};
  const unsigned usual = oneOf(random, widths);
  const bool aligned = below(random, 2) != 0;  // fields of one width

  std::size_t next = 0;
  const auto add = [&](std::uint32_t value, unsigned bytes) {
    for (; bytes > 0 && next < record.payload.size(); --bytes, value >>= 8) record.payload[next++] = value & 0xff;
  };
  if (record.code >= CISP_CMD_CH_START) add(channelWord(random), 4);
  while (next < record.payload.size()) add(field(random, kind, scratch), aligned ? usual : oneOf(random, widths));
  spareMemory(record.payload, memory, scratch);
  return record;
}

}  // namespace camhost
