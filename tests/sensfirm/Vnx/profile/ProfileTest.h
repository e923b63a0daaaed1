#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "sensfirm/Vnx/profile/ProfileService.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "tests/sensfirm/Vnx/HubTest.h"
#include "tests/sensfirm/Vnx/ServiceProperties.h"

// For the profile service and its profilers.
class ProfileTest : public HubTest {
 protected:
  using Entry = Profiler::Entry;

  void openDevices() override {
    HubTest::openDevices();
    MVK_dev_control(MVK_force_wakeup_dram, MVK_DEV_INIT);
  }

  struct Profile : ServiceProperties {
    explicit Profile(RunLoop& runLoop) : ServiceProperties{{.name = "profile", .service = &service}}, main(runLoop) {
      Vnx_service_internal_command(&row, VNX_COMMAND_ATTACH_ENDPOINT, static_cast<HostEndpoint*>(&endpoint));
    }

    // Once the profilers are there.
    void start() {
      Vnx_service_internal_command(&row, VNX_COMMAND_INIT, &main, &row);
      Vnx_service_internal_command(&row, VNX_COMMAND_READY, &main);
    }

    VnxStatus command(std::uint32_t code, const std::string& input = {}) {
      return Vnx_service_command(&row, code, input.data(), static_cast<std::uint32_t>(input.size()));
    }
    VnxStatus configure(const std::vector<Entry>& entries) {
      return Vnx_service_set_property(&row, 208, entries.data(),
                                      static_cast<std::uint32_t>(entries.size() * sizeof(Entry)));
    }
    std::vector<ProfileRecord> take(std::uint32_t bytes = 10 * sizeof(ProfileRecord)) {
      std::vector<ProfileRecord> records(bytes / sizeof(ProfileRecord) + 1);
      std::uint32_t length = bytes;
      EXPECT_EQ(Vnx_service_get_property(&row, 209, records.data(), &length), VNX_ST_OK);
      EXPECT_EQ(length % sizeof(ProfileRecord), 0u);
      records.resize(length / sizeof(ProfileRecord));
      return records;
    }
    // Event words, as far as there are any.
    std::vector<std::uint32_t> takeEvents() {
      std::vector<std::uint32_t> events;
      for (const ProfileRecord& record : take()) events.push_back(record.event);
      return events;
    }

    RunLoop& main;
    ProfileService service;
    RecordingEndpoint endpoint;
  };

  void runProfile(const std::function<void(Profile& profile)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      Profile profile(main);
      body(profile);
    });
  }

  using Events = std::vector<std::uint32_t>;
};
