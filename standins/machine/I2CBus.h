#pragma once

#include <bitset>
#include <cstdint>
#include <deque>
#include <map>

namespace machine {

// A chip on an I2C bus, as it sees its transfers.
class I2CSlave {
 public:
  virtual ~I2CSlave() = default;
  virtual void start(bool /*read*/) {}
  virtual void write(std::uint8_t byte) = 0;
  virtual std::uint8_t read() = 0;
  virtual void losePower() {}  // It forgets what was written to it.
};

// The most common kind: the first byte written names a register, and whatever follows goes on from there.
class I2CRegisters : public I2CSlave {
 public:
  virtual std::uint8_t readRegister(std::uint8_t number) { return registers_[number]; }
  virtual void writeRegister(std::uint8_t number, std::uint8_t value) { registers_[number] = value; }

  void start(bool read) override { numbered_ = read; }
  void write(std::uint8_t byte) override;
  std::uint8_t read() override { return readRegister(isFifo(number_) ? number_ : number_++); }

 protected:
  virtual bool isFifo(std::uint8_t /*number*/) const { return false; }  // a register that all further bytes come from

  std::uint8_t registers_[256] = {};

 private:
  std::uint8_t number_ = 0;
  bool numbered_ = false;
};

// The wires, and the command words that the controllers of both processors know.
class I2CBus {
 public:
  void attach(std::uint8_t address, I2CSlave& slave) { slaves_[address] = &slave; }  // of 7 bits
  void detach(std::uint8_t address) { slaves_.erase(address); }
  // A chip that does not answer stays attached, with its state.
  void setAnswering(std::uint8_t address, bool answers) { silent_[address] = !answers; }
  // A chip without power doesn't answer either, and each transfer to it is counted.
  void setPowered(std::uint8_t address, bool powered);
  unsigned transfersToDarkChips() const { return transfersToDarkChips_; }

  // Appends what was read. False when no chip answered to its address.
  bool run(std::uint32_t command, std::deque<std::uint8_t>& received);

  static constexpr std::uint32_t kStart = 0x100;
  static constexpr std::uint32_t kStop = 0x200;
  static constexpr std::uint32_t kRead = 0x400;

 private:
  std::map<std::uint8_t, I2CSlave*> slaves_;
  std::bitset<128> silent_, dark_;
  unsigned transfersToDarkChips_ = 0;
  I2CSlave* selected_ = nullptr;
};

}  // namespace machine
