#include "camfirm/filters/ozul/COzulClient.h"

constinit COzulClient* COzulClient::instance = nullptr;
constinit bool COzulClient::inited = false;

int COzulClient::IpcEndpointSet(std::uint32_t, std::uint64_t, std::uint32_t, std::uint64_t, std::uint32_t,
                                std::uint64_t, std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t) {
  return 0;
}

int COzulClient::IpcEndpointUnset(std::uint32_t) { return 0; }
