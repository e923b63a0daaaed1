// The methods that read and write on the bus, each a transaction of a few common steps.

#include <algorithm>

#include "sensfirm/kernel/MVK_string.h"
#include "sensfirm/kernel/drivers/MVK_smb_parts.h"

namespace {

constexpr MVK_smb_byte kRead = 1;  // in an address
constexpr std::uint32_t kCountByte = 1;
constexpr std::uint32_t kMostOfBlockCall = 32;

// Has the controller to itself, with its power on, as long as it lives. After a failure it does nothing more.
class Transaction {
 public:
  explicit Transaction(MVK_smb_device* self) : self_(self), guard_(&self->lock) {
    if (self->config.auto_power) _mvk_smb_add_power(self);
    if (!self->power_refs) {
      status_ = MVK_ST_NOT_READY;
      return;
    }
    check(0);  // an earlier transaction may have left something
    _mvk_smb_set_error_mode(self, false);
    MVK_interrupt_enable(self->config.irq);
  }

  ~Transaction() {
    if (self_->power_refs && self_->error_callback) _mvk_smb_set_error_mode(self_, true);
    if (self_->config.auto_power) _mvk_smb_drop_power(self_);
  }
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  void start(MVK_smb_byte address) { send(address, _MVK_SMB_START); }
  void send(MVK_smb_byte byte, std::uint32_t flags = 0) {
    code_ = MVK_crc8(code_, &byte, 1);
    command(byte | flags);
  }
  void send(const void* data, std::uint32_t length) {
    const auto* bytes = static_cast<const MVK_smb_byte*>(data);
    for (std::uint32_t i = 0; i < length; ++i) send(bytes[i]);
  }
  void sendLast(const void* data, std::uint32_t length) {
    const MVK_smb_byte last = static_cast<const MVK_smb_byte*>(data)[length - 1];
    send(data, length - 1);
    send(last, self_->config.pec ? 0 : _MVK_SMB_STOP);
    if (self_->config.pec) command(code_ | _MVK_SMB_STOP);
  }

  // Waits for the end; nothing is read.
  MVK_status finish() {
    wait(0);
    return status_;
  }

  MVK_status read(MVK_smb_byte address, void* buffer, std::uint32_t length) {
    const std::uint32_t expected = length + self_->config.pec;
    start(address | kRead);
    command(expected | _MVK_SMB_READ_BYTES | _MVK_SMB_STOP);
    wait(expected);
    if (status_ == MVK_ST_OK) receive(buffer, length, expected);
    return status_;
  }

  // The chip tells first how many bytes it sends. `length` is the room, then their number; at most `most` are kept.
  MVK_status readBlock(MVK_smb_byte address, void* buffer, std::uint32_t* length, std::uint32_t most) {
    const std::uint32_t sent = requestBlock(address);
    if (status_ != MVK_ST_OK) return status_;
    const std::uint32_t kept = std::min(sent, most);
    const bool fits = *length >= kept;
    if (fits) *length = kept;
    receive(buffer, fits ? kept - std::min<std::uint32_t>(kept, self_->config.pec) : 0, sent);
    if (!fits) status_ = MVK_ST_TOO_SMALL;
    return status_;
  }

 private:
  void command(std::uint32_t word) {
    if (status_ == MVK_ST_OK) MVK_write32(self_, _MVK_SMB_COMMANDS, word);
  }

  std::uint32_t requestBlock(MVK_smb_byte address) {
    if (status_ != MVK_ST_OK) return 0;
    self_->saved_enable = MVK_read32(self_, _MVK_SMB_ENABLE);
    self_->block_count = 0;
    self_->block_pending = true;
    MVK_write32(self_, _MVK_SMB_ENABLE, _MVK_SMB_ON_COMPLETION_OR_BYTE);
    start(address | kRead);
    command(kCountByte | _MVK_SMB_READ_BYTES);
    const MVK_status waited = sleep();
    self_->block_pending = false;  // it still is when nothing came
    conclude(waited, self_->block_count);
    const MVK_smb_byte count = self_->block_count - self_->config.pec;
    code_ = MVK_crc8(code_, &count, 1);
    return self_->block_count;
  }

  MVK_status sleep() {
    const std::uint64_t timeout = self_->config.timeout_us;
    return timeout ? MVK_semaphore_wait_timeout(&self_->done_sema, timeout) : MVK_semaphore_wait(&self_->done_sema);
  }

  void wait(std::uint32_t expected) {
    if (status_ == MVK_ST_OK) conclude(sleep(), expected);
  }

  void conclude(MVK_status waited, std::uint32_t expected) {
    status_ = check(expected, waited);
    if (waited == MVK_ST_OK) return;
    MVK_interrupt_disable(self_->config.irq);
    MVK_semaphore_wait_timeout(&self_->done_sema, 0);  // it may have come too late
    status_ = MVK_ST_TIMED_OUT;
  }

  // Leaves the controller ready for the next transaction.
  MVK_status check(std::uint32_t expected, MVK_status waited = MVK_ST_OK) {
    self_->last_status = MVK_read32(self_, _MVK_SMB_STATUS);
    self_->last_xfer = MVK_read32(self_, _MVK_SMB_TRANSFER);
    const MVK_status result = result_of(self_->last_status, self_->last_xfer, expected);
    if (waited != MVK_ST_OK || result != MVK_ST_OK) _mvk_smb_recover(self_);
    MVK_write32(self_, _MVK_SMB_STATUS, self_->last_status);
    return result;
  }

  static MVK_status result_of(std::uint32_t status, std::uint32_t transfer, std::uint32_t expected) {
    constexpr std::uint32_t kFailures = _MVK_SMB_TIMEOUTS | _MVK_SMB_ERROR;
    if (status & _MVK_SMB_NOT_ACKNOWLEDGED) return MVK_ST_NOT_FOUND;
    const bool complete = !(transfer & 0xff) && (transfer >> 8 & 0xff) == expected;
    return status & kFailures || !complete ? MVK_ST_FAILED : MVK_ST_OK;
  }

  // Takes every byte that came, of which the buffer gets the first.
  void receive(void* buffer, std::uint32_t length, std::uint32_t received) {
    const std::uint32_t data = received - self_->config.pec;
    for (std::uint32_t i = 0; i < received; ++i) {
      const MVK_smb_byte byte = MVK_read32(self_, _MVK_SMB_RECEIVED);
      if (i < length) static_cast<MVK_smb_byte*>(buffer)[i] = byte;
      if (i < data) code_ = MVK_crc8(code_, &byte, 1);
      if (i == data && byte != code_) status_ = MVK_ST_BAD_CHECKSUM;
    }
  }

  MVK_smb_device* self_;
  MVK_lock_guard guard_;
  MVK_status status_ = MVK_ST_OK;
  MVK_smb_byte code_ = 0;  // of all bytes so far
};

bool can_read(const MVK_smb_device* self, std::uint32_t length) {
  return std::uint64_t{length} + self->config.pec <= self->config.max_read;
}

MVK_status write(MVK_device* device, MVK_smb_byte address, MVK_smb_byte code, const void* data, std::uint32_t length) {
  MVK_smb_device* self = _mvk_smb(device);
  if (std::uint64_t{length} + self->config.pec + 2 > self->config.max_write) return MVK_ST_BAD_ARGUMENT;
  Transaction transaction(self);
  transaction.start(address);
  transaction.send(code, length ? 0 : _MVK_SMB_STOP);
  if (length) transaction.sendLast(data, length);
  return transaction.finish();
}

MVK_status send(MVK_device* device, MVK_smb_byte address, const void* bytes, std::uint32_t length) {
  if (!length) return MVK_ST_BAD_ARGUMENT;
  const auto* first = static_cast<const MVK_smb_byte*>(bytes);
  return write(device, address, *first, first + 1, length - 1);
}

MVK_status read(MVK_device* device, MVK_smb_byte address, void* buffer, std::uint32_t length) {
  if (!can_read(_mvk_smb(device), length)) return MVK_ST_BAD_ARGUMENT;
  return Transaction(_mvk_smb(device)).read(address, buffer, length);
}

MVK_status quick(MVK_device* device, MVK_smb_byte address, std::uint32_t is_read) {
  Transaction transaction(_mvk_smb(device));
  transaction.send(address | (is_read ? kRead : 0), _MVK_SMB_START | _MVK_SMB_STOP);
  return transaction.finish();
}

MVK_status write_bytes_then_read(MVK_device* device, MVK_smb_byte address, const void* data, std::uint32_t data_length,
                                 void* buffer, std::uint32_t length) {
  MVK_smb_device* self = _mvk_smb(device);
  if (!can_read(self, length) || data_length >= self->config.max_write) return MVK_ST_BAD_ARGUMENT;
  Transaction transaction(self);
  transaction.start(address);
  transaction.send(data, data_length);
  return transaction.read(address, buffer, length);
}

MVK_status write_then_read(MVK_device* device, MVK_smb_byte address, MVK_smb_byte code, void* buffer,
                           std::uint32_t length) {
  return write_bytes_then_read(device, address, &code, 1, buffer, length);
}

MVK_status block_read(MVK_device* device, MVK_smb_byte address, MVK_smb_byte code, void* buffer,
                      std::uint32_t* length) {
  Transaction transaction(_mvk_smb(device));
  transaction.start(address);
  transaction.send(code);
  return transaction.readBlock(address, buffer, length, _mvk_smb(device)->config.max_read);
}

MVK_status block_write(MVK_device* device, MVK_smb_byte address, MVK_smb_byte code, const void* data,
                       std::uint32_t length) {
  MVK_smb_device* self = _mvk_smb(device);
  if (!length || std::uint64_t{length} + self->config.pec >= self->config.max_write) return MVK_ST_BAD_ARGUMENT;
  Transaction transaction(self);
  transaction.start(address);
  transaction.send(code);
  transaction.send(static_cast<MVK_smb_byte>(length));
  transaction.sendLast(data, length);
  return transaction.finish();
}

MVK_status process_call(MVK_device* device, MVK_smb_byte address, MVK_smb_byte code, std::uint16_t value,
                        void* answer) {
  Transaction transaction(_mvk_smb(device));
  transaction.start(address);
  transaction.send(code);
  transaction.send(value & 0xff);
  transaction.send(value >> 8);
  return transaction.read(address, answer, sizeof value);
}

MVK_status block_process_call(MVK_device* device, MVK_smb_byte address, MVK_smb_byte code, const void* data,
                              std::uint32_t data_length, void* buffer, std::uint32_t* length) {
  if (!data_length || !*length || std::uint64_t{data_length} + *length > kMostOfBlockCall) return MVK_ST_BAD_ARGUMENT;
  Transaction transaction(_mvk_smb(device));
  transaction.start(address);
  transaction.send(code);
  transaction.send(static_cast<MVK_smb_byte>(data_length));
  transaction.send(data, data_length);
  return transaction.readBlock(address, buffer, length, ~0u);
}

MVK_status line_state(MVK_device* device, std::uint32_t* bit_3, std::uint32_t* bit_4) {
  const std::uint32_t status = MVK_read32(device, _MVK_SMB_STATUS);
  *bit_3 = status >> 3 & 1;
  *bit_4 = status >> 4 & 1;
  return MVK_ST_OK;
}

}  // namespace

MVK_METHOD_TABLE _mvk_smb_methods[] = {
    MVK_METHOD(MVK_DEV_CONTROL, _mvk_smb_control),
    MVK_unimplemented,
    MVK_unimplemented,
    MVK_METHOD(MVK_SMB_SEND, send),
    MVK_METHOD(MVK_SMB_READ, read),
    MVK_METHOD(MVK_SMB_WRITE, write),
    MVK_METHOD(MVK_SMB_READ_COMMAND, write_then_read),
    MVK_METHOD(MVK_SMB_QUICK, quick),
    MVK_METHOD(MVK_SMB_WRITE_THEN_READ, write_then_read),
    MVK_METHOD(MVK_SMB_WRITE_BYTES_THEN_READ, write_bytes_then_read),
    MVK_METHOD(MVK_SMB_BLOCK_READ, block_read),
    MVK_METHOD(MVK_SMB_BLOCK_WRITE, block_write),
    MVK_METHOD(MVK_SMB_PROCESS_CALL, process_call),
    MVK_METHOD(MVK_SMB_BLOCK_PROCESS_CALL, block_process_call),
    MVK_METHOD(MVK_SMB_LINE_STATE, line_state),
};
