#include "camfirm/filters/ozul/COzulClient.h"

#include "tests/camfirm/filters/NeuralEngineTest.h"

namespace {

class COzulClientTest : public WithNeuralEngine<IspTest> {};

TEST_F(COzulClientTest, AsksAgainForALostAnswerWhileAnotherProgramRuns) {
  constexpr std::uint32_t kTag = 1;
  static sOzulProgramContext context, otherContext;  // the fixture's tasks have small stacks
  bool isLoaded = false;
  std::function<void()> loader = [&] {
    while (client->LoadProgram(kTag, 0, OZUL_PROGRAM_LANDMARKS, &otherContext) != 0) KS_delay(0, 3);
    isLoaded = true;
    CTaskPool::instance->Terminate(0);
  };
  withClient([&] {
    const auto ignore = [](const sOzulIpcProgramCallParam*, std::uint32_t, void*) {};
    EXPECT_EQ(client->RegIpcSapCallBack(kTag, 0, ignore, this, nullptr), 0);
    EXPECT_EQ(client->LoadProgram(kTag, 0, OZUL_PROGRAM_ATTRIBUTES, &context), 0);

    const auto lost = engine.programs.extract(OZUL_PROGRAM_LANDMARKS);
    const auto entry = [] { (*static_cast<std::function<void()>*>(KS_inqtask_arg(0)))(); };
    CTaskPool::instance->Spawn("Loader", 59, 4096, entry, &loader, true);
    for (int i = 0; i < 10; ++i) {
      sOzulIpcProgramCallParam call{.count = 1,
                                    .message = {.length = sizeof call.message, .programId = OZUL_PROGRAM_ATTRIBUTES}};
      EXPECT_EQ(client->CallProcedure(kTag, 0, OZUL_PROGRAM_ATTRIBUTES, &call), 0);
      rig::settle(100);
      if (i == 0) engine.programs[OZUL_PROGRAM_LANDMARKS] = lost.mapped();
    }
    EXPECT_TRUE(isLoaded);
  });
}

}  // namespace
