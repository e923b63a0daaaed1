#pragma once

#include <cstdint>

struct sMetaData;

// What became of each of a stream's first frames in the face filter. When it is full, the last entry is reused.
class FaceFrameLog {
 public:
  static constexpr std::uint16_t kEntries = 500;

  // Times are of the ISP's time code.
  struct Entry {
    void Describe(const sMetaData& meta);

    std::uint64_t callTime, doneTime, pickUpTime, postProcStart, postProcEnd, outputTime, sensorTime, arrivalTime;
    std::uint16_t frameNumber, previousFrameNumber;
    std::uint16_t outstanding;
    std::uint16_t illumination;
    std::uint8_t bracketMode, projectorMode, sequenceIndex, bracketIndex;
    std::uint32_t faces : 4;
    std::uint32_t bracket : 1;
    std::uint32_t postProcDone : 1;
    std::uint32_t invalidInput : 1;
    std::uint32_t noContext : 1;
    std::uint32_t releasedWithoutOutput : 1;
    std::uint32_t sent : 1;
    std::uint32_t postProcStarted : 1;
    std::uint32_t ir : 1;
    std::uint32_t depth : 1;
    std::uint32_t pin : 5;
  };

  void Clear();
  Entry& Next();
  void Show(bool withPauses) const;

 private:
  static constexpr std::uint16_t kEmpty = 0xffff;

  std::uint16_t index_ = kEmpty;
  Entry entries_[kEntries] = {};
};
