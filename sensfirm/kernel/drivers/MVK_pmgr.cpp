#include "sensfirm/kernel/drivers/MVK_pmgr.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/MVK_timer.h"

namespace {

// Offsets of a power domain's registers; 0 where it has none.
struct Domain {
  std::uint32_t number;
  std::uint32_t state;
  std::uint32_t clock;
  std::uint32_t auxiliary;
};
constexpr Domain kDomains[] = {
    {7, 0x84020, 0, 0x9c040},  {1, 0x84070, 0, 0},
    {2, 0x84078, 0, 0},        {3, 0x84080, 0, 0},
    {11, 0x84088, 0, 0},       {12, 0x84090, 0, 0},
    {21, 0x84098, 0, 0},       {22, 0x840a0, 0, 0},
    {76, 0x840c0, 0x40004, 0}, {75, 0x840c8, 0, 0x9c070},
    {78, 0x840d0, 0, 0},       {77, 0x84068, 0, 0},
    {8, 0x84000, 0, 0x9c050},  {24, 0x84008, 0x40000, 0x9c030},
    {79, 0x84010, 0, 0},       {74, 0x84018, 0, 0},
    {66, 0x840a8, 0, 0},       {80, 0x84050, 0, 0},
    {81, 0x84058, 0, 0},       {6, 0x84060, 0, 0},
    {49, 0x840b0, 0x40010, 0}, {29, 0x840b8, 0, 0},
};
using Register = std::uint32_t Domain::*;

// The state register.
constexpr std::uint32_t kRequested = 0xf;
constexpr std::uint32_t kReached = 0xf0;
constexpr std::uint32_t kSecondRequested = 0xf0000;
constexpr std::uint32_t kSticky = 3u << 8;  // events, cleared by writing 1
constexpr std::uint32_t kReset = 1u << 31;

constexpr std::uint32_t kClockSource = 0xf000000;
constexpr std::uint32_t kClockChanging = 1u << 30;

constexpr std::uint32_t kCodes[] = {0, 4, 15};  // of the states 0 to 2
constexpr std::uint32_t kUnknownState = 3;

MVK_status find(Register which, std::uint32_t number, std::uint32_t* offset) {
  const auto* domain = std::ranges::find(kDomains, number, &Domain::number);
  if (domain == std::end(kDomains)) return MVK_ST_NOT_FOUND;
  *offset = domain->*which;
  return *offset ? MVK_ST_OK : MVK_ST_NOT_SUPPORTED;
}

std::uint32_t read_field(const MVK_device* self, std::uint32_t offset, std::uint32_t mask) {
  return (MVK_read32(self, offset) & mask) >> std::countr_zero(mask);
}

void write_field(const MVK_device* self, std::uint32_t offset, std::uint32_t value, std::uint32_t mask,
                 std::uint32_t zeroed = 0) {
  const std::uint32_t others = MVK_read32(self, offset) & ~(mask | zeroed);
  MVK_write32(self, offset, (value << std::countr_zero(mask) & mask) | others);
}

void write_state(const MVK_device* self, std::uint32_t offset, std::uint32_t value, std::uint32_t mask) {
  write_field(self, offset, value, mask, kSticky);
}

template <Register kRegister, std::uint32_t kMask>
MVK_status get(MVK_device* self, std::uint32_t domain, std::uint32_t* value) {
  std::uint32_t offset;
  const MVK_status status = find(kRegister, domain, &offset);
  if (status == MVK_ST_OK) *value = read_field(self, offset, kMask);
  return status;
}

template <std::uint32_t kMask>
MVK_status set_state_flag(MVK_device* self, std::uint32_t domain, std::uint32_t flag) {
  std::uint32_t offset;
  const MVK_status status = find(&Domain::state, domain, &offset);
  if (status == MVK_ST_OK) write_state(self, offset, flag != 0, kMask);
  return status;
}

template <std::uint32_t kMask>
MVK_status set_clock(MVK_device* self, std::uint32_t domain, std::uint32_t value) {
  return MVK_pmgr_set_clock_field(self, domain, value, kMask);
}

template <std::uint32_t kMask>
MVK_status set_auxiliary(MVK_device* self, std::uint32_t domain, std::uint32_t value) {
  std::uint32_t offset;
  const MVK_status status = find(&Domain::auxiliary, domain, &offset);
  if (status == MVK_ST_OK) write_field(self, offset, value, kMask);
  return status;
}

MVK_status set_auxiliary_31(MVK_device* self, std::uint32_t domain, std::uint32_t flag) {
  return set_auxiliary<1u << 31>(self, domain, flag != 0);
}

template <std::uint32_t kMask>
MVK_status request(MVK_device* self, std::uint32_t domain, std::uint32_t state) {
  std::uint32_t offset;
  const MVK_status status = find(&Domain::state, domain, &offset);
  if (status != MVK_ST_OK) return status;
  if (state >= std::size(kCodes)) return MVK_ST_BAD_ARGUMENT;
  write_state(self, offset, kCodes[state], kMask);
  return MVK_ST_OK;
}

template <std::uint32_t kMask>
MVK_status get_state(MVK_device* self, std::uint32_t domain, std::uint32_t* state) {
  std::uint32_t code;
  const MVK_status status = get<&Domain::state, kMask>(self, domain, &code);
  if (status != MVK_ST_OK) return status;
  *state = std::ranges::find(kCodes, code) - kCodes;
  return *state == kUnknownState ? MVK_ST_FAILED : MVK_ST_OK;
}
static_assert(std::size(kCodes) == kUnknownState);

MVK_status set_state(MVK_device* self, std::uint32_t domain, std::uint32_t state) {
  const MVK_status status = request<kRequested>(self, domain, state);
  if (status != MVK_ST_OK) return status;
  std::uint32_t reached;
  do get_state<kReached>(self, domain, &reached);
  while (reached != state);
  return MVK_ST_OK;
}

MVK_status set_bit_13(MVK_device* self, std::uint32_t domain, std::uint32_t value) {
  return set_state_flag<1u << 13>(self, domain, value == 1);
}

template <std::uint32_t kMask>
MVK_status take_event(MVK_device* self, std::uint32_t domain, std::uint32_t* happened, std::uint32_t clear) {
  const MVK_status status = get<&Domain::state, kMask>(self, domain, happened);
  if (status != MVK_ST_OK || !*happened || !clear) return status;
  return set_state_flag<kMask>(self, domain, 1);
}

MVK_status pulse_reset(MVK_device* self, std::uint32_t domain, std::uint32_t microseconds, std::uint32_t switch_on) {
  const MVK_status status = set_state_flag<kReset>(self, domain, 1);
  if (status != MVK_ST_OK) return status;
  std::uint32_t reached;
  get<&Domain::state, kReset>(self, domain, &reached);  // the time counts from the register's change on
  if (switch_on) set_state(self, domain, MVK_PMGR_ON);
  MVK_delay_us(microseconds);
  return set_state_flag<kReset>(self, domain, 0);
}

MVK_status set_clock_source(MVK_device* self, std::uint32_t domain, std::uint32_t value) {
  std::uint32_t offset;
  const MVK_status status = find(&Domain::clock, domain, &offset);
  if (status != MVK_ST_OK) return status;
  if (value > 15) return MVK_ST_BAD_ARGUMENT;
  return MVK_pmgr_set_clock_field(self, domain, value, kClockSource);
}

MVK_METHOD_TABLE methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, MVK_dev_default_control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_PMGR_SET_STATE, set_state),
    MVK_METHOD(MVK_PMGR_GET_STATE, get_state<kReached>),
    MVK_METHOD(MVK_PMGR_SET_SECOND_STATE, request<kSecondRequested>),
    MVK_METHOD(MVK_PMGR_GET_SECOND_STATE, get_state<kSecondRequested>),
    MVK_METHOD(MVK_PMGR_SET_BIT_28, set_state_flag<1u << 28>),
    MVK_METHOD(MVK_PMGR_GET_BIT_28, (get<&Domain::state, 1u << 28>)),
    MVK_METHOD(MVK_PMGR_SET_BIT_13, set_bit_13),
    MVK_METHOD(MVK_PMGR_GET_BIT_13, (get<&Domain::state, 1u << 13>)),
    MVK_METHOD(MVK_PMGR_STICKY_8, take_event<1u << 8>),
    MVK_METHOD(MVK_PMGR_STICKY_9, take_event<1u << 9>),
    MVK_METHOD(MVK_PMGR_SET_RESET, set_state_flag<kReset>),
    MVK_METHOD(MVK_PMGR_PULSE_RESET, pulse_reset),
    MVK_METHOD(MVK_PMGR_SET_CLOCK_BIT_31, set_clock<1u << 31>),
    MVK_METHOD(MVK_PMGR_GET_CLOCK_BIT_31, (get<&Domain::clock, 1u << 31>)),
    MVK_METHOD(MVK_PMGR_SET_CLOCK_BIT_12, set_clock<1u << 12>),
    MVK_METHOD(MVK_PMGR_GET_CLOCK_BIT_12, (get<&Domain::clock, 1u << 12>)),
    MVK_METHOD(MVK_PMGR_SET_CLOCK_SOURCE, set_clock_source),
    MVK_METHOD(MVK_PMGR_GET_CLOCK_SOURCE, (get<&Domain::clock, kClockSource>)),
    MVK_METHOD(MVK_PMGR_SET_CLOCK_DIVIDER, set_clock<0x1f>),
    MVK_METHOD(MVK_PMGR_GET_CLOCK_DIVIDER, (get<&Domain::clock, 0x1f>)),
    MVK_METHOD(MVK_PMGR_SET_AUXILIARY_31, set_auxiliary_31),
    MVK_METHOD(MVK_PMGR_GET_AUXILIARY_31, (get<&Domain::auxiliary, 1u << 31>)),
    MVK_METHOD(MVK_PMGR_SET_AUXILIARY_28, set_auxiliary<3u << 28>),
    MVK_METHOD(MVK_PMGR_GET_AUXILIARY_28, (get<&Domain::auxiliary, 3u << 28>)),
};

}  // namespace

MVK_status MVK_pmgr_set_clock_field(MVK_device* self, std::uint32_t domain, std::uint32_t value, std::uint32_t mask) {
  std::uint32_t offset;
  const MVK_status status = find(&Domain::clock, domain, &offset);
  if (status != MVK_ST_OK) return status;
  write_field(self, offset, value, mask);
  while (MVK_read32(self, offset) & kClockChanging) {
  }
  return MVK_ST_OK;
}

MVK_device _mvk_pmgr{methods, 0x2'3D20'0000, 0x200000, 0};
