/*
 * Runs operation lists, the resizing pipes and the engine agent against a simulated engine that
 * finishes a source as soon as it is started. The fixture records the sources started and, for key
 * detection, reports as many points as the picture is wide, so a result tells which configuration
 * produced it. Small builders lay out the operation and action lists that the runner takes. Some
 * tests call the runner or a pipe directly; others feed buffers to an agent, let it settle, and
 * check the messages it sends back.
 */
#include "camfirm/IspEngine/Tq11/CIspOperationCvPipeTq11.h"
#include "camfirm/IspEngine/Tq11/CIspOperationVisPipeTq11.h"
#include "camfirm/IspEngine/agent/CIspEngineAgentBesTq11.h"
#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"
#include "camfirm/IspEngine/agent/COperationListRunner.h"
#include "camfirm/bases/GeneralProcess.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "standins/camhw/isp/DmaPort.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using Go = camhw::TopLevel::Go;
using KeyOperation = CIspOperationResKeyTq11;

// With this bit set, the rest of an action's operation number is a position in the request's own
// definition list, counted from 0. Without it the number is an identifier, which may come from an
// earlier request.
constexpr std::uint32_t kLocal = 1u << 31;
constexpr std::uint32_t kKeyInputSize = 0x6'4000, kKeyPointCount = 0x6'40fc, kKeyCellCounts = 0x6'4098;

class EngineOperations : public EngineTest {
 protected:
  EngineOperations() {
    createEngine();
    for (std::uint32_t source = kFirstEngineSource; source < kDataSources; ++source) {
      // The handler has to finish the source itself, or an operation waiting for its end would not
      // return. The detector's counts are written before that, so they are in place when the
      // operation collects its result.
      isp.top.onGo(eDataSource{source}, [this](const Go& go) {
        started.push_back(go.source);
        if (go.source == eDataSource::KeyDetection) detect(camhw::Bank(machine, go.bank));
        // The port is looked at when the pipe starts, while the bank holds what the operation has
        // set up.
        if (go.source == eDataSource::CvPipe1)
          cvInput.emplace(camhw::Bank(machine, go.bank), 0x7'8310, camhw::ImagePort::kRead);
        isp.top.finish(go.source);
      });
    }
  }

  // The detector finds as many points as the picture is wide, and 5 of them in the second cell of the first row.
  static void detect(const camhw::Bank& bank) {
    // Only the low half of the size register is the width, and the mask drops the rest: a picture
    // 48 wide gives 48 points.
    bank.write(kKeyPointCount, bank[kKeyInputSize] & 0xffff);
    bank.write(kKeyCellCounts + 4, 5);
  }

  std::vector<eDataSource> started;
  std::optional<camhw::ImagePort> cvInput;  // of the second pipe
};

// Lays out a list as a count, offsets from the list's own start, and the entries. It adds no
// pointers of its own, so its offsets stay right when it is copied into a buffer. There is room
// for at most three entries. The byte view refers to the list itself, so the list must outlive it;
// a temporary lasts until the call that takes it has returned.
template <typename Entry>
struct List {
  explicit List(std::initializer_list<Entry> all) {
    for (const Entry& entry : all) {
      // Here count is still the index of the entry being placed; it grows only in the next
      // statement.
      offsets[count] = static_cast<std::uint32_t>(offsetof(List, entries) + count * sizeof(Entry));
      entries[count++] = entry;
    }
  }
  operator HostBytes() const { return {this, sizeof *this}; }

  std::uint32_t count = 0;
  std::uint32_t offsets[3] = {};
  Entry entries[3] = {};
};

struct Definition {
  sOperationEntry head;
  KeyOperation::Config config;
};

// The buffer descriptions follow the head directly, and its bufferCount tells how many there are.
struct Action {
  sActionEntry head;
  sActionBuffer buffers[KeyOperation::kSlots];
};

// The width doubles as a mark: the detector hands it back as the number of points, so a test can
// see which definition an action ran.
Definition definition(std::uint32_t identifier, std::uint32_t width) {
  Definition entry = {{identifier, KeyOperation::kResizeAndKey, {}}, {}};
  entry.config.width = width;
  entry.config.height = 16;
  return entry;
}

// It reads a small picture at the start of the buffer, and leaves its results at `resultOffset`.
Action action(std::uint32_t operation, std::uint32_t resultOffset) {
  Action entry = {};
  entry.head.operation = operation;
  entry.head.bufferCount = KeyOperation::kSlots;
  // Reference 0 names a real buffer, so a slot left at zero would point at the picture. Unused
  // slots therefore need kNoBuffer.
  for (sActionBuffer& buffer : entry.buffers) buffer.reference = sActionBuffer::kNoBuffer;
  entry.buffers[0] = {0, 0, 64, 16, 64, 8, {}};
  entry.buffers[KeyOperation::kResultSlot] = {0, resultOffset, 0, 0, 0, 0, {}};
  return entry;
}

// Gives the runner a single buffer, under index 0. Any other reference gets an empty description
// rather than no value, because an unused slot of an action is not an error.
struct OneBuffer : COperationListRunner::BufferSource {
  std::optional<sCIspBuffer> Describe(const sActionBuffer& reference, std::uint32_t,
                                      std::uint32_t slot) const override {
    return reference.Index() == 0 ? reference.PartOf(HostBytes(buffer.Get()), slot) : sCIspBuffer{};
  }
  KeyOperation::Results resultAt(std::uint32_t offset) const {
    return *HostBytes(buffer.Get()).Read<KeyOperation::Results>(offset);
  }

  // The pool comes before the buffer because the buffer is taken from it, and members are
  // destroyed in reverse, so the buffer is released first.
  rig::Pool pool{1, 4096};
  CBufferRef buffer = pool.take();
};

TEST_F(EngineOperations, EachActionRunsItsOwnOperationAndGlobalOnesOutliveTheirRequest) {
  for (const bool dualBank : {false, true}) {
    firmware([&] {
      const OneBuffer memory;
      // A new runner for each round keeps identifier 7 of the first round from answering in the
      // second.
      auto runner = std::make_unique<COperationListRunner>(board, "Test");
      const COperationListRunner::Options options{.dualBank = dualBank, .threshold = {}};
      ASSERT_EQ(runner->Open("Client"), 0);

      EXPECT_EQ(runner->Run(List{definition(7, 48), definition(sOperationEntry::kNoIdentifier, 32)},
                            List{action(kLocal | 1, 1024), action(7, 1280)}, memory, options),
                0);
      // This request defines nothing, so identifier 7 has to be found from the request before. Its
      // result goes to 1536, clear of the two earlier ones.
      EXPECT_EQ(runner->Run({}, List{action(7, 1536)}, memory, options), 0);

      EXPECT_EQ(memory.resultAt(1024).keyPoints, 32u);
      EXPECT_EQ(memory.resultAt(1280).keyPoints, 48u);
      EXPECT_EQ(memory.resultAt(1536).keyPoints, 48u);
      // The detector put 5 into cell 1 of its row-by-row counts, which is column 1, row 0. Finding
      // it at index 5 means that a column has five cells: 1 * 5 + 0.
      EXPECT_EQ(memory.resultAt(1536).perCell[5], 5u) << "cells are reported column by column";
    });
  }
}

TEST_F(EngineOperations, AFrameGetsItsOwnTablesBackAfterAnOperation) {
  constexpr std::uint32_t kResponses = 122;  // the detector's table
  firmware([&] {
    CIspHWRegConfigTq11 frame("frame", nullptr, 0, false);
    std::uint8_t responses[] = {70, 77};
    frame.AccessTable(kResponses, responses, std::size(responses), 0, 0, true);
    // Commits the frame's key detection section to bank 0 and returns entry 1 of the table found
    // there, which is 77 if the bank holds the frame's own table.
    const auto committed = [&] {
      CIspHWRegConfigTq11::Bank(0).CopySectionFrom(&frame, IspSection::KeyDetection, kCopyWhole);
      return isp.banks[0].table(kResponses)[1];
    };
    EXPECT_EQ(committed(), 77u);

    const OneBuffer memory;
    auto runner = std::make_unique<COperationListRunner>(board, "Test");
    ASSERT_EQ(runner->Open("Client"), 0);
    Definition other = definition(7, 48);
    other.config.table[1] = 5;
    ASSERT_EQ(runner->Run(List{other}, List{action(7, 1024)}, memory, {}), 0);
    // Without this check the next one would prove little: the operation must really have replaced
    // the table in the bank. The frame has not changed since its first commit, yet committing it
    // again has to bring 77 back.
    EXPECT_EQ(isp.banks[0].table(kResponses)[1], 5u);
    EXPECT_EQ(committed(), 77u);
  });
}

TEST_F(EngineOperations, EveryIdentifierKeepsItsOperation) {
  firmware([&] {
    const OneBuffer memory;
    auto runner = std::make_unique<COperationListRunner>(board, "Test");
    ASSERT_EQ(runner->Open("Client"), 0);
    // Each request only defines an operation and runs no action. The width of 64 + id keeps them
    // apart, so identifier 0 must later give 64 points and identifier 255 must give 319.
    for (std::uint32_t id = 0; id < 256; ++id)
      ASSERT_EQ(runner->Run(List{definition(id, 64 + id)}, {}, memory, {}), 0) << id;
    EXPECT_EQ(runner->Run({}, List{action(0, 1024), action(255, 1280)}, memory, {}), 0);
    EXPECT_EQ(memory.resultAt(1024).keyPoints, 64u);
    EXPECT_EQ(memory.resultAt(1280).keyPoints, 319u);
  });
}

TEST_F(EngineOperations, AFaultyListStartsNothing) {
  firmware([&] {
    const OneBuffer memory;
    auto runner = std::make_unique<COperationListRunner>(board, "Test");
    ASSERT_EQ(runner->Open("Client"), 0);
    Action tooManyBuffers = action(7, 1024);
    tooManyBuffers.head.bufferCount = 8;

    // In turn: an identifier that was not defined, one above 255, a position past the end of the
    // one-entry list, a result with only 96 of the buffer's 4096 bytes left for it, and a buffer
    // count of 8. The definition beside them is valid, so the failure comes from the action.
    for (const Action& faulty :
         {action(8, 1024), action(256, 1024), action(kLocal | 2, 1024), action(7, 4000), tooManyBuffers})
      EXPECT_EQ(runner->Run(List{definition(7, 48)}, List{faulty}, memory, {}), kFailed);
    EXPECT_EQ(runner->Run(List{definition(256, 48)}, {}, memory, {}), kFailed);
  });
  EXPECT_TRUE(started.empty());
}

TEST_F(EngineOperations, TheResizingPipesRunToTheirEnd) {
  firmware([&] {
    rig::Pool pool{3, 8192};
    const CBufferRef program = pool.take(), input = pool.take(), output = pool.take();
    void* const memory = reinterpret_cast<void*>(program->address[0]);
    const sCIspBuffer from{input->address[0], 1, 64, 32, 64, 8}, to{output->address[0], 1, 32, 16, 64, 8};
    {
      // The inner scope ends the first operation and its resource before the second one uses the
      // same program memory.
      auto key = std::make_unique<CIspOperationVisPipeTq11::Key>();
      ResizeConfig resize;
      CIspOperationVisPipeTq11::getResizeConfig(resize, {64, 32, 32, 16, 0, 0, 64, 32});
      // The ratio has 16 fraction bits: 64 to 32 is a ratio of 2, stored as 2 << 16.
      EXPECT_EQ(resize.ratio[0], 2u << 16);
      CIspOperationVisPipeTq11::configRes(*key, resize, true);
      CIspOperationVisPipeTq11 grey("Grey", board, key.get(), memory, 8192);
      CIspOperationVisPipeTq11::RunTimeResource resource;
      ASSERT_EQ(resource.Acquire(), 0);
      EXPECT_EQ(grey.Operate(resource, from, to, nullptr), 0);
    }
    CIspOperationCvPipeTq11::Config config = {};
    // Pipe 1 is the second one, the only pipe whose input port the fixture keeps in cvInput.
    config.pipeId = 1;
    CIspOperationCvPipeTq11 colour("Colour", board, &config, memory, 8192);
    CIspOperationCvPipeTq11::RunTimeResource resource;
    ASSERT_EQ(resource.Acquire(), 0);
    EXPECT_EQ(colour.Operate(resource, {from, to}), 0);
    EXPECT_TRUE(cvInput->enabled);
    // The port's address is compared with the low 32 bits of the buffer's address.
    EXPECT_EQ(cvInput->address, static_cast<std::uint32_t>(input->address[0]));
  });
  EXPECT_EQ(started.size(), 2u);
}

TEST_F(EngineOperations, TheAgentScalesTilesUntilOneLeavesItsPictureAndReturnsTheRequest) {
  firmware([&] {
    AlgoMisc::CreateInstance();  // The board deletes it.
    rig::Pool pictures{2, 64 * 64, 64, 2}, records{1, sizeof(sMetaData)}, small{2, 1024};
    rig::Feed feed;
    rig::Tap tap;
    auto agent = std::make_unique<CIspEngineAgentTq11>("Agent", board, 20, 8, 1);
    agent->BindInput(0, 0, CISPENGINEAGENT_INPUT_STRIP, &feed);
    agent->BindOutput(0, 0, CISPENGINEAGENT_OUTPUT_FRAME, &tap);
    agent->Start();
    agent->ChannelStart(0);

    const CBufferRef input = pictures.take(), output = pictures.take(), meta = records.take(), answer = small.take();
    const CBufferRef parameters = small.take();
    struct Parameters {
      sStripParameters head;
      _sCBesWarpPicTileInfo table;
    }& request = *BufferRecord<Parameters>(parameters.Get());
    request.head.tilesOffset = offsetof(Parameters, table);
    // Each tile scales an area of 64 by 32 to 32 by 16. The third begins at row 48 and would end
    // at 48 + 32 = 80, beyond the picture's 64 rows, so only the first two start the engine.
    request.table = {3,
                     1,
                     0,
                     0,
                     {{{0, 0, 64, 32}, {0, 0, 32, 16}, 0, 0},
                      {{0, 32, 64, 32}, {0, 16, 32, 16}, 0, 0},
                      {{0, 48, 64, 32}, {0, 32, 32, 16}, 0, 0}}};
    BufferRecord<sMetaData>(meta.Get())->generalProcess.requestCount = 9;
    sFrameExtraInfo info{};
    info.kind = sFrameExtraInfo::kKindHostSettings;
    feed.send({input.Get(), output.Get(), parameters.Get(), meta.Get(), answer.Get()}, info);
    rig::settle();

    EXPECT_EQ(started, std::vector(2, eDataSource::BesInput));
    // The request comes back even though its last tile was not run, and the frame count takes the
    // 9 from requestCount.
    EXPECT_EQ(tap.next().value()[0], input.Get());
    std::uint32_t frames = 0;
    agent->StripProcessingFrameCntGet(&frames);
    EXPECT_EQ(frames, 9u);
    agent->ChannelStop(0, kWaitForever);
    agent->Stop();
  });
}

TEST_F(EngineOperations, TheAgentRunsTheHostsListsAndReturnsTheirBuffersInOrder) {
  constexpr std::size_t kImages = 7;
  firmware([&] {
    rig::Pool records{1, sizeof(sGeneralProcessInfo)}, lists{3, 4096}, pictures{kImages, 4096};
    rig::Feed feed;
    rig::Tap tap;
    auto agent = std::make_unique<CIspEngineAgentTq11>("Agent", board, 20, 8, 1);
    agent->BindInput(0, 0, CISPENGINEAGENT_INPUT_VISION, &feed);
    agent->BindOutput(0, 0, CISPENGINEAGENT_OUTPUT_FRAME, &tap);
    agent->Start();
    agent->ChannelStart(0);

    // The request stores bare pointers, so each buffer put into it gets a reference of its own
    // beside the one the test keeps.
    const auto given = [](CBuffer* buffer) {
      buffer->Retain();
      return buffer;
    };
    const CBufferRef record = records.take(), operations = lists.take(), actions = lists.take(), rest = lists.take();
    *BufferRecord<List<Definition>>(operations) = List{definition(3, 48)};
    *BufferRecord<List<Action>>(actions) = List{action(3, 1024)};
    auto& request = *BufferRecord<sGeneralProcessInfo>(record);
    request.outputCount = kImages;
    request.operations = given(operations);
    request.actions = given(actions);
    request.outputMetaData = given(rest);
    std::vector<CBufferRef> images;
    for (std::size_t i = 0; i < kImages; ++i) request.outputs[i] = given(images.emplace_back(pictures.take()));
    feed.send({record});
    rig::settle();

    // Takes the next message in turn, so the calls below also check the order: the lists come
    // first, then the images.
    const auto returned = [&] {
      const rig::Message message = tap.next().value();
      return std::vector<CBuffer*>(message.buffers.begin(), message.buffers.end());
    };
    EXPECT_EQ(returned(), (std::vector<CBuffer*>{operations, actions, rest}));
    EXPECT_EQ(returned(), std::vector<CBuffer*>(images.begin(), images.begin() + 5));
    // Images go back five to a message, so 7 make one full message and one with 2, its empty
    // places null.
    EXPECT_EQ(returned(), (std::vector<CBuffer*>{images[5], images[6], nullptr, nullptr, nullptr}));
    // The action's buffer reference 0 stands for the first output image here, so its result is
    // found there at offset 1024.
    EXPECT_EQ(HostBytes(images[0].Get()).Read<KeyOperation::Results>(1024)->keyPoints, 48u);
    agent->ChannelStop(0, kWaitForever);
    agent->Stop();
  });
}

}  // namespace
