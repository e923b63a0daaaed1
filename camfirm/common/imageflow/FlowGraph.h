#pragma once

#include <cstdint>

class CBufferPool;
class CPipe;

// The vocabulary in which the image flow describes a channel's graph.

// The filters of a channel. A channel's pipes and pools are kept by the kind of the filter that writes them.
enum eFilterKind : std::uint8_t {
  FILTER_IC = 0,
  FILTER_AE = 1,
  FILTER_AF = 2,
  FILTER_AWB = 3,
  FILTER_LSC = 4,
  FILTER_QUORLITH = 5,  // the frame history
  FILTER_TONECURVE = 6,
  FILTER_DPC = 7,
  FILTER_LTM = 8,
  FILTER_PDAF = 9,
  FILTER_DEPTHHIST = 10,
  FILTER_FESTAT = 11,
  FILTER_PDEPROC = 12,   // depth processing
  FILTER_BEFDPROC = 14,  // DIDuv face detection
  FILTER_VIDEOFLOW = 15,
  FILTER_STILLFLOW = 17,
  FILTER_ALGOCONTROL = 18,
  FILTER_ISPENGINE = 19,  // writes the flows' acknowledgements
  FILTER_USERAGENT = 20,
  FILTER_FOD = 21,
  FILTER_VISRESIZE = 22,
  FILTER_FDDCN = 23,
  FILTER_ADDCN = 24,
  FILTER_VUKDCN = 25,
  FILTER_KEY = 26,
  FILTER_VIO = 28,
  FILTER_BLURM = 29,
  kFilterKinds,
  // These only read.
  FILTER_SINK,
  FILTER_LENS,
  FILTER_NONE,
};

// The place of a pipe or pool in a channel's tables: the filter that writes it, and its output pin or pool index.
struct sFlowSlot {
  constexpr sFlowSlot() = default;
  constexpr sFlowSlot(eFilterKind filter, std::uint64_t number)
      : kind(filter), index(static_cast<std::uint8_t>(number)) {}
  bool operator==(const sFlowSlot&) const = default;

  eFilterKind kind = FILTER_NONE;  // FILTER_NONE is the slot that is always empty
  std::uint8_t index = 0;
};

template <typename Entry, std::uint32_t kPerKind>
struct sFlowTable {
  Entry*& operator[](sFlowSlot slot) { return entries[slot.kind][slot.index]; }
  Entry* entries[kFilterKinds][kPerKind];
};
using sPipeTable = sFlowTable<CPipe, 18>;
using sPoolTable = sFlowTable<CBufferPool, 28>;

// As a pipe's depth or a pool's number of buffers: the depth that the channel was set up with.
inline constexpr std::uint8_t kChannelDepth = 0;

// A pipe that every channel gets. Its name is the flow's, this word and the channel number.
struct sPipeSpec {
  const char* word;
  sFlowSlot slot;
  std::uint8_t depth;
  const char* assertion = nullptr;  // null: the set-up goes on without the pipe if the heap is exhausted
  eFilterKind onlyWith = FILTER_NONE;
};

// A pool of one-block buffers that every channel gets.
struct sPoolSpec {
  enum eType : std::uint8_t { Static, Discrete };
  enum eName : std::uint8_t { Word, OwnerWord, OwnerZeroWord, OwnerChannelWord };

  const char* word;
  sFlowSlot slot;
  eName name;
  eFilterKind owner;  // the filter whose name begins the pool's
  std::uint8_t buffers;
  std::uint32_t bytes;  // 0: the pool gets its memory later
  std::uint32_t alignment;
  const char* assertion = nullptr;
  std::uint32_t stride = 0;
  eType type = Static;
};

// Gives a run of a filter's pins the contents of a run of slots.
struct sFlowLink {
  enum eRole : std::uint8_t { Input, Output, Pool };

  eFilterKind filter;
  eRole role;
  std::uint8_t group;
  std::uint8_t pin;
  std::uint8_t count;
  sFlowSlot source;
};
