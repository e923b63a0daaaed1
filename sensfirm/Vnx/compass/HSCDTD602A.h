/*
 * Takes 16-byte records from a compass chip's FIFO, refuses the bad ones and publishes the rest as
 * a magnetic field. A subclass fetches the bytes and hands the records with their times to
 * takeRecord, which checks them and passes them on to publishRecord. The spike check carries
 * previous_ and restarts_ from one record to the next, so records have to come in order of time.
 */
#pragma once

#include "sensfirm/Vnx/compass/ChipCompass.h"
#include "sensfirm/Vnx/compass/TemperatureCompensation.h"

// A compass chip with a FIFO, whose records tell whether they are worth anything.
class HSCDTD602A : public ChipCompass {
 public:
  HSCDTD602A();

  VnxStatus setRate(std::uint32_t interval, std::uint32_t batch);  // how many samples the chip collects

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus setEnabled(bool on) override;
  VnxStatus configure(std::uint32_t interval, std::uint32_t batch) override;
  VnxStatus testSupport(std::uint32_t oldMode, std::uint32_t newMode, const void* record,
                        std::uint32_t length) override;
  std::span<const std::uint8_t> registerList() const override;
  VnxStatus readTestResult(void* out, std::uint32_t* length) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;

 protected:
  // Bit 0 of status says that temperature holds, bit 1 that field does, and bits 4 and 5 give the
  // rate.
  struct Record {
    std::uint8_t marker;
    std::uint8_t status;
    std::uint8_t unused[2];
    std::uint16_t reserved[2];
    std::int16_t temperature;  // 1/32 °C
    std::int16_t field[3];
  };
  static_assert(sizeof(Record) == 16);
  static constexpr std::uint8_t kFifoData = 0x27;
  // HSCDTD602A_scm::readStream sizes its buffer by this, so a watermark_ above 4 would overrun it
  // there.
  static constexpr std::uint8_t kFirstWatermark = 4;

  void takeRecord(std::uint64_t time, const Record& record);

  std::uint8_t watermark_ = kFirstWatermark;
  std::uint8_t watermarkLimit_ = 48;

 private:
  struct Counters {
    std::uint64_t mismatches, invalid, badReserved;
    std::uint64_t jumps, jumpPeak, spikes;  // the peak in 16.16 microtesla
  };

  void registerCounters();
  VnxStatus armFifo(int line);
  VnxStatus flushFifo();
  VnxStatus setWatermark(std::uint8_t watermark);
  VnxStatus setMeasurementMode(std::uint32_t interval);
  VnxStatus changeControl(std::uint8_t mask, std::uint8_t bits, int line);

  bool isSpike(const FieldVector& field);
  void publishRecord(std::uint64_t time, const Record& record);
  void reject(const char* text, int line);

  std::uint8_t identity_ = 0;
  std::uint8_t revision_ = 0;
  std::uint8_t rateCode_ = 0;
  bool restarts_ = true;  // the next sample has none to be compared with
  // Records whose rate doesn't match are published without updating this.
  FieldVector previous_ = {};
  Counters counters_ = {};
  TemperatureCompensation temperature_;
};
