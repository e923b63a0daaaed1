/*
 * Drives ServicePhases through whole start-ups with fake services and endpoints, and checks who is
 * called, in what order and who is left out. The fakes append a short mark for each call to the
 * one string heard, so a single comparison covers the order across all of them. Since whole texts
 * are compared, heard has to be empty when a run begins. start() takes the table through init,
 * probe and start, attachEndpoints() may follow, and finish() brings ready and announce.
 */
#include "sensfirm/Vnx/app/ServicePhases.h"

#include <utility>

#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

std::string heard;  // by all services, in order

// A service that offers a fixed score when probed and can be told to fail at one step, named by
// the letter that step logs.
struct Service : VnxService {
  explicit Service(char letter, std::uint32_t ownScore = 100, char failingStep = 0)
      : name(letter), score(ownScore), fails(failingStep) {}

  // Logs before it decides, so the failing step still shows up: with fails 'p', service b leaves
  // "pb " and then returns the error.
  VnxStatus hear(char step) {
    heard += {step, name, ' '};
    return step == fails ? VNX_ST_ERROR : VNX_ST_OK;
  }
  VnxStatus init(RunLoop*) override { return hear('i'); }
  VnxStatus probe(RunLoop*, std::uint32_t* result) override {
    *result = score;
    return hear('p');
  }
  VnxStatus start(RunLoop*) override { return hear('s'); }
  void ready(RunLoop*) override { hear('r'); }
  void announce(RunLoop*) override { hear('a'); }
  void endpointEvent(HostEndpoint* endpoint, std::uint32_t, MVK_argument) override {
    heard += std::string("e") + name + "@" + endpoint->name + ' ';
  }

  char name;
  std::uint32_t score;
  char fails;
};

// Joins the names without a separator, in list order, so the result shows order as well as
// membership.
std::string registered() {
  std::string names;
  for (const VnxServiceRow* row : Vnx_registered_services) names += row->name;
  return names;
}

class ServicePhasesTest : public HubTest {};

TEST_F(ServicePhasesTest, OnlyTheBestOfANameStart) {
  // Rows with the same name compete by their probe scores, and a tie lets all the best ones start:
  // 100, 120, 110 starts b alone, while 100, 100, 90 starts a and b. The row "other" has no rival,
  // so its score of 1 is enough.
  const std::pair<std::array<std::uint32_t, 3>, const char*> cases[] = {
      {{100, 120, 110}, "sb "}, {{100, 100, 90}, "sa sb "}, {{100, 100, 100}, "sa sb sc "}};
  for (const auto& row : cases) {
    run([&row] {
      const auto& [scores, started] = row;
      Service a('a', scores[0]), b('b', scores[1]), c('c', scores[2]), other('o', 1);
      VnxServiceRow table[] = {{.name = "pressure", .service = &a},
                               {.name = "pressure", .service = &b},
                               {.name = "pressure", .service = &c},
                               {.name = "other", .service = &other}};
      ServicePhases(nullptr).start(table);
      EXPECT_EQ(heard, std::string("ia ib ic io pa pb pc po ") + started + "so ");
    });
  }
}

TEST_F(ServicePhasesTest, AFailedServiceHearsNothingMore) {
  run([] {
    // Each of the first three drops out one step later than the one before: a is not probed, b is
    // not started, and c hears neither ready nor announce.
    Service a('a', 100, 'i'), b('b', 100, 'p'), c('c', 100, 's'), d('d');
    VnxServiceRow table[] = {{.name = "a", .flags = VNX_SERVICE_INFRASTRUCTURE, .service = &a},
                             {.name = "b", .service = &b},
                             {.name = "missing"},
                             {.name = "c", .service = &c},
                             {.name = "d", .flags = VNX_SERVICE_INFRASTRUCTURE, .service = &d, .id = 5}};
    ServicePhases phases(nullptr);
    phases.start(table);
    phases.finish();
    EXPECT_EQ(heard, "ia ib ic id pb pc pd sc sd rd ad ");
    EXPECT_EQ(registered(), "d");
    EXPECT_EQ(table[4].flags, VNX_SERVICE_INFRASTRUCTURE | VNX_SERVICE_STARTED);
    // A row without an id gets 0x10000000 plus its place in the table, even if its service failed.
    // The row without a service counts as a place too, so "c" gets 0x10000003, while "d" keeps its
    // own 5.
    EXPECT_EQ(table[0].id, 0x10000000u);
    EXPECT_EQ(table[3].id, 0x10000003u);
    EXPECT_EQ(table[4].id, 5u);
  });
}

struct Endpoint : RecordingEndpoint {
  Endpoint(const char* endpointName, std::uint32_t endpointFlags = 0, Kind endpointKind = kHost)
      : RecordingEndpoint(endpointKind) {
    name = endpointName;
    flags = endpointFlags;
  }
  void open() override { heard += std::string("open-") + name + ' '; }
  void attach(RunLoop*) override { heard += "attached "; }
  void start(RunLoop*) override { heard += "started "; }
  // Goes to bound and not to heard, so bindings can be checked apart from the order of calls.
  void bind(VnxServiceRow* row, std::uint32_t key) override {
    bound += std::string(row->name) + '=' + std::to_string(key) + ' ';
  }
  std::string bound;
};

TEST_F(ServicePhasesTest, EndpointsServeTheirServices) {
  run([] {
    Endpoint misc("misc"), accel("accel", HostEndpoint::kStartsWithoutPeer);
    Endpoint link("wexol", HostEndpoint::kStartedByService, HostEndpoint::kCameraFirmware);
    Service a('a'), g('g'), l('l'), c('c'), w('w');
    VnxServiceRow table[] = {
        {.name = "VnxApp", .flags = VNX_SERVICE_INFRASTRUCTURE, .service = &a},
        {.name = "accel", .service = &g, .id = 7},
        {.name = "wexol", .flags = VNX_SERVICE_INFRASTRUCTURE, .service = &w, .id = 8},
        {.name = "misc", .flags = VNX_SERVICE_LOCAL, .service = &l},
        {.name = "i2c", .service = &c},
    };
    ServicePhases phases(nullptr);
    phases.start(table);
    // Ordinary services register ahead of infrastructure ones, and each group keeps the order of
    // the table.
    EXPECT_EQ(registered(), "accelmisci2cVnxAppwexol");
    // Drops the marks of init, probe and start, so that the next comparison begins with the
    // opening of the endpoints.
    heard.clear();
    phases.attachEndpoints();
    phases.finish();
    EXPECT_EQ(heard,
              "open-wexol open-accel open-misc ew@wexol eg@accel started ec@misc ea@misc attached "
              "rg rl rc ra rw ag ac aa aw ");
    // accel and wexol go to the endpoints of their own names, with the row ids 7 and 8 as keys.
    // i2c and VnxApp have no such endpoint and land on misc, and the local row called misc is not
    // bound at all.
    EXPECT_EQ(misc.bound, "i2c=2 VnxApp=0 ");
    EXPECT_EQ(accel.bound, "accel=7 ");
    EXPECT_EQ(link.bound, "wexol=8 ");
  });
}

}  // namespace
