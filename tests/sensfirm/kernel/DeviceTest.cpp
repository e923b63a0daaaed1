#include "sensfirm/kernel/MVK_device.h"

#include "sensfirm/kernel/MVK_register.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using DeviceTest = KernelTest;

constexpr std::uint64_t kWindow = 0x2'2B44'C000;

TEST_F(DeviceTest, AWindowIsReachableOnceItIsOpen) {
  run([] {
    MVK_device device{MVK_window_methods, kWindow, 0x1000, 0};
    EXPECT_EQ(MVK_dev_control(&device, MVK_DEV_INIT), MVK_ST_OK);
    MVK_write32(&device, 8, 5);
    EXPECT_EQ(machine().bus.read(kWindow + 8, 4), 5u);
    EXPECT_EQ(MVK_dev_control(&device, MVK_DEV_SUSPEND, 8), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_control(&device, 9), MVK_ST_BAD_FUNCTION);

    MVK_device none{nullptr, 0, 0, 0};
    EXPECT_EQ(MVK_dev_map(&none), MVK_ST_OK);
    EXPECT_EQ(none.flags, MVK_DEV_MAPPED);
  });
}

TEST_F(DeviceTest, TellsItsMethods) {
  run([] {
    MVK_method method = nullptr;
    EXPECT_EQ(MVK_dev_control(&_mvk_icu, MVK_DEV_METHOD, MVK_ICU_ENABLE.index, &method), MVK_ST_OK);
    EXPECT_EQ(method, _mvk_icu.methods[MVK_ICU_ENABLE.index]);
  });
}

TEST_F(DeviceTest, StopsAtCallsThatCannotBeMade) {
  struct {
    const char* panic;
    void (*call)();
  } const cases[] = {
      {"!Mthd:", [] { MVK_dev_call(&_mvk_icu, MVK_slot<void(MVK_device*)>{2}); }},
      {"!Mthd:",
       [] {
         MVK_device window{MVK_window_methods, kWindow, 0x1000, 0};
         MVK_dev_call(&window, MVK_slot<void(MVK_device*)>{7});
       }},
      {"_fn != 0",
       [] {
         MVK_device only_mapped{};
         MVK_dev_control(&only_mapped, MVK_DEV_INIT);
       }},
      {"(handle)->rdi_mapped",
       [] {
         MVK_device closed{MVK_window_methods, kWindow, 0x1000, 0};
         MVK_read32(&closed, 0);
       }},
  };
  for (const auto& row : cases) runToPanic(row.panic, row.call);
}

}  // namespace
