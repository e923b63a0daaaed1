#pragma once

#include <cstddef>
#include <cstdint>

// What the camera firmware and the neural-engine coprocessor exchange as payloads of media-bus buffer messages. The
// first buffer of every message is the program's slot. A reply is the request with another code.

enum eOzulCommand : std::uint16_t {
  OZUL_GET_DESCRIPTION,
  OZUL_LOAD_PROGRAM,
  OZUL_UNLOAD_PROGRAM,
  OZUL_CALL_PROCEDURE,
  OZUL_DESCRIPTION_READY,
  OZUL_PROGRAM_LOADED,
  OZUL_PROGRAM_UNLOADED,
  OZUL_PROCEDURE_DONE,
};

enum eOzulProgram : std::uint16_t {
  OZUL_PROGRAM_IR_FACES = 0,
  OZUL_PROGRAM_ATTENTION = 2,
  OZUL_PROGRAM_LANDMARKS = 3,
  OZUL_PROGRAM_DETECTOR = 4,
  OZUL_PROGRAM_EXEMPLAR = 5,
  OZUL_PROGRAM_CORRELATION = 6,
  OZUL_PROGRAM_ATTRIBUTES = 7,
  OZUL_PROGRAM_OBJECTS = 8,
  OZUL_PROGRAMS = 16,
};

namespace kOzulModelContracts {
// The contract version that each built-in program must report.
inline constexpr std::uint32_t versions[OZUL_PROGRAMS] = {
    0x020d0000, 0,          0x020a0000, 0x010a0000, 0x01070002, 0x01020000, 0x01020000, 0x01010703,
    0x01020000, 0x01080700, 0x01030700, 0x01030700, 0x01010703, 0x01040000, 0x01010500, 0};
}  // namespace kOzulModelContracts

struct sOzulMessage {
  static constexpr std::uint32_t kRequestBytes = 48;  // All but procedure calls end before `completion`.

  std::uint16_t reserved0 = 0;
  eOzulCommand command = {};
  std::uint32_t clientTag = 0;
  std::uint32_t length = 0;
  std::uint32_t reserved12[7] = {};
  std::uint32_t programId = 0;
  std::uint16_t frameTag = 0;  // This and the next are the caller's, and come back unchanged.
  std::uint16_t contextIndex = 0;
  std::uint64_t completion = 0;  // Filled in by the coprocessor.
  std::uint32_t procedure = 0;   // Programs that take batches have a procedure for each batch size.
  std::uint32_t reserved60 = 0;
};
static_assert(sizeof(sOzulMessage) == 64 && offsetof(sOzulMessage, programId) == 40);

enum eOzulBufferType : std::uint32_t { OZUL_BUFFER_INPUT, OZUL_BUFFER_OUTPUT, OZUL_BUFFER_SHARED };

struct sOzulProgramDescription {
  static constexpr std::uint32_t kBuffersMax = 64;
  struct Buffer {
    std::uint32_t reserved0[2];
    eOzulBufferType type;
    std::uint32_t reserved12[2];
    std::uint32_t size;
    std::uint32_t reserved24[4];
  };

  std::uint32_t bufferCount;
  std::uint32_t reserved4;
  Buffer buffers[kBuffersMax];
  std::uint32_t contractVersion;
  std::uint8_t reserved2572[132];
};
static_assert(sizeof(sOzulProgramDescription) == 2704 && offsetof(sOzulProgramDescription, contractVersion) == 2568);

struct sOzulProgramContext {
  std::uint64_t handle;
  std::uint8_t opaque[128];
};

struct sOzulProgramSlot {
  sOzulProgramDescription description;
  sOzulProgramContext context;
};
static_assert(sizeof(sOzulProgramSlot) == 2840);
