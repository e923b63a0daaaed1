// Commands for debugging, which access the chip's registers and list the sensor's clients.

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/kernel/MVK_printf.h"

namespace {

enum Command : std::uint32_t { kReadRegisters = 2, kWriteRegisters = 3, kListClients = 57 };

constexpr std::uint32_t kMostRegisters = 128;
constexpr std::uint32_t kAllClients = 0xffffffff;

struct [[gnu::packed]] ClientRecord {
  char name[12];  // cut, and then without a terminator
  std::uint32_t sampleInterval;
  std::uint32_t batchInterval;
  std::uint32_t motionThreshold;
  std::uint32_t motionTime;
  std::uint8_t hasClient;
  std::uint8_t rateLimited;
  std::uint8_t mode;
};
static_assert(sizeof(ClientRecord) == 31);

struct [[gnu::packed]] RegisterInput {
  std::uint8_t address;
  std::uint8_t ignored;
  std::uint8_t length;
};

void printName(char (&name)[12], const char* text) { std::memcpy(name, text, strnlen(text, sizeof name)); }

void nameClient(char (&name)[12], const void* client) {
  if (!client) return printName(name, "(null)");
  for (const VnxServiceRow* row : Vnx_registered_services)
    if (row->service == client || row->service->endpoint() == client) return printName(name, row->name);
  char text[24];
  MVK_snprintf(text, sizeof text, "%p", client);
  printName(name, text);
}

ClientRecord describe(const SensorClient& client) {
  ClientRecord record{.name = {},
                      .sampleInterval = client.sampleInterval,
                      .batchInterval = client.batchInterval,
                      .motionThreshold = client.motionThreshold,
                      .motionTime = client.motionTime,
                      .hasClient = client.client != nullptr,
                      .rateLimited = client.rateLimited,
                      .mode = client.mode};
  nameClient(record.name, client.client);
  return record;
}

}  // namespace

VnxStatus PelkoSensor::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                      std::uint32_t* length) {
  switch (code) {
    case kReadRegisters:
      return readRegisters(input, inputLength, out, length);
    case kWriteRegisters:
      *length = 0;
      return writeRegisters(input, inputLength);
    case kListClients:
      return listClients(input, inputLength, out, length);
    default:
      return VnxService::processCommand(code, input, inputLength, out, length);
  }
}

VnxStatus PelkoSensor::readRegisters(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) {
  RegisterInput wanted;
  if (!Vnx_read(input, inputLength, &wanted) || wanted.length > kMostRegisters) return VNX_ST_BAD_ARGUMENT;
  if (wanted.length > *length) return VNX_ST_NO_MEMORY;
  *length = wanted.length;
  return readRegister(wanted.address, out, wanted.length);
}

VnxStatus PelkoSensor::writeRegisters(const void* input, std::uint32_t inputLength) {
  RegisterInput wanted;
  if (!Vnx_read(input, inputLength, &wanted) || wanted.length > kMostRegisters) return VNX_ST_BAD_ARGUMENT;
  if (wanted.length > inputLength - sizeof wanted) return VNX_ST_BAD_ARGUMENT;
  return writeRegister(wanted.address, static_cast<const std::uint8_t*>(input) + sizeof wanted, wanted.length);
}

// All clients, after a record that sums them up, or the one whose index is given.
VnxStatus PelkoSensor::listClients(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) {
  ClientMux& clients = controller_->clients();
  std::uint32_t index = kAllClients;
  Vnx_read(input, inputLength, &index);
  if (*length < sizeof(ClientRecord)) return VNX_ST_NO_MEMORY;
  if (index != kAllClients) {
    if (index >= clients.entries().size()) return VNX_ST_BAD_ARGUMENT;
    return Vnx_answer(out, length, describe(clients.entries()[index]));
  }

  auto* next = static_cast<std::uint8_t*>(out);
  const std::uint8_t* const end = next + *length;
  const auto append = [&](const ClientRecord& record) {
    if (static_cast<std::size_t>(end - next) < sizeof record) return;
    std::memcpy(next, &record, sizeof record);
    next += sizeof record;
  };
  ClientRecord aggregate{};
  printName(aggregate.name, "<aggregate>");
  aggregate.sampleInterval = clients.minimum(SensorClient::kSampleInterval, true);
  aggregate.batchInterval = controller_->effectiveBatchInterval();
  aggregate.hasClient = 1;
  append(aggregate);
  for (const SensorClient& client : clients.entries()) append(describe(client));
  *length = next - static_cast<std::uint8_t*>(out);
  return VNX_ST_OK;
}
