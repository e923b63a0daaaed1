// Asks the host for parts of its memory cache, and tells the configurator what was granted.

#include <algorithm>
#include <iterator>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/framework/CRPCClient";

// Words of the record: the host's answer.
constexpr int kGrantedSize = 2;
constexpr int kIdentifierTot = 3;
constexpr int kIdentifiers = 4;

constexpr sMCacheClient kReleased[] = {
    {0, 1, {4}, false}, {0, 3, {10, 11, 12}, false}, {0, 1, {4}, false}, {0, 1, {4}, false}, {0, 1, {13}, false},
};
static_assert(std::size(kReleased) == CSystemConfigurator::kMCacheClients);

void Store(std::uint32_t client, const sMCacheClient& granted) {
  if (CSystemConfigurator::instance) CSystemConfigurator::instance->MCacheClientSet(client, granted);
}

int Refuse(std::uint32_t client) {
  Store(client, {0, kReleased[client].identifierTot, {}, false});
  return kFailed;
}

}  // namespace

// What the host grants, in bytes; 0: it refuses, or doesn't answer.
std::uint32_t CRPCClient::MCacheAsk(std::uint16_t code, std::initializer_list<std::uint32_t> words,
                                    const char* operation, const char* wanted) {
  const std::uint32_t size = words.begin()[1];
  const std::uint32_t granted = Send(code, words) == 0 ? area_->record.words[kGrantedSize] : 0;
  if (granted == 0) {
    if (LogsErrors()) FFW_ERROR("%s MCache Driver returned size ZERO, %s failed!\n", Name(), operation);
  } else if (granted < size && LogsWarnings()) {
    FFW_WARNING("%s MCache Driver returned size 0x%x less than %s size 0x%x\n", Name(), granted, wanted, size);
  }
  return granted;
}

int CRPCClient::CmdMCacheRequest(std::uint32_t* data) {
  const std::uint32_t client = data[1];
  if (client >= std::size(kReleased)) return kFailed;
  const std::uint32_t size =
      MCacheAsk(CISP_CMD_MCACHE_REQUEST, {client, data[2], 0, 0, 0, 0, 0}, "MCacheRequest", "requested");
  if (!size) return Refuse(client);

  const std::uint32_t* answer = area_->record.words;
  sMCacheClient granted = {size, 0, {}, true};
  granted.identifierTot = std::min<std::uint32_t>(answer[kIdentifierTot], std::size(granted.identifier));
  std::copy_n(answer + kIdentifiers, granted.identifierTot, granted.identifier);
  Store(client, granted);
  return 0;
}

int CRPCClient::CmdMCacheUpdate(std::uint32_t* data) {
  const std::uint32_t client = data[1];
  if (client >= std::size(kReleased)) return kFailed;
  const std::uint32_t size = MCacheAsk(CISP_CMD_MCACHE_UPDATE, {client, data[2], 0}, "MCacheUpdate", "updated");
  if (!size) return Refuse(client);
  if (!CSystemConfigurator::instance) return 0;

  sMCacheClient granted = CSystemConfigurator::instance->MCacheClientGet(client);
  if (granted.size == size) return 0;
  granted.size = size;
  granted.valid = true;
  Store(client, granted);
  return 0;
}

int CRPCClient::CmdMCacheRelease(std::uint32_t* data) {
  const std::uint32_t client = data[1];
  if (client >= std::size(kReleased)) return kFailed;
  const int result = Send(CISP_CMD_MCACHE_RELEASE, {client});
  Store(client, kReleased[client]);
  return result;
}
