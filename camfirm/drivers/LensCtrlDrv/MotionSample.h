#pragma once

struct sHostMotionSample;
struct sMotionDataMeta;

// Converts a motion sample to the fixed-point form in which the host's metadata carries it.
void MotionMetaDataUpdate(const sMotionDataMeta* motion, sHostMotionSample* sample);
