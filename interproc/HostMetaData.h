#pragma once

#include <cstddef>
#include <cstdint>

// The metadata that the host receives with every frame: a header, a directory, and the sections that are switched on.
// The host can write to these buffers and sends old ones back, so no offset in a directory is trusted.

enum eCISPMetaDataField : std::uint32_t {
  kHostMetaInput = 0,
  kHostMetaOutput = 1,
  kHostMetaAE = 2,
  kHostMetaAF = 3,
  kHostMetaAWB = 4,
  kHostMetaToneCurve = 5,
  kHostMetaLtmGrid = 6,
  kHostMetaRawProc = 7,
  kHostMetaColorProc = 8,
  kHostMetaNoiseProc = 9,
  kHostMetaReserved10 = 10,
  kHostMetaStatistics = 11,
  kHostMetaLensDebug = 12,
  kHostMetaOisSamples = 13,
  kHostMetaPdaf = 14,
  kHostMetaLocalHistogram = 15,
  kHostMetaVisDebug = 16,
  kHostMetaAEData = 17,
  kHostMetaOisCalibration = 18,
  kHostMetaLtm = 19,
  kHostMetaVisWarp = 20,
  kHostMetaMotion = 21,
  kHostMetaFocusMap = 22,
  kHostMetaDmaConfig = 23,
  kHostMetaThumbnail = 24,
  kHostMetaApsSamples = 25,
  kHostMetaSideBand = 26,
  kHostMetaKeyPoints = 27,
  kHostMetaProjector = 28,
  kHostMetaObjects = 29,
  kHostMetaLensCalibration = 30,
  kHostMetaReserved31 = 31,
  kHostMetaDepth = 32,
  kHostMetaPower = 33,
  kHostMetaSlaveCameras = 34,
  kHostMetaFaces = 35,
  kHostMetaFocusHint = 36,
  kHostMetaHistogram = 37,
  kHostMetaFaceId = 38,
  kHostMetaReserved39 = 39,
  kHostMetaAttention = 40,
  kHostMetaFaceIdData = 41,
  kHostMetaReserved42 = 42,
  kHostMetaEventRing = 43,
  kHostMetaDepthFace = 44,
  kHostMetaCbafDebug = 45,
  kHostMetaAFStatistics = 46,
  kHostMetaCrc = 47,
  kHostMetaTimes = 48,
  kHostMetaMotionStatistics = 49,
  kHostMetaApsStatistics = 50,
  kHostMetaOisStatistics = 51,
  kHostMetaReserved52 = 52,
  kHostMetaReserved53 = 53,
  kHostMetaSifr = 54,
  kHostMetaPdpRegion = 55,
  kHostMetaApsSamplesReduced = 56,
  kHostMetaReserved57 = 57,
  kHostMetaLensReport = 58,
  kHostMetaSplitPd = 59,
  kHostMetaAEAFData = 60,
  kHostMetaBlurAFDebug = 61,
  kHostMetaSectionCount
};

// The size of each section in bytes. That of kHostMetaStatistics depends on the statistics hardware and is 0 here.
inline constexpr std::uint32_t kHostMetaSectionSizes[kHostMetaSectionCount] = {
    760,  4280,   5260,    3652,  876,   24,     24,       396,   772,    188,     // 0-9
    4,    0,      2048,    54888, 32840, 6156,   65540,    16388, 64,     35900,   // 10-19
    1736, 11008,  4144,    644,   9236,  61208,  786600,   33012, 116,    456,     // 20-29
    96,   1024,   1453212, 44,    1216,  10032,  4212,     1036,  148024, 695440,  // 30-39
    1788, 246036, 2945604, 3848,  452,   129236, 10033888, 248,   24,     32,      // 40-49
    40,   100,    16,      16,    40,    204,    6124,     2064,  8232,   64,      // 50-59
    1028, 48268,                                                                   // 60-61
};

// A 64-bit value in a record that is only aligned to four bytes.
struct sHostU64 {
  std::uint32_t low;
  std::uint32_t high;

  sHostU64& operator=(std::uint64_t value) {
    low = static_cast<std::uint32_t>(value);
    high = static_cast<std::uint32_t>(value >> 32);
    return *this;
  }
  operator std::uint64_t() const { return std::uint64_t{high} << 32 | low; }
};

struct sCIspMetaDataShared {
  static constexpr std::uint16_t kVersion = 0x0a03;

  std::uint16_t version;
  std::uint16_t chipId;
  sHostU64 timestamp;  // Ticks of the ISP's time code.
  std::uint32_t frameNumber;
  std::uint32_t sectionCount;                    // The number of valid `offsets`.
  std::uint32_t offsets[kHostMetaSectionCount];  // From the start of the record; 0 if the section is absent.
};
static_assert(sizeof(sCIspMetaDataShared) == 268 && offsetof(sCIspMetaDataShared, offsets) == 20);

// A record together with the size of the buffer that holds it. An empty view has no header and no sections.
class HostMetaData {
 public:
  HostMetaData() = default;
  HostMetaData(void* record, std::size_t capacity) {
    if (!record || capacity < sizeof(sCIspMetaDataShared)) return;
    record_ = static_cast<sCIspMetaDataShared*>(record);
    capacity_ = capacity;
  }

  explicit operator bool() const { return record_ != nullptr; }
  sCIspMetaDataShared* Header() const { return record_; }
  std::size_t Capacity() const { return capacity_; }

  // Returns the start of a section. Returns null if the section is absent, is misaligned, overlaps the directory, or
  // if the first `size` bytes of it do not lie within the buffer.
  std::uint8_t* Bytes(eCISPMetaDataField index, std::size_t size) const {
    if (!record_ || index >= kHostMetaSectionCount || index >= record_->sectionCount) return nullptr;
    const std::size_t offset = *static_cast<const volatile std::uint32_t*>(&record_->offsets[index]);
    const std::size_t directoryEnd = offsetof(sCIspMetaDataShared, offsets) + (index + 1) * sizeof(std::uint32_t);
    if (offset < directoryEnd || offset % 4 != 0 || offset > capacity_ || size > capacity_ - offset) return nullptr;
    return reinterpret_cast<std::uint8_t*>(record_) + offset;
  }
  std::uint8_t* Bytes(eCISPMetaDataField index) const {
    return index < kHostMetaSectionCount ? Bytes(index, kHostMetaSectionSizes[index]) : nullptr;
  }

  // Returns the section whose structure is `Section`, or null.
  template <class Section>
  Section* Get() const {
    static_assert(sizeof(Section) == kHostMetaSectionSizes[Section::kIndex] && alignof(Section) <= 4);
    return reinterpret_cast<Section*>(Bytes(Section::kIndex, sizeof(Section)));
  }

 private:
  sCIspMetaDataShared* record_ = nullptr;
  std::size_t capacity_ = 0;
};
