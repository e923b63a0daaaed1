// The endpoints of this firmware: the kernel's, and from number 6 on those of the services.

#include "sensfirm/kernel/MVK_mbi.h"

const MVK_mbi_endpoint_row MVK_mbi_endpoints[] = {
    {MVK_ENDPOINT_MANAGEMENT, 8, "management"},
    {MVK_ENDPOINT_CRASHLOG, 8, "crashlog"},
    {MVK_ENDPOINT_SYSLOG, 32, "syslog"},
    {MVK_ENDPOINT_QUARNREPORTING, 8, "quarnreporting"},
    {6, 8, "misc"},
    {7, 8, "accel"},
    {8, 8, "gyro"},
    {9, 8, "compass"},
    {10, 8, "pressure"},
    {11, 8, "aggregate1"},
    {12, 8, "qvma"},
    {13, 8, "devmotion"},
    {14, 64, "xwq-audio"},
    {15, 8, "profile"},
    {16, 8, "prox"},
    {17, 8, "als"},
    {18, 8, "xwq-voicetrigger"},
    {19, 8, "aggregate2"},
    {20, 8, "log"},
    {21, 8, "ttw"},
    {22, 8, "devmotion6"},
    {23, 8, "devmotion10"},
    {0, 0, nullptr},
};
