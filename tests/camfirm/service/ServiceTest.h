#pragma once

#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/service/CServices.h"
#include "tests/camfirm/BootedTest.h"

// The booted framework with the shared services.
class ServiceTest : public BootedTest {
 protected:
  static constexpr std::uint64_t kTicksPerMillisecond = 6000;

  explicit ServiceTest(const std::string& beforeBoot = "") {
    EXPECT_EQ(script(beforeBoot), "");
    boot();
    firmware([this] { services = new CServices("Services", nullptr); });
  }
  ~ServiceTest() override {
    firmware([this] {
      delete services;
      delete CRoot::Instance();
    });
  }

  bool logged(const std::string& text) { return host.log.text().find(text) != std::string::npos; }

  CServices* services = nullptr;
};
