#pragma once

class VnxService;

// The services of the table, which first calls these, in its order. Each has one static object, built at the first
// call, and its function stands with its class.
namespace Services {

VnxService* application();
VnxService* wakeHint();
VnxService* accelerometer();
VnxService* gyroscope();
VnxService* profile();
VnxService* systick();
VnxService* smartCover();
VnxService* motionLinkControl();
VnxService* motionLink();
VnxService* faceModuleLink();
VnxService* cameraControlLink();
VnxService* floodModule();
VnxService* systemManagementControl();
VnxService* systemManagementLink();
VnxService* i2c();
VnxService* baseband();
VnxService* imu();
VnxService* firstCompass();
VnxService* secondCompass();
VnxService* firstPressure();
VnxService* secondPressure();
VnxService* thirdPressure();
VnxService* deviceMotion6();
VnxService* qvma();
VnxService* gesture();
VnxService* orientation();
VnxService* deviceMotion();
VnxService* deviceMotion10();
VnxService* voiceTrigger();
VnxService* audio();
VnxService* proximity();
VnxService* ambientLight();
VnxService* touch();

}  // namespace Services
