#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The words of the SPMI master's three queues. Operations return 0, or 1 after logging why they failed.

enum eSpmiCommand : std::uint32_t {
  SPMI_EXT_WRITE = 0x00,
  SPMI_RESET = 0x10,
  SPMI_SLEEP = 0x11,
  SPMI_SHUTDOWN = 0x12,
  SPMI_WAKEUP = 0x13,
  SPMI_AUTHENTICATE = 0x14,
  SPMI_MASTER_READ = 0x15,
  SPMI_MASTER_WRITE = 0x16,
  SPMI_EXT_READ = 0x20,
  SPMI_EXT_WRITE_LONG = 0x30,
  SPMI_EXT_READ_LONG = 0x38,
  SPMI_WRITE = 0x40,
  SPMI_READ = 0x60,
  SPMI_ZERO_WRITE = 0x80,
  SPMI_NO_COMMAND = 0x7FFF'FFFF,
};

inline constexpr std::uint32_t kSpmiMaxBytes = 16;
std::uint32_t SpmiMaxBytes(eSpmiCommand command);

// The messages log their errors like the objects of the tree.
class CSpmiMessage {
 public:
  void DbgLevelSet(int level) { dbgLevel_ = level; }

 protected:
  bool LogsErrors() const;

 private:
  int dbgLevel_ = 0;
};

class CSpmiResponse : public CSpmiMessage {
 public:
  int Initialize(std::uint32_t word);
  int DataSet(std::span<const std::uint8_t> bytes);
  int DataGet(std::span<std::uint8_t> bytes) const;

  std::uint32_t header = 0;
  eSpmiCommand command = SPMI_NO_COMMAND;
  std::uint16_t id = 0;       // of the slave or the master
  std::uint16_t address = 0;  // only of SPMI_READ and SPMI_WRITE
  std::uint8_t byteCount = 0;
  std::uint8_t followingBytes = 0;  // in further words of the queue
  bool notify = false;              // of the request that it answered

 private:
  int SizeCheck(const char* operation, std::size_t size) const;

  std::uint8_t data_[kSpmiMaxBytes] = {};
  bool dataSet_ = false;
};

class CSpmiRequest : public CSpmiMessage {
 public:
  // A request with a semaphore notifies: its response raises the interrupt and signals the semaphore.
  int Initialize(eSpmiCommand commandId, std::uint16_t target, bool response, SemaphoreId done);
  int InitializeReadInternal(std::uint16_t reg, std::span<std::uint8_t> to);
  int InitializeWriteInternal(std::uint16_t reg, std::span<const std::uint8_t> from);

  // The words that follow the command word in the queue.
  std::uint32_t DataWordCount() const;
  std::uint32_t DataWord(std::uint32_t index) const;

  // Its caller has gone: the response is to be thrown away.
  void Abandon();

  SemaphoreId semaphore = 0;
  std::uint32_t word = 0;
  eSpmiCommand command = SPMI_NO_COMMAND;
  std::uint8_t id = 0;
  std::uint16_t address = 0;
  std::uint8_t length = 0;
  std::uint8_t* buffer = nullptr;  // of a read
  bool abandoned = false;

 private:
  int AddressAndLengthSet(std::uint16_t reg, std::size_t bytes);

  std::uint8_t data_[kSpmiMaxBytes] = {};
};

struct CSpmiFault : CSpmiMessage {
  void Initialize(std::uint32_t faultWord);
  void ExtraWordSet(std::uint32_t extraWord);  // A fault of type 0 has one.

  std::uint32_t word = 0;
  std::uint32_t type = 0;
  std::uint32_t command = 0;
  std::uint8_t id = 0;
  bool master = false;
  std::uint16_t address = 0;
  std::uint32_t error = 0;
  std::uint32_t extra = 0;
};
