#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedFifo.h"
#include "camfirm/filters/AlgoControl/params/ToneParams.h"
#include "camfirm/filters/Quorlith/QuorlithRecords.h"

class CQuorlith;

// The frame history's records. Only its task touches them.

// A frame in a history, or on its way out as a still.
struct sFrameDescriptor {
  sMetaData& Meta() const { return *BufferRecord<sMetaData>(metaData); }

  CBufferRef image;
  CBufferRef metaData;  // always present
  CBufferRef hostMetaData;
  CBufferRef hueMap;
  CBufferRef shading;
  CBufferRef sifrImage;
  CBufferRef secondRaw;
  CBufferRef ltm;  // the latest result when the frame arrived
  CBufferRef sifDmaShading;
  sFrameExtraInfo info;
  std::uint32_t age = 0;  // later frames that it has been compared with
};

// What remains of a frame that the history does not keep.
struct sQuorlithOldFrame {
  CBufferRef image;
  CBufferRef hostMetaData;
};

// Results of other filters.
struct sQuorlithSetting {
  CBufferRef ltm;
  CBufferRef toneCurve;
};

namespace quorlith {

// Returns null for a slot beyond the end of the message.
inline CBuffer* At(std::span<CBuffer* const> buffers, std::size_t slot) {
  return slot < buffers.size() ? buffers[slot] : nullptr;
}

inline bool IsOfBracket(const sMetaData& meta) { return meta.ae.bktValid != 0; }

// The frame is a still itself, and needs no request.
inline bool IsCaptureTrigger(const sMetaData& meta) {
  return meta.flashActive || IsOfBracket(meta) || meta.quadraFullRes;
}

// No preview takes the frame's host metadata to the host, so a still can have it.
inline bool HasOwnHostMetaData(const sMetaData& meta) { return meta.frameType == sMetaData::kFrameTypeNone; }

// Frames before a bracket come from the preview's pools, and are stored with their own host metadata.
inline bool PreBracketIsPreview(const sCIspBracketingTuningInfo& tuning) { return tuning.poolType == 1; }

// The part of a channel's record that ParamReset restores.
struct ChannelParams {
  static constexpr std::uint8_t kNoRequestedIndex = 255;

  // Returns the register bank for the next frame that is sent.
  std::uint32_t BankNext() { return bank = bankOpMode == BANK_OP_ALTERNATE && bank == 0; }

  std::uint32_t bank = 1;
  eBankOpMode bankOpMode = BANK_OP_SINGLE;
  std::uint64_t depth = 0;
  eQuorlithSelection selection{};
  bool attachOldFrame = false;
  bool suspended = false;
  bool keepSuspended = false;  // a frame that is a capture does not end the suspension
  bool enqueueFrames = false;  // frames are stored even when the camera does not deliver the preview
  bool ltmLock = false;
  bool storedFlag = false;
  std::uint32_t lastSettingId = 0;
  CBufferRef hueMap;  // of the latest frame

  std::uint32_t dropsInWindow = 0;
  std::uint32_t failedPosts = 0;
  std::uint32_t dropGrace = 0;  // drops up to this frame number are not reported

  // Multi-pass stills.
  eQuorlithCaptureMode captureMode{};
  eQuorlithCaptureMode requestedCaptureMode{};
  std::uint8_t continueBetweenPasses = 0;
  std::uint8_t continueInEffect = 0;
  std::uint8_t passes = 1;
  std::uint8_t pass = 0;
  bool abort = false;
  bool flashMultiPass = false;
  sFrameDescriptor* frameInOutput = nullptr;

  // The current capture.
  bool retainQueue = false;
  std::uint32_t captureTag = 0;
  CBufferRef referenceLtm;
  CBufferRef referenceMetaData;
  std::uint8_t outputCount = 0;
  std::uint8_t requestedIndex = kNoRequestedIndex;
  sCIspBracketingTuningInfo bracketingTuning{};

  // Groups of cameras.
  bool frontPair = false;
  eQuorlithSlaveCamProcMode slaveProcMode{};
  std::uint32_t channelsInSync = 1;
  bool pdeEnable = false;
};

}  // namespace quorlith

struct ChQuorlithDescr : quorlith::ChannelParams, ffwAllocated {
  struct CachedSetting : sQuorlithSetting {
    std::uint32_t frameNumber;
  };

  ChQuorlithDescr(CQuorlith* filter, std::uint64_t index, std::uint64_t depthMax)
      : owner(filter), channel(index), history(depthMax) {}

  CQuorlith* const owner;
  const std::uint64_t channel;
  CTypedFifo<sFrameDescriptor> history;
  CFSM::Machine* multiPass = nullptr;
  sQuorlithSetting latest;
  std::optional<CachedSetting> cached;  // the latest results when the setting identifier last changed
};
