/*
 * Checks the power manager's driver by comparing what its calls return with what they leave in the
 * registers. The tests read two registers directly: kDomain11 holds a domain's state, events and
 * reset, and kDomain24Clock holds a domain's clock fields. The driver is initialised after the
 * base class has opened its own devices.
 */
#include "sensfirm/kernel/drivers/MVK_pmgr.h"

#include "tests/sensfirm/KernelTest.h"

namespace {

class PmgrTest : public KernelTest {
 protected:
  static constexpr std::uint64_t kDomain11 = 0x2'3D28'4088;
  static constexpr std::uint64_t kDomain24Clock = 0x2'3D24'0000;
  static inline MVK_device* const pmgr = &_mvk_pmgr;

  static std::uint32_t registerAt(std::uint64_t address) { return machine().bus.read(address, 4); }

  void openDevices() override {
    KernelTest::openDevices();
    MVK_dev_control(pmgr, MVK_DEV_INIT);
  }
};

TEST_F(PmgrTest, ADomainIsInItsStateWhenTheCallReturns) {
  run([] {
    std::uint32_t state;
    for (const std::uint32_t wanted : {2u, 1u, 0u}) {
      EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_STATE, 11, wanted), MVK_ST_OK);
      // Bits 4 to 7 show the state that was reached: 2 reads as 15, 1 as 4 and 0 as 0.
      EXPECT_EQ(registerAt(kDomain11) >> 4 & 0xf, wanted == 2 ? 15 : 4 * wanted);
      EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_GET_STATE, 11, &state), MVK_ST_OK);
      EXPECT_EQ(state, wanted);
    }
    machine().bus.write(kDomain11, 4, 6);
    registerAt(kDomain11);
    // The 6 matches none of the states, so the call fails, yet it still stores 3.
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_GET_STATE, 11, &state), MVK_ST_FAILED);
    EXPECT_EQ(state, 3u);
  });
}

TEST_F(PmgrTest, RefusesWhatADomainDoesNotHave) {
  run([] {
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_STATE, 5, 2), MVK_ST_NOT_FOUND);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_STATE, 0, 2), MVK_ST_NOT_FOUND);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_STATE, 11, 3), MVK_ST_BAD_ARGUMENT);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_CLOCK_BIT_31, 1, 1), MVK_ST_NOT_SUPPORTED);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_AUXILIARY_31, 49, 1), MVK_ST_NOT_SUPPORTED);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_CLOCK_SOURCE, 24, 16), MVK_ST_BAD_ARGUMENT);
    // The refused source of 16 may not reach the register, not even in part.
    EXPECT_EQ(registerAt(kDomain24Clock), 0u);
  });
}

TEST_F(PmgrTest, FieldsOfOneRegisterLeaveEachOtherAlone) {
  run([] {
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_CLOCK_SOURCE, 24, 15), MVK_ST_OK);
    EXPECT_EQ(MVK_pmgr_set_clock_field(pmgr, 24, 0x10, 0xff), MVK_ST_OK);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_CLOCK_BIT_12, 24, 1), MVK_ST_OK);
    // This is 15 << 24, bit 12, and 0x10 under the mask 0xff.
    EXPECT_EQ(registerAt(kDomain24Clock), 0xf001010u);
    std::uint32_t divider;
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_GET_CLOCK_DIVIDER, 24, &divider), MVK_ST_OK);
    EXPECT_EQ(divider, 16u);
  });
}

// The register clears an event when it is written as 1, so a plain read-modify-write would lose it.
TEST_F(PmgrTest, AnEventLastsUntilItIsTaken) {
  run([] {
    // Cells keep what the driver wrote last, so a 0 in an event's bit means that the driver left
    // the event alone. They are static because the bus still refers to them after the lambda
    // returns.
    static machine::Cells events;
    machine().bus.attach(kDomain11, 4, events);
    events.write(0, 4, 1u << 8 | 1u << 9);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_SET_BIT_28, 11, 1), MVK_ST_OK);
    EXPECT_EQ(events.read(0, 4), 1u << 28);

    events.write(0, 4, 1u << 8 | 1u << 9);
    std::uint32_t happened = 0;
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_STICKY_8, 11, &happened, 0), MVK_ST_OK);
    EXPECT_EQ(happened, 1u);
    EXPECT_EQ(events.read(0, 4), 1u << 8 | 1u << 9);
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_STICKY_8, 11, &happened, 1), MVK_ST_OK);
    // Taking one event writes 1 to bit 8 and 0 to bit 9, so the other event isn't cleared with it.
    EXPECT_EQ(events.read(0, 4), 1u << 8);

    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_STICKY_9, 11, &happened, 1), MVK_ST_OK);
    EXPECT_EQ(happened, 0u);
    EXPECT_EQ(events.read(0, 4), 1u << 8);
  });
}

TEST_F(PmgrTest, AResetLastsAsLongAsAsked) {
  run([] {
    // Looks 10 microseconds before the end, when bit 31 still has to be set.
    after(90, [] { EXPECT_EQ(registerAt(kDomain11) >> 31, 1u); });
    const std::uint64_t start = microseconds();
    EXPECT_EQ(MVK_dev_call(pmgr, MVK_PMGR_PULSE_RESET, 11, 100, 0), MVK_ST_OK);
    EXPECT_NEAR(microseconds() - start, 100, 10);
    EXPECT_EQ(registerAt(kDomain11) >> 31, 0u);
  });
}

}  // namespace
