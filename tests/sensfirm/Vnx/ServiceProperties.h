#pragma once

#include <gtest/gtest.h>

#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"

// A service whose properties a test sets and reads as the host does.
struct ServiceProperties {
  template <typename T>
  VnxStatus set(std::uint32_t key, const T& value, void* client = nullptr) {
    return Vnx_service_set_property(&row, key, &value, sizeof value, client);
  }
  template <typename T = std::uint32_t>
  T get(std::uint32_t key) {
    T value{};
    std::uint32_t length = sizeof value;
    EXPECT_EQ(Vnx_service_get_property(&row, key, &value, &length), VNX_ST_OK) << key;
    EXPECT_EQ(length, sizeof value) << key;
    return value;
  }

  VnxServiceRow row;
};
