/*
 * Starts the services behind the links to the camera firmware on a test's run loop and plays the
 * firmware's side of each link. runWithLinks brings the services up and hands over the main loop;
 * connect then sets up and opens one link and returns the peer through which a test sends and
 * receives packets. The other helpers go the way of the host, through a service row, while two
 * recording services keep what the links forward to them.
 */
#pragma once

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/app/ServicePhases.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/camera/Tolvin.h"
#include "sensfirm/Vnx/endpoint/HostEndpoints.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "standins/senshost/LinkPeer.h"
#include "tests/sensfirm/Vnx/HubTest.h"

// The links to the camera firmware, with that at their other ends, and the services that they use.
class CameraLinkTest : public HubTest {
 protected:
  using Packet = senshost::HubPacket;

  // Stands for a service that the links forward to: keeps what it gets, and answers with `answer`.
  struct Neighbour : VnxService {
    // The length brings the room and takes back the size, so a longer answer is cut to fit. The
    // code and the raw input go into one entry: command 32 with the input "read" is kept as "32
    // read".
    VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                             std::uint32_t* length) override {
      heard.push_back(std::to_string(code) + " " + std::string(static_cast<const char*>(input), inputLength));
      *length = static_cast<std::uint32_t>(answer.copy(static_cast<char*>(out), *length));
      return VNX_ST_OK;
    }
    void broadcast(std::uint32_t event, MVK_argument, MVK_argument, MVK_argument, void*) override {
      // Events share the list with the commands, so a test can check their order.
      heard.push_back("event " + std::to_string(event));
    }
    std::vector<std::string> heard;
    std::string answer;
  };

  static inline Neighbour i2c;
  static inline Neighbour proximity;
  // The Row values index this table, so both have to keep the same order. The names of the three
  // links are those that their endpoints are made with below.
  static inline VnxServiceRow rows[] = {{.name = "wexolcontrol", .service = Services::motionLinkControl()},
                                        {.name = "wexol", .service = Services::motionLink()},
                                        {.name = "isptolvin", .service = Services::faceModuleLink()},
                                        {.name = "ispcontrol", .service = Services::cameraControlLink()},
                                        {.name = "i2c", .service = &i2c},
                                        {.name = "prox", .service = &proximity},
                                        {.name = "qvma", .service = Services::qvma()}};
  enum Row { kControl, kMotion, kFaceModule, kCameraControl, kI2C, kProximity, kMotionLibrary };

  void runWithLinks(const std::function<void(RunLoop& main)>& body) {
    runWithRunLoop([&](RunLoop& main) {
      using Link = ServedEndpoint<InterruptSharedMemoryEndpoint>;
      constexpr std::uint32_t kFlags = HostEndpoint::kTransientMemory | HostEndpoint::kStartedByService;
      static Link motion{HostEndpoint::kCameraFirmware, "wexol", kFlags};
      static Link faceModule{HostEndpoint::kCameraFirmware, "isptolvin", kFlags};
      static Link cameraControl{HostEndpoint::kCameraFirmware, "ispcontrol", kFlags};
      ServicePhases phases(&main);
      phases.start(rows);
      phases.attachEndpoints();
      phases.finish();
      // By now the phases are done, so the body finds the services started and the endpoints
      // attached.
      body(main);
    });
  }

  static senshost::LinkPeer makePeer(unsigned line) { return {host(), 0x2'2b44'c010, line}; }

  // Built with a length, so u32(0) is four zero bytes and not an empty string.
  static std::string u32(std::uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

  // As the host does it.
  static VnxStatus set(std::uint32_t key, const std::string& value, Row row = kControl) {
    return Vnx_service_set_property(&rows[row], key, value.data(), static_cast<std::uint32_t>(value.size()));
  }
  // The value has eight bytes: the type of the link, then whether it's to be open.
  static VnxStatus open(Wexol::Type type, bool isOpen = true) { return set(Wexol::kOpen, u32(type) + u32(isOpen)); }
  // A link has to be set up before it can be opened. Each type gets a line of its own, 50 plus its
  // number.
  static senshost::LinkPeer connect(Wexol::Type type) {
    const senshost::LinkPeer peer = makePeer(50 + type);
    EXPECT_EQ(set(Wexol::kSetUp, peer.place(type)), VNX_ST_OK);
    EXPECT_EQ(open(type), VNX_ST_OK);
    return peer;
  }
  struct Answer {
    VnxStatus status;
    std::string data;
  };
  static Answer command(std::uint32_t code, const std::string& input, Row row = kControl) {
    std::string out(228, 0);
    // Holds the room on the way in and the size of the answer on the way back, to which the string
    // is then trimmed.
    auto length = static_cast<std::uint32_t>(out.size());
    const VnxStatus status = Vnx_service_command(&rows[row], code, input.data(),
                                                 static_cast<std::uint32_t>(input.size()), out.data(), &length);
    return {status, out.substr(0, length)};
  }
};
