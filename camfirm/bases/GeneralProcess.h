#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

// General processing: the host hands the ISP a frame of its own, with a description and buffers for the results.

// A request, from the controller to the frame history.
namespace GeneralProcessSlot {
enum : std::uint32_t { kImage, kParameters, kOutputMetaData, kDescriptor, kCount };
}

struct sGeneralProcessOutput {
  std::uint32_t words[5];
  std::uint16_t format;
  std::uint16_t colorRange;
  std::uint16_t values[2];
  std::uint32_t word;
  CBuffer* buffer;  // one reference, which passes with the record
};
static_assert(sizeof(sGeneralProcessOutput) == 40 && offsetof(sGeneralProcessOutput, format) == 20);

// The controller's description of a request. Its receiver takes over references on the outputs by clearing them here.
struct sGeneralProcessDescr {
  static constexpr std::uint32_t kOutputsMax = 5;

  void Release() {
    for (sGeneralProcessOutput& output : outputs) BuffersRelease({&output.buffer, 1});
  }

  std::uint16_t session;
  std::uint32_t requestCount;
  std::uint32_t words[4];
  std::uint16_t width;
  std::uint16_t height;
  std::uint16_t inputFormat;
  std::uint16_t unpacked;
  std::uint32_t word;
  std::uint64_t reserved40;
  std::uint32_t outputCount;
  sGeneralProcessOutput outputs[kOutputsMax];
};
static_assert(sizeof(sGeneralProcessDescr) == 256 && offsetof(sGeneralProcessDescr, outputCount) == 48);

// The controller's description of a generic request, for the engine's agent. Its receiver takes over the references by
// clearing them.
struct sGeneralProcessInfo {
  void Release() {
    for (CBuffer** buffer : {&operations, &actions, &outputMetaData}) BuffersRelease({buffer, 1});
    BuffersRelease(outputs);
  }

  std::uint32_t reserved0;
  std::uint32_t outputCount;
  CBuffer* operations;
  CBuffer* actions;
  CBuffer* outputMetaData;  // may be null
  std::uint64_t postedAt;   // the ISP's time code
  std::uint64_t receivedAt;
  CBuffer* outputs[16];
};
static_assert(sizeof(sGeneralProcessInfo) == 176);

// The buffers that travel inside the sMetaData of such a frame. The filter that finishes the frame releases them.
struct sGeneralProcessBuffers {
  enum eOutput : std::uint32_t { kRaw, kStatistics, kImage0, kImage1, kAuxiliary };

  // It may be called more than once.
  void Release() {
    BuffersRelease({&parameters, 1});
    for (sGeneralProcessOutput& output : outputs) BuffersRelease({&output.buffer, 1});
  }

  std::uint32_t requestCount;
  CBuffer* parameters;
  sGeneralProcessOutput outputs[sGeneralProcessDescr::kOutputsMax];
};

// The settings that the host gave with such a frame, in place of the channel's.
struct sRecordedSettings {
  std::uint8_t rnfKnob;
  std::uint8_t nfLuxKnob;
  std::uint8_t shKnob;
  std::uint8_t cnfKnob;
  std::uint8_t lceKnob;
  std::uint8_t cnfEnable;
  std::uint8_t blcEnable;
  std::uint32_t blcLevel[4];
  std::uint32_t blcLevel2[4];
};
