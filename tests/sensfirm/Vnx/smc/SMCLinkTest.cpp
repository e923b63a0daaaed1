/*
 * Tests the link to the system management controller from both ends: the firmware's services are
 * called through their rows, while a LinkPeer plays the controller over shared rings and an
 * interrupt line. A test starts the services and the endpoint, sets the place of the rings,
 * enables the link and lets the peer report 233, after which waiting requests go out one at a
 * time. Completed requests are noted in results and the controller's notices in the heard lists of
 * two neighbours, so that outcomes can be compared as plain strings.
 */
#include "sensfirm/Vnx/smc/SMCLink.h"

#include <cstring>

#include "sensfirm/Vnx/app/ServicePhases.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/endpoint/HostEndpoints.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/smc/SMCControl.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "standins/senshost/LinkPeer.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using namespace std::string_literals;
using Packet = senshost::HubPacket;

std::string u32(std::uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

class SMCLinkTest : public HubTest {
 protected:
  // Stands for the services that the controller's notices concern.
  struct Neighbour : VnxService {
    // A property is noted as its key and its raw data, such as "213 FIRST678", so one comparison
    // covers order, key and contents.
    VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void*) override {
      heard.push_back(std::to_string(key) + " " + std::string(static_cast<const char*>(data), length));
      return VNX_ST_OK;
    }
    void broadcast(std::uint32_t event, MVK_argument, MVK_argument, MVK_argument, void*) override {
      heard.push_back("event " + std::to_string(event));
    }
    std::vector<std::string> heard;
  };
  static inline Neighbour compass;
  static inline Neighbour motionLibrary;
  static inline VnxServiceRow rows[] = {{.name = "smc-control", .service = Services::systemManagementControl()},
                                        {.name = "smc", .service = Services::systemManagementLink()},
                                        {.name = "compass", .service = &compass},
                                        {.name = "qvma", .service = &motionLibrary}};
  // These are indexes into rows, so its first two entries must keep their places.
  enum Row { kControl, kLink };
  static constexpr unsigned kLine = 60;

  static inline std::vector<std::string> results;  // of requests, by the letters that they were given
  static inline senshost::LinkPeer* controller;

  static void start() {
    static ServedEndpoint<InterruptSharedMemoryEndpoint> endpoint{HostEndpoint::kSystemManagementController, "smc",
                                                                  HostEndpoint::kStartedByService};
    ServicePhases phases(RunLoop::create("loop", nullptr, 1024, kMainPriority + 1));
    phases.start(rows);
    phases.attachEndpoints();
    phases.finish();
    // Static, because controller still points to the peer after start() has returned.
    static senshost::LinkPeer peer(host(), 0x2'3e43'0008, kLine);
    controller = &peer;
  }
  static void connect() {
    start();
    // The place must be set before the link is enabled; enabling it without a place gives
    // VNX_ST_ERROR.
    EXPECT_EQ(set(SMCControl::kPlace, controller->place(0)), VNX_ST_OK);
    EXPECT_EQ(set(SMCControl::kEnabled, "\1"), VNX_ST_OK);
  }

  static VnxStatus set(std::uint32_t key, const std::string& value) {
    return Vnx_service_set_property(&rows[kControl], key, value.data(), static_cast<std::uint32_t>(value.size()));
  }

  // The letter travels in the callback's context pointer as a plain number, which is never
  // followed as an address. A result is the letter, the status in hex and the returned data, so "a
  // 0 data" means that request a succeeded with four bytes.
  static SMCRequest makeRequest(char letter, bool isWrite, std::uint64_t length) {
    const auto completed = [](void* given, VnxStatus status, const void* data, std::uint32_t size) {
      char text[16];
      std::snprintf(text, sizeof text, "%c %x ", static_cast<char>(reinterpret_cast<std::uintptr_t>(given)), status);
      results.push_back(text + std::string(static_cast<const char*>(data), size));
    };
    SMCRequest request{completed,
                       reinterpret_cast<void*>(std::uintptr_t{static_cast<std::uint8_t>(letter)}),
                       MVK_tag("KeyA"),
                       isWrite,
                       {},
                       length};
    // The text is longer than the default length of 4, so a bare "DATA" in the expected messages
    // shows that the rest isn't sent.
    std::memcpy(request.data, "DATADATA", sizeof request.data);
    return request;
  }
  // The last argument tells who asks: null stands for the firmware itself, and the link's endpoint
  // for another processor.
  static VnxStatus ask(char letter, bool isWrite = false, std::uint64_t length = 4, void* extra = nullptr) {
    const SMCRequest request = makeRequest(letter, isWrite, length);
    return Vnx_service_command(&rows[kLink], SMCLink::kRequest, &request, sizeof request, nullptr, nullptr, extra);
  }

  static void notify(std::uint16_t code, const std::string& payload = "") {
    controller->send({Packet::kReport, code, 0, payload});
    // Gives the firmware's threads time to handle the message before the caller looks at the
    // outcome.
    MVK_thread_sleep(100);
  }
  static void answer(const Packet& request, const std::string& payload) {
    // A response has the request's index, and the request's code with bit 7 set: 32 becomes 160.
    controller->send({Packet::kResponse, static_cast<std::uint16_t>(request.code | 0x80), request.index, payload});
    MVK_thread_sleep(100);
  }
};

TEST_F(SMCLinkTest, RequestsWaitForTheControllerAndGoOneByOne) {
  run([] {
    connect();
    // Four requests can wait. The fifth is completed at once with an error although the command
    // itself returns VNX_ST_OK, so its callback is what tells the outcome.
    for (const char letter : {'a', 'b', 'c', 'd', 'e'}) EXPECT_EQ(ask(letter, letter == 'b'), VNX_ST_OK);
    EXPECT_EQ(results, std::vector{"e e00002db "s});
    results.clear();
    // After 19 seconds the requests are still waiting and nothing has been sent. After 21 seconds
    // the link would have stopped the system, as another test shows.
    MVK_thread_sleep(19'000'000);
    EXPECT_FALSE(controller->receive());

    notify(233);
    EXPECT_EQ(compass.heard, std::vector{"event 10"s});
    const std::string key(u32(MVK_tag("KeyA")));
    // One answer for each waiting request: a read of 4 bytes, a bare success for the write, a
    // refusal, and a read that claims 5 bytes where 4 were asked for and sent, which must fail
    // too.
    const std::string answers[] = {"\0\0\4\0\0\0\0\0data"s, "\0"s, "\1"s, "\0\0\5\0\0\0\0\0data"s};
    for (const std::string& payload : answers) {
      const auto request = controller->receive();
      ASSERT_TRUE(request);
      EXPECT_EQ(request->kind, Packet::kRequest);
      EXPECT_EQ(request->code, 32);
      // payload refers into answers, so its address tells the round. The second round is 'b', the
      // one write, whose message starts with 0x11 and not 0x10.
      const bool isWrite = &payload == &answers[1];
      EXPECT_EQ(request->payload, (isWrite ? "\x11\0\4\0"s : "\x10\0\4\0"s) + key + "DATA");
      EXPECT_TRUE(controller->wasRung());
      // The next request must stay back until this one has been answered.
      EXPECT_FALSE(controller->receive());
      answer(*request, payload);
    }
    EXPECT_EQ(results, (std::vector{"a 0 data"s, "b 0 "s, "c e00002bc "s, "d e00002bc "s}));
  });
}

TEST_F(SMCLinkTest, ALateAnswerIsNotTheNextRequests) {
  run([] {
    connect();
    notify(233);
    ask('a');
    ask('b');
    const auto first = controller->receive();
    // By the end of both sleeps 'a' has failed for want of an answer and 'b' has been sent,
    // although the controller reported 233 in between.
    MVK_thread_sleep(300'000);
    notify(233);  // the controller has started anew
    MVK_thread_sleep(300'000);
    EXPECT_EQ(results, std::vector{"a e00002d6 "s});
    const auto second = controller->receive();
    ASSERT_TRUE(first && second);
    // This answer has the index of the request that was given up, so it must be dropped and not
    // complete 'b', which is waiting now. If the index were ignored, the last result would be "b 0
    // late".
    answer(*first, "\0\0\4\0\0\0\0\0late"s);
    answer(*second, "\0\0\4\0\0\0\0\0good"s);
    EXPECT_EQ(results.back(), "b 0 good");
  });
}

TEST_F(SMCLinkTest, WhatCameWhileTheProcessorSleptIsInTime) {
  run([] {
    connect();
    ask('a');
    ask('b');
    // With interrupts masked, the packet is sent and the clock passes the time limit before the
    // firmware can notice either. Both are pending when the guard ends, and the packet has to
    // count as in time: 21 seconds would otherwise stop the system, and 600 ms would fail the
    // request.
    const auto sleepAndGet = [](const Packet& packet, std::uint64_t us) {
      const MVK_interrupt_guard masked;
      controller->send(packet);
      machine().clock.advance(us * machine::Clock::kTicksPerMicrosecond);
    };
    sleepAndGet({Packet::kReport, 233, 0, ""}, 21'000'000);
    const auto request = controller->receive();
    ASSERT_TRUE(request);
    sleepAndGet({Packet::kResponse, 160, request->index, "\0\0\4\0\0\0\0\0data"s}, 600'000);
    EXPECT_EQ(results, std::vector{"a 0 data"s});
    EXPECT_TRUE(controller->receive());
  });
}

TEST_F(SMCLinkTest, AControllerThatNeverComesUpStopsTheSystem) {
  runToPanic("SMC-XWQ Link failed to be ready in time", [] {
    connect();
    ask('a');
    MVK_thread_sleep(21'000'000);
  });
}

TEST_F(SMCLinkTest, OtherProcessorsCantNameFunctions) {
  run([] {
    connect();
    notify(233);
    // A request holds the address of a function to call, so it may come only from within the
    // firmware. Naming an endpoint as the asker is enough to be refused.
    EXPECT_EQ(ask('a', false, 4, rows[kLink].service->endpoint()), VNX_ST_NOT_ALLOWED);
    EXPECT_EQ(ask('b', true, 9), VNX_ST_BAD_ARGUMENT);
    EXPECT_FALSE(controller->receive());
    const SMCRequest request = makeRequest('c', false, 4);
    // The same command sent in by the controller is refused as well. The reply holds just the
    // status, and the callback is never called.
    controller->send({Packet::kRequest, SMCLink::kRequest, 0,
                      u32(0) + std::string(reinterpret_cast<const char*>(&request), sizeof request)});
    MVK_thread_sleep(100);
    EXPECT_EQ(controller->receive()->payload, u32(VNX_ST_NOT_ALLOWED));
    EXPECT_TRUE(results.empty());
  });
}

TEST_F(SMCLinkTest, PinsAreKeys) {
  run([] {
    connect();
    notify(233);
    // Bit 8 of the level adds 2 to the value only if bit 0 is set: 0x101 gives 0x3000003, but
    // 0x100 gives the same as 0. Levels with other bits, such as 2 and 0x200, are refused.
    const struct {
      std::uint32_t level;
      std::uint32_t value;  // 0: refused
    } cases[] = {{1, 0x3000001}, {0x101, 0x3000003}, {0, 0x3000000}, {0x100, 0x3000000}, {0x200, 0}, {2, 0}};
    for (const auto& [level, value] : cases) {
      // The callback is a lambda without captures and can reach result only because that is
      // static. It is initialized once, so each round has to reset it.
      static VnxStatus result;
      result = VNX_ST_ERROR;
      SMCLink::writeGpio(
          13, level, [](void*, VnxStatus status, const void*, std::uint32_t) { result = status; }, nullptr);
      const auto request = controller->receive();
      ASSERT_EQ(request.has_value(), value != 0);
      if (request) {
        // The key ends in the pin's number as a hex digit, d for 13.
        EXPECT_EQ(request->payload, "\x11\0\4\0"s + u32(MVK_tag("gP0d")) + u32(value));
        answer(*request, "\0"s);
      }
      // A refused level must reach the callback too; otherwise result would still be VNX_ST_ERROR.
      EXPECT_EQ(result, value ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT);
    }
  });
}

TEST_F(SMCLinkTest, TheChargerConcernsCompassAndMotion) {
  run([] {
    connect();
    const std::string first = "FIRST678";
    const std::string second = "SECOND78";
    const std::string none(8, 0);
    // The byte after the two halves decides who hears what. With 1 the compass gets both halves,
    // with 2 it gets zeros in place of the first, and with 3 or no such byte nobody is told. The
    // motion library gets the whole payload whenever the compass gets anything.
    const struct {
      std::string payload;
      std::vector<std::string> heard;
    } cases[] = {{first + second + "\1", {"213 " + first, "218 " + second}},
                 {first + second + "\2", {"213 " + none, "218 " + second}},
                 {first + second + "\3", {}},
                 {first + second, {}}};
    for (const auto& [payload, heard] : cases) {
      compass.heard.clear();
      motionLibrary.heard.clear();
      notify(232, payload);
      EXPECT_EQ(compass.heard, heard);
      EXPECT_EQ(motionLibrary.heard, heard.empty() ? heard : std::vector{"214 " + payload});
    }
  });
}

TEST_F(SMCLinkTest, TheControllerMayGoOnWithItsPower) {
  run([] {
    connect();
    MVK_dev_control(&_mvk_gpio, MVK_DEV_INIT);
    MVK_dev_control(&_mvk_pmgr, MVK_DEV_INIT);
    // The domain starts in state 2, so that the 0 at the end must come from a notice.
    MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, 49, 2);
    const auto domain = [] {
      // None of the checks expects 7, so a call that fails to fill in the state is noticed.
      std::uint32_t state = 7;
      MVK_dev_call(&_mvk_pmgr, MVK_PMGR_GET_STATE, 49, &state);
      return state;
    };
    // The check at the top of each round sees what the notice before it did. Neither 2, 0, 0 nor
    // 3, 0, 1 changes the domain; 3, 0, 0 takes it to state 0. Each of the three gets the same
    // reply.
    for (const std::string& notice : {"\2\0\0"s, "\3\0\1"s, "\3\0\0"s}) {
      EXPECT_EQ(domain(), 2u);
      notify(236, notice);
      const auto reply = controller->receive();
      ASSERT_TRUE(reply);
      EXPECT_EQ(reply->code, 33);
      EXPECT_EQ(reply->payload, "\x11\0\0\0"s + u32(MVK_tag("okgo")));
    }
    EXPECT_EQ(domain(), 0u);
  });
}

TEST_F(SMCLinkTest, TheRingsMayBeTheFirmwares) {
  run([] {
    start();
    EXPECT_EQ(set(SMCControl::kEnabled, "\1"), VNX_ST_ERROR);
    std::string place(72, 0);
    std::uint32_t length = 72;
    // Asking for the place makes the firmware provide the rings itself. That works once: from then
    // on a second question and a place that brings its own rings are both refused.
    ASSERT_EQ(Vnx_service_get_property(&rows[kControl], SMCControl::kPlace, place.data(), &length), VNX_ST_OK);
    EXPECT_EQ(place.substr(32, 4), u32(2048));
    EXPECT_EQ(place.substr(64, 4), u32(2048));
    std::string again(72, 0);
    EXPECT_EQ(Vnx_service_get_property(&rows[kControl], SMCControl::kPlace, again.data(), &length), VNX_ST_ERROR);
    EXPECT_EQ(set(SMCControl::kPlace, controller->place(0)), VNX_ST_ERROR);
    // With zeros where the firmware's answer had 2048, the place no longer brings rings. It is
    // accepted then, and the link can be enabled.
    const std::string onlyLines = controller->place(0).replace(32, 4, u32(0)).replace(64, 4, u32(0));
    EXPECT_EQ(set(SMCControl::kPlace, onlyLines), VNX_ST_OK);
    EXPECT_EQ(set(SMCControl::kEnabled, "\1"), VNX_ST_OK);

    std::uint64_t address;
    // The address of the ring that the firmware reads is at byte 56 of its answer. The peer works
    // on rings of its own, so the test writes the report there itself and raises the interrupt by
    // hand.
    std::memcpy(&address, &place[56], sizeof address);
    senshost::SharedRing requests(reinterpret_cast<std::uint8_t*>(address));
    requests.write({0, 0, Packet{Packet::kReport, 233, 0, ""}.encode()});
    host().chip.interrupts.raise(MVK_peripheral_interrupt(kLine));
    MVK_thread_sleep(100);
    EXPECT_EQ(compass.heard, std::vector{"event 10"s});
  });
}

}  // namespace
