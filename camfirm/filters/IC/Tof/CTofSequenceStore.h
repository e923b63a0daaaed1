#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/filters/IC/Tof/TofFrames.h"

struct sCIspTofFrameSeqFrame;
struct sCIspTofFrameSeqOffsetFrame;

struct sCIspTofFrameSeqHeader : ffwAllocated {
  enum eKind : std::uint32_t { kFrame = 1, kOffsetFrame = 2 };

  sCIspTofFrameSeqFrame* AsFrame();  // Both return null for the other kind.
  sCIspTofFrameSeqOffsetFrame* AsOffsetFrame();

  sCIspTofFrameSeqHeader* next = nullptr;
  eKind kind = kFrame;
  std::uint32_t id = 0;
  sCIspTofBankCommandParams params = {};
};

// The whole configuration of a bank.
struct sCIspTofFrameSeqFrame : sCIspTofFrameSeqHeader {
  sCIspTofFrameConfig config;
  tof::Periods periods;
};

// A change to what a bank has.
struct sCIspTofFrameSeqOffsetFrame : sCIspTofFrameSeqHeader {
  std::uint32_t flags = 0;  // tof::eOffsetFlag
  sCIspTofBankXyShiftParams shift = {};
  std::uint8_t referenceSpots[2] = {};
  sCIspTofGlobalConfig global;
  bool retimed = false;  // `counts` replace the bank's.
  tof::Counts counts;
};

// Owns the frames of a time-of-flight sensor. A frame is pending until a sequence takes it, and then lives until the
// next set of sequences. Lists are sorted by identifier. Operations return 0, or 1 if they refuse. There is no lock:
// the host's commands and the frames' ends are served by the same task.
class CTofSequenceStore {
 public:
  using Node = sCIspTofFrameSeqHeader;

  // A place in the walk through the sequences, which goes round for ever.
  struct Position {
    Node* node = nullptr;
    std::uint32_t sequence = 0;
    std::uint32_t repetition = 0;
  };

  explicit CTofSequenceStore(const CObject& owner) : owner_(owner) {}
  CTofSequenceStore(const CTofSequenceStore&) = delete;
  CTofSequenceStore& operator=(const CTofSequenceStore&) = delete;
  ~CTofSequenceStore();

  // With `running`, a frame whose identifier is in a sequence replaces that one when its turn comes.
  int AddFrame(const sCIspTofBankCommandParams& params, const sCIspTofFrameConfig& config, std::uint32_t id,
               bool derate, bool running);
  int AddOffsetFrame(const sCIspTofBankCommandParams& params, sCIspTofBankXyShiftParams shift,
                     const std::uint8_t* referenceSpots, const sCIspTofGlobalConfig& global, std::uint32_t id,
                     std::uint32_t flags);

  bool IsAcceptable(const sCIspTofFrameSequences& sequences) const;
  // Replaces the sequences by acceptable ones. If one lacks a frame, none is left.
  int CreateSequences(const sCIspTofFrameSequences& sequences);
  void TofFrameSeqReset();

  std::span<Node* const> Heads() const { return {heads_, count_}; }
  Position After(Position position) const;
  Node* UpdateApply(const Position& position);  // Returns the frame that is at the position now.

 private:
  static constexpr std::uint32_t kFramesMax = 32;
  static constexpr std::uint32_t kOffsetFramesMax = 1440;  // The longest built-in scan, while the last one still runs.

  void TofFrameSeqInsertSorted(Node*& list, Node* node);
  Node* TofFrameSeqExtractSequence(Node*& list, const sCIspTofFrameSequence& range);
  void Free(Node* node);
  void ListFree(Node*& list);

  const CObject& owner_;
  std::uint32_t frames_ = 0;
  std::uint32_t offsetFrames_ = 0;
  Node* pending_ = nullptr;
  Node* updates_ = nullptr;
  std::uint32_t count_ = 0;
  sCIspTofFrameSequence ranges_[sCIspTofFrameSequences::kSequencesMax] = {};
  Node* heads_[sCIspTofFrameSequences::kSequencesMax] = {};
};

inline sCIspTofFrameSeqFrame* sCIspTofFrameSeqHeader::AsFrame() {
  return kind == kFrame ? static_cast<sCIspTofFrameSeqFrame*>(this) : nullptr;
}
inline sCIspTofFrameSeqOffsetFrame* sCIspTofFrameSeqHeader::AsOffsetFrame() {
  return kind == kOffsetFrame ? static_cast<sCIspTofFrameSeqOffsetFrame*>(this) : nullptr;
}
