/*
 * Gives the strings under which streams, groups and the device keep their properties, and those
 * that name entries in nested dictionaries. Property stores look keys up by exact text, case
 * included, so the side that writes and the side that reads should use the same constant: a
 * misspelt literal would compile and just name another entry. As inline constexpr variables they
 * can be included in many files and still have one definition.
 */
#pragma once

// Names that the capture stack gives to its ports, properties and the entries of dictionaries.

inline constexpr char kVexpaCapturePortType_BackFacingCamera[] = "BackFacingCamera";
// The port given to a stream's constructor becomes both its name and its PortType, so it also
// shows in what the World is asked, such as "BackFacingTelephotoCamera start".
inline constexpr char kVexpaCapturePortType_BackFacingTelephotoCamera[] = "BackFacingTelephotoCamera";
inline constexpr char kVexpaCapturePortType_BackFacingSuperWideCamera[] = "BackFacingSuperWideCamera";
inline constexpr char kVexpaCapturePortType_FrontFacingCamera[] = "FrontFacingCamera";
inline constexpr char kVexpaCapturePortType_FrontFacingInfraredCamera[] = "FrontFacingInfraredCamera";

// Of the device.
inline constexpr char kVexpaCaptureDeviceProperty_MultiCamConfiguration[] = "MultiCamConfiguration";
inline constexpr char kVexpaCaptureDeviceMultiCamConfigurationKey_ActiveSynchronizedStreamsGroups[] =
    "ActiveSynchronizedStreamsGroups";

// Of a synchronised group.
inline constexpr char kVexpaCaptureSynchronizedStreamsGroupProperty_ActiveStreams[] = "ActiveStreams";
// The group's constructor sets this to the first member itself, as an object, not to its port
// name.
inline constexpr char kVexpaCaptureSynchronizedStreamsGroupProperty_SynchronizationMaster[] = "SynchronizationMaster";
// Holds an array of key names; a new group lists one.
inline constexpr char kVexpaCaptureSynchronizedStreamsGroupProperty_MasterConfigurationSupportedKeys[] =
    "MasterConfigurationSupportedKeys";
inline constexpr char kVexpaCaptureSynchronizedStreamsGroupProperty_MasterConfiguration[] = "MasterConfiguration";
// Used as a value too: it is the element that a new group puts in its list of supported keys.
inline constexpr char kVexpaCaptureSynchronizedStreamsGroupMasterConfigurationKey_SlaveConfigurationByPortType[] =
    "SlaveConfigurationByPortType";

// Of a stream.
inline constexpr char kVexpaCaptureStreamProperty_PortType[] = "PortType";
inline constexpr char kVexpaCaptureStreamProperty_ErrorCounters[] = "ErrorCounters";
inline constexpr char kVexpaCaptureStreamProperty_FormatIndex[] = "FormatIndex";
// Has no influence on the pace of the frames, which follows the maximum alone.
inline constexpr char kVexpaCaptureStreamProperty_MinimumFrameRate[] = "MinimumFrameRate";
// Read when a stream starts, to set its pace, and again at each frameCount(). Change it only while
// the stream is stopped, or the count departs from the frames sent: one second after the start,
// going from 30 to 60 turns a count of 30 into 60.
inline constexpr char kVexpaCaptureStreamProperty_MaximumFrameRate[] = "MaximumFrameRate";
inline constexpr char kVexpaCaptureStreamProperty_AEEnabled[] = "AEEnabled";
inline constexpr char kVexpaCaptureStreamProperty_MultipleOutputSupportEnabled[] = "MultipleOutputSupportEnabled";
inline constexpr char kVexpaCaptureStreamProperty_SynchronizedStreamsSlaveConfiguration[] =
    "SynchronizedStreamsSlaveConfiguration";
inline constexpr char kVexpaCaptureStreamProperty_InfraredLightSourceConfiguration[] =
    "InfraredLightSourceConfiguration";
inline constexpr char kVexpaCaptureStreamProperty_VideoOutputConfigurations[] = "VideoOutputConfigurations";
inline constexpr char kVexpaCaptureStreamProperty_VideoOutputsEnabled[] = "VideoOutputsEnabled";
// Holds two nested levels, first by output and then by handler key, as in VideoOutputHandlers,
// PrimaryScaler, PixelBufferHandler.
inline constexpr char kVexpaCaptureStreamProperty_VideoOutputHandlers[] = "VideoOutputHandlers";

inline constexpr char kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_StreamingOutputsEnabled[] =
    "StreamingOutputsEnabled";
inline constexpr char kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_FrameSkippingEnabled[] =
    "FrameSkippingEnabled";
inline constexpr char kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_QuorlithEnabled[] = "QuorlithEnabled";
inline constexpr char kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_MasterToSlaveFrameRateRatio[] =
    "MasterToSlaveFrameRateRatio";

inline constexpr char kVexpaCaptureStreamInfraredLightSourceConfigurationKey_Mode[] = "Mode";
inline constexpr char kVexpaCaptureStreamInfraredLightSourceConfigurationKey_StructuredLightCurrent[] =
    "StructuredLightCurrent";
inline constexpr char kVexpaCaptureStreamInfraredLightSourceConfigurationKey_StructuredLightPattern[] =
    "StructuredLightPattern";

// The one output whose handlers a stream calls.
inline constexpr char kVexpaCaptureStreamVideoOutputID_PrimaryScaler[] = "PrimaryScaler";
inline constexpr char kVexpaCaptureStreamVideoOutputConfigurationKey_AttachRaw[] = "AttachRaw";
// Must hold a TvkPixelBufferHandler, as the stream casts it unchecked. While there is none, frames
// are skipped but their numbers still advance.
inline constexpr char kVexpaCaptureStreamVideoOutputHandlerKey_PixelBufferHandler[] = "PixelBufferHandler";
// Called once for each start, from the stream's thread and ahead of the first frame.
inline constexpr char kVexpaCaptureStreamVideoOutputHandlerKey_EventHandler[] = "EventHandler";

// In the error counters.
inline constexpr char kVexpaCaptureStreamPropertyValue_I2CErrorCount[] = "I2CErrorCount";
inline constexpr char kVexpaCaptureStreamPropertyValue_MIPIErrorCount[] = "MIPIErrorCount";

// With a frame.
inline constexpr char kVexpaCaptureSampleBufferAttachmentKey_MetadataDictionary[] = "MetadataDictionary";
inline constexpr char kVexpaCaptureStreamMetadata_InfraredLightSource[] = "InfraredLightSource";
inline constexpr char kVexpaCaptureStreamMetadata_FloodActiveTemperature[] = "FloodActiveTemperature";
