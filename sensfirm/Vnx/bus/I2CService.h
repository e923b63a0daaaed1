#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxService.h"

class BusDevice;
class TargetConfig;

// Lets the host and other services use the slaves of any bus. The sensors' buses are open to them only when the loader
// says so.
class I2CService : public VnxService {
 public:
  enum Command : std::uint32_t { kIsThere = 0, kRead = 32, kWrite = 33 };

  struct [[gnu::packed]] Request {
    std::uint32_t options;  // i2cdevice::Option
    std::uint8_t bus;
    std::uint8_t address;  // of 7 bits
    std::uint16_t number;  // of the register
    std::uint8_t length;   // data to write follow
  };
  static_assert(sizeof(Request) == 9);

  explicit I2CService(TargetConfig* target) : target_(target) {}

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

 private:
  bool isAllowed(const Request& request) const;
  bool isPukkoThere();
  VnxStatus read(const Request& request, void* out, std::uint32_t* length);
  VnxStatus write(const Request& request, const void* data, std::uint32_t length);

  template <typename Use>
  VnxStatus transfer(const Request& request, Use use);
  template <typename Use>
  VnxStatus transferSequenced(const Request& request, Use use);

  TargetConfig* target_;
  bool pukkoAccess_ = false;      // this chip may be used in any case
  std::uint32_t openAccess_ = 0;  // "ri2c": any chip may
};
