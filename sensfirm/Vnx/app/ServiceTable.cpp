#include "sensfirm/Vnx/app/ServiceTable.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/endpoint/HostEndpoints.h"
#include "sensfirm/kernel/MVK_tag.h"

namespace {
constexpr std::uint32_t kHub = VNX_SERVICE_INFRASTRUCTURE;
}

// Services are built, started and numbered in this order. A row without one is dropped at start.
[[gnu::section(".vnx.service"), gnu::used]] VnxServiceRow _vnx_service[] = {
    {.name = "VnxApp", .flags = kHub, .service = Services::application()},

    {.name = "wakehint", .service = Services::wakeHint()},

    {.name = "accel", .service = Services::accelerometer()},
    {.name = "gyro", .service = Services::gyroscope()},

    {.name = "profile", .flags = kHub, .service = Services::profile()},
    {.name = "systick", .flags = kHub, .service = Services::systick()},

    {.name = "xwq-smart-cover", .service = Services::smartCover()},

    {.name = "wexolcontrol", .flags = kHub, .service = Services::motionLinkControl()},
    {.name = "wexol", .flags = kHub, .service = Services::motionLink()},
    {.name = "isptolvin", .flags = kHub, .service = Services::faceModuleLink()},
    {.name = "ispcontrol", .flags = kHub, .service = Services::cameraControlLink()},
    {.name = "zemra", .flags = kHub, .service = Services::floodModule()},
    {.name = "smc-control", .flags = kHub, .service = Services::systemManagementControl()},
    {.name = "smc", .flags = kHub, .service = Services::systemManagementLink()},

    {.name = "i2c", .flags = kHub, .service = Services::i2c()},

    {.name = "baseband", .flags = kHub, .service = Services::baseband()},

    {.name = "bmi262", .flags = VNX_SERVICE_LOCAL, .service = Services::imu()},

    {.name = "compass", .service = Services::firstCompass()},
    {.name = "compass", .service = Services::secondCompass()},
    {.name = "pressure", .service = Services::firstPressure()},
    {.name = "pressure", .service = Services::secondPressure(), .tag = MVK_tag("Prs0")},
    {.name = "pressure", .service = Services::thirdPressure()},

    {.name = "devmotion6", .service = Services::deviceMotion6()},
    {.name = "qvma", .service = Services::qvma()},
    {.name = "gesture", .service = Services::gesture()},
    {.name = "orientation", .service = Services::orientation()},
    {.name = "devmotion", .service = Services::deviceMotion()},
    {.name = "devmotion10", .service = Services::deviceMotion10()},

    {.name = "xwq-voicetrigger", .flags = kHub, .service = Services::voiceTrigger()},
    {.name = "xwq-audio", .flags = kHub, .service = Services::audio()},

    {.name = "prox", .service = Services::proximity()},

    {.name = "als", .service = Services::ambientLight()},

    {.name = "ttw", .service = Services::touch()},
};

static HostEndpoints endpoints;

std::span<VnxServiceRow> Vnx_service_table() { return _vnx_service; }
