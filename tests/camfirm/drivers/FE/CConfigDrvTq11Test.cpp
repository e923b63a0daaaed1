#include "camfirm/drivers/FE/CConfigDrvTq11.h"

#include "tests/camfirm/IspTest.h"

namespace {

using enum eDataDestination;
using Calls = std::vector<std::string>;

class CConfigDrvTq11Test : public IspTest {
 protected:
  static int note(void* name, std::uint32_t bits, eAispInterruptSource source) {
    calls.push_back(static_cast<const char*>(name) + (" " + std::to_string(Number(source))) + " " +
                    std::to_string(bits));
    return 0;
  }
  int listen(eAispInterruptSource source, const char* name) {
    return top->InterruptRegister(source, note, const_cast<char*>(name));
  }
  Calls raise(eAispInterruptSource source, std::uint32_t bits) {
    isp.top.raise(source, bits);
    KS_delay(0, 1);
    return std::exchange(calls, {});
  }

  inline static Calls calls;
};

TEST_F(CConfigDrvTq11Test, EverySourceReachesItsHandlersAndIsAcknowledged) {
  firmware([this] {
    for (std::uint32_t number = 0; number < std::size(sAispInterruptLine); ++number) {
      const eAispInterruptSource source{number};
      const sAispInterruptSourceRegs& registers = sAispInterruptLine[number];
      const std::string rest = " " + std::to_string(number) + " " + std::to_string(registers.mask);
      const int first = listen(source, "first"), second = listen(source, "second");
      top->Unmask(source);
      EXPECT_EQ(raise(source, ~0u), (Calls{"second" + rest, "first" + rest}));
      EXPECT_EQ(isp.top.word(registers.status) & registers.mask, 0u);
      write(kIspRegisterBase + registers.status, ~0u);
      top->InterruptUnregister(first);
      EXPECT_EQ(isp.top.word(registers.enable), registers.mask);
      top->InterruptUnregister(second);
      EXPECT_EQ(isp.top.word(registers.enable), 0u);
      top->Mask(source);
    }
  });
}

TEST_F(CConfigDrvTq11Test, MasksAreCountedAndASharedLineStaysOpenForItsOtherSource) {
  firmware([this] {
    const eAispInterruptSource in = SideBandInInterrupt(0), out = SideBandOutInterrupt(0);
    listen(out, "out");
    top->Mask(out);  // one too many
    for (const eAispInterruptSource source : {in, out, out}) top->Unmask(source);
    top->Mask(in);
    top->Mask(out);
    EXPECT_EQ(raise(out, 2), Calls{"out 7 2"});
    top->Mask(out);
    EXPECT_EQ(raise(out, 2), Calls{});
  });
}

TEST_F(CConfigDrvTq11Test, ASourceTakesSixteenHandlers) {
  firmware([this] {
    for (int n = 1; n <= 16; ++n) EXPECT_EQ(listen(eAispInterruptSource::SourceDone, ""), 57 << 8 | n);
    EXPECT_EQ(listen(eAispInterruptSource::SourceDone, ""), 0);
    for (int twice = 0; twice < 2; ++twice) top->InterruptUnregister(57 << 8 | 5);
    EXPECT_EQ(listen(eAispInterruptSource::SourceDone, ""), 57 << 8 | 5);
    EXPECT_EQ(listen(eAispInterruptSource::SourceDone, ""), 0);
  });
}

TEST_F(CConfigDrvTq11Test, TheGoWordKeepsItsDestinationsAndTheExtendedWordDoesNot) {
  firmware([this] {
    const eDataSource source = RawInputSource(1);
    std::vector<std::uint32_t> destinations;
    isp.top.onGo(source, [&](const camhw::TopLevel::Go& go) {
      EXPECT_EQ(go.bank, 1u);
      destinations.push_back(go.destinations);
    });
    isp.banks[1].word(0x7'C604) = 3;
    isp.banks[1].word(0x7'C180) = isp.banks[1].word(0x7'C184) = 9;
    for (const eDataDestination destination : {Stats1Alias, Stats0FrontEnd, RawScale1, MultiScaleAnalysis, Bes})
      top->DataDestinationConfig(source, destination, eRegisterBank::Bank1);
    EXPECT_EQ(top->SourceGo(source, eRegisterBank::Bank1), 0u);
    top->SourceGo(source, eRegisterBank::Bank1);
    top->DataDestinationConfig(source, None, eRegisterBank::Bank1);
    top->SourceGo(source, eRegisterBank::Bank1);
    EXPECT_EQ(destinations, (std::vector<std::uint32_t>{0x112'00B0, 0xB0, 0}));
    EXPECT_EQ(isp.banks[1].word(0x7'C180), 9u);  // only the companding state of the coming job is cleared
    EXPECT_EQ(isp.banks[1].word(0x7'C184), 0u);
  });
}

TEST_F(CConfigDrvTq11Test, InputsAreSelectedBySourceOrByRequest) {
  firmware([this] {
    const struct {
      std::uint32_t source;
      eDataDestination destination;
      std::uint32_t offset, input;
    } bySource[] = {{14, Stats0FrontEnd, 0x318, 9}, {21, Stats1FrontEnd, 0x320, 7}, {22, Stats1FrontEnd, 0x320, 0},
                    {23, RawScale0, 0x30C, 4},      {23, RawScale1, 0x310, 5},      {34, Bes, 0x5E0, 0x1A},
                    {38, Bes, 0x5E0, 0x1C},         {39, Bes, 0x5E0, 0x1B},         {17, Bes, 0x5E0, 0}};
    for (const auto& c : bySource) {
      top->DataDestinationConfig(eDataSource{c.source}, c.destination, eRegisterBank::Bank0);
      EXPECT_EQ(isp.top.word(c.offset), c.input) << c.source;
    }
    const struct {
      std::uint32_t asked;
      eDataDestination destination;
      std::uint32_t offset, input;
    } byRequest[] = {{8, SensorOutputDestination(3), 0x308, 8},
                     {9, SensorOutputDestination(3), 0x308, 0},
                     {12, Stats1Alias, 0x320, 12},
                     {41, Stats0BackEnd, 0x31C, 41},
                     {105, Stats0BackEnd, 0x31C, 0}};
    for (const auto& c : byRequest) {
      top->InSel(eInSel{c.asked}, c.destination);
      EXPECT_EQ(isp.top.word(c.offset), c.input) << c.asked;
    }
  });
}

TEST_F(CConfigDrvTq11Test, ChipWideControlsKeepTheBitsAroundTheirFields) {
  for (const std::uint32_t offset : {0x2A'5400, 0x17'0004}) write(kIspRegisterBase + offset, ~0u);
  machine.bus.attach(kIspRegisterBase + IspTopLevel::kBusyDestinations, 4, recorder);
  recorder.write(0, 4, 0x100);
  firmware([this] {
    top->SispBWROverride(false, 0x85, true, 3);
    top->BEIFConfig(2, 2, 0, 1, 0);
    top->SIFLatencyToleranceFactorSet(2, 32);
    isp.top.raise(IspTopLevel::kAxiBackEndError, 6);
    EXPECT_EQ(top->AXIRBEError(), 6u);
    EXPECT_EQ(top->AXIWBEError(), 0u);
    EXPECT_EQ(top->CheckProcessingDestinations(3), 1);
    recorder.write(0, 4, 0x20F);
    EXPECT_EQ(top->CheckProcessingDestinations(3), 0);
  });
  EXPECT_EQ(read(kIspRegisterBase + 0x2A'5400), 0xFF83'7F85u);
  EXPECT_EQ(read(kIspRegisterBase + 0x17'0004), 0xFFFF'FDEFu);
  EXPECT_EQ(read(kIspRegisterBase + 0x8010 + 2 * 116), 0x8000u);
}

}  // namespace
