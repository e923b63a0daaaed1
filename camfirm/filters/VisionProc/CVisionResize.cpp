/*
 * Turns the calls of a client into commands for the filter's task, where CmdProcessor takes each
 * value out again and keeps it in a member. The aliases below tie a command's code to the type of
 * its value, and sender and receiver must use the same one. The constructor's defaults hold until
 * a command replaces them. A derived class reads the members when it programs a frame.
 */
#include "camfirm/filters/VisionProc/CVisionResize.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/common/math/FixedPoint.h"

namespace {

using InputCrop = ValueCmd<0, sBTRect>;
using OutputSize = ValueCmd<1, sRectSize>;
using OutputFormat = ValueCmd<2, eDMAPixelFormat>;
using ForceSubsampling = ValueCmd<3, bool>;
using PhasePixels = ValueCmd<4, bool>;
using PropertySet = PropertyCmd<5>;
using PropertyGet = PropertyCmd<6>;
struct RadialGains {
  static constexpr std::int32_t kCode = 7;
  std::uint8_t count{};
  // The command carries the pointer and not the entries, so the table must still exist when
  // CmdProcessor copies it.
  const void* table{};
};

constexpr std::uint32_t kLastOutputFormat = 6;

}  // namespace

CVisionResize::CVisionResize(const char* name, CObject* parent, int priority, std::uint64_t, std::uint64_t channel)
    : CFilter(name, parent, priority, 1, kOutputs, kPools), channel_(channel) {
  std::ranges::fill(radialGains_, kFixedOne<12>);
  ShowCmdSendWarnMsg(false);
}

int CVisionResize::InputCropSet(const sBTRect* crop) { return CFilterCmd::Send(*this, InputCrop{*crop}); }

int CVisionResize::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  return CFilterCmd::Send(*this, OutputSize{{width, height}});
}

int CVisionResize::OutputFormatSet(eDMAPixelFormat format) { return CFilterCmd::Send(*this, OutputFormat{format}); }
int CVisionResize::PDPEnable(bool enable) { return CFilterCmd::Send(*this, PhasePixels{enable}); }

int CVisionResize::PropertyWrite(std::uint64_t, std::uint32_t id, std::uint32_t value) {
  return CFilterCmd::Send(*this, PropertySet{id, value});
}

int CVisionResize::PropertyRead(std::uint64_t, std::uint32_t id, std::uint32_t* value) {
  // The caller's value goes out with the question, so it must be initialised. CmdProcessor replies
  // for kPropertyIROutput alone, yet returns 0 for other ids too.
  PropertyGet property{id, *value};
  const int result = CFilterCmd::Ask(*this, &property);
  *value = property.value;
  return result;
}

int CVisionResize::RadialGainInit(std::uint8_t count, const std::uint16_t* table) {
  return CFilterCmd::Send(*this, RadialGains{count, table});
}

int CVisionResize::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CFilterCmd command(data);
  switch (code) {
    case InputCrop::kCode:
      inputCrop_ = command.Get<InputCrop>().value;
      break;
    case OutputSize::kCode:
      outputSize_ = command.Get<OutputSize>().value;
      break;
    case OutputFormat::kCode:
      // A format out of range, such as 7, leaves the previous one in place, and the command still
      // returns 0.
      if (const auto format = command.Get<OutputFormat>().value; format <= kLastOutputFormat) outputFormat_ = format;
      break;
    case ForceSubsampling::kCode:
      forceSubsampling_ = command.Get<ForceSubsampling>().value;
      break;
    case PhasePixels::kCode:
      pdpEnable_ = command.Get<PhasePixels>().value;
      break;
    case PropertySet::kCode:
      if (const auto property = command.Get<PropertySet>(); property.id == kPropertyIROutput)
        irOutput_ = property.value != 0;
      break;
    case PropertyGet::kCode:
      if (command.Get<PropertyGet>().id == kPropertyIROutput) command.Reply(PropertyGet{kPropertyIROutput, irOutput_});
      break;
    case RadialGains::kCode:
      // The length is that of the member: 257 entries of 2 bytes, 514 bytes in all. The table must
      // be at least that long.
      std::memcpy(radialGains_, command.Get<RadialGains>().table, sizeof radialGains_);
      break;
  }
  return 0;
}

int CVisionResize::Info() const {
  CFilter::Info();
  outputter_("  channel = %d\n", static_cast<int>(channel_));
  return 0;
}
