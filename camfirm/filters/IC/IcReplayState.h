#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/IC/IcFsm.h"
#include "camfirm/filters/IC/RawInputHold.h"

// Shared memory into which the host reads a file. It is kept while it is large enough.
class CReplayFile {
 public:
  explicit CReplayFile(std::uint32_t tag) : tag_(tag) {}
  CReplayFile(const CReplayFile&) = delete;
  CReplayFile& operator=(const CReplayFile&) = delete;
  ~CReplayFile() { Free(); }

  bool Resize(std::uint64_t bytes);  // Returns false, with nothing left, if there is no memory.
  void Free();
  void* Data() const { return data_; }
  std::uint64_t Size() const { return size_; }

 private:
  const std::uint32_t tag_;
  void* data_ = nullptr;
  std::uint64_t size_ = 0;
  std::uint64_t capacity_ = 0;
};

// What the host asks to have replayed.
struct sReplayRequest {
  static constexpr std::size_t kNameBytes = 256;

  bool loop = false;
  std::uint64_t frameCount = 0;  // Not 0 while a replay is armed.
  eReplayInputOption source = REPLAY_NUMBERED_FILES;
  CBufferRef hostMetadata;  // Given by the host in place of files.
  CBufferRef raw;
  char baseName[kNameBytes] = {};
  char metadataName[kNameBytes] = {};
  bool* failedReply = nullptr;  // Of the command that is answered when the replay ends; null if none is.
};

// A replay of stored raw frames in place of the sensor's.
struct sReplayControl : sReplayRequest {
  std::uint64_t frameIndex = 0;
  const std::uint8_t* frame = nullptr;  // The current one's first line.
  std::uint16_t stride = 0;
  bool failed = false;                 // The current frame's data is missing.
  CReplayFile metadataFile{0x52504d};  // 'RPM'
  CReplayFile rawFile{0x525052};       // 'RPR'
  sRawPixelInfo format = {};           // Of the stored frames.
  bool status = false;                 // Copied into each frame's record.
  std::uint32_t frameRate = 0;         // Frames per second; 0 takes the sensor's.
  bool singleRawFile = false;
  std::uint32_t options = 0;
};

struct IcReplayState {
  static constexpr std::uint32_t kNoSource = 255;

  sReplayControl control;
  sReplayRequest request;                    // The next one.
  RawInputHold input;                        // While a frame is read.
  eIcEvent heldEvent = IC_EVENT_NEXT_FRAME;  // It begins the next frame when the host has lent a buffer for that.
  std::uint32_t heldMs = 0;
  bool devicesDetached = false;           // The sensor, the actuator and the projector talk to the dummy bus.
  std::uint32_t sensorTimeoutFrames = 0;  // The time-out that a replay has replaced; 0 if none has.
  std::uint32_t inputSource = kNoSource;  // The source that reads the stored frames.
};
