// The scene without flash and under the preflash are converted to lux, which takes their different exposures out. The
// difference is the preflash's light, and the main flash gives a known multiple of it. What the flash reaches counts
// most, because that is what it would overexpose.

#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/service/CTuningParamService.h"

using namespace AE;

namespace {

constexpr std::uint32_t kFlashLeadUs = 4600;  // Beyond the read-out time.
constexpr std::uint32_t kShortFlashUs = 16'000;
constexpr std::uint32_t kSlowSyncExposureMaxUs = 250'000;

// Both members are in lux, so frames with different EIT and binning can be compared. LightOf keeps
// preflash from falling below ambient.
struct Light {
  float ambient;
  float preflash;

  // The preflash's own light is scaled and added to the ambient. With 40 lux ambient, 60 under the
  // preflash and a multiplier of 8, this is 40 + 8 * 20 = 200. The added half makes a later cut to
  // an integer round to the nearest.
  float Predicted(float multiplier) const { return ambient + multiplier * (preflash - ambient) + 0.5f; }
};

Light LightOf(const CAEAFE& algorithm, std::uint32_t without, std::uint32_t under) {
  const float ambient = algorithm.LuxUnder(algorithm.flash.flashOffParams, without);
  // A scene that got darker between the two frames would otherwise yield negative flash light.
  return {ambient, std::max(ambient, algorithm.LuxUnder(algorithm.flash.preflashParams, under))};
}

// Reads face means that were measured earlier. If the faces were seen only under the preflash,
// ReCalculateLODOffAverage has to run first to supply the mean without it.
Light FaceLight(const CAEAFE& algorithm) {
  const Flash& flash = algorithm.flash;
  return LightOf(algorithm, flash.flashOffParams.fdNonFilter.faceMean, flash.preflashParams.fdNonFilter.faceMean);
}

// How many times the lightest weight a tile may have. In bright light the flash is only a fill, so all count alike.
std::uint32_t WeightCap(std::uint16_t ambientLux) {
  if (ambientLux <= 100) return 16;
  // The cap falls in two straight pieces that meet at 8 for 500 lux and end at 1 for 1000. At 300
  // lux it is 16 - 200 * 8 / 400 = 12, and at 750 lux it is 8 - 3 = 5, because the division rounds
  // down.
  if (ambientLux <= 500) return 16 - (ambientLux - 100) * 8 / 400;
  return ambientLux < 1000 ? 8 - (ambientLux - 500) * 7 / 500 : 1;
}

// A missing service, missing metadata or an unknown sensor counts as not allowed. A true result
// therefore also proves that the metadata exists.
bool TuningAllowsSlowSync(const sMetaData* meta) {
  const CTuningParamService* service = CTuningParamService::instance;
  CSensorTuningParam* tuning = service && meta ? service->TuningParamsByID(meta->sensorId) : nullptr;
  return tuning && tuning->IsSlowSyncEnabled(meta);
}

}  // namespace

// Uses the EIT and binning saved with that state, not the current ones, so brightness values from
// different frames become comparable.
float CAEAFE::LuxUnder(const sFlashAEParams& state, std::uint32_t brightness) const {
  return EstimateLuxLevel(static_cast<float>(brightness), state.binningFactor, state.eitUpdate.eit);
}

void CAEAFE::GetBrightnessDiff(std::uint32_t mainFlashRatio, std::uint16_t mainFlashScale, bool firstPreflash,
                               std::uint32_t configWord) {
  flash.mainFlashRatio = mainFlashRatio;
  flash.mainFlashScale = mainFlashScale;
  // Both factors count kUnityGain as one. A ratio of 4x and a scale of 2x make the main flash 8
  // times the preflash.
  const float multiplier = static_cast<float>(mainFlashRatio) / kUnityGain * mainFlashScale / kUnityGain;
  float predictedFace = 0;
  // The light is estimated on the first preflash. Later ones keep that estimate and renew just the
  // slow-sync decision or the map below.
  if (firstPreflash) {
    flash.params.mainFlashTarget = flash.mainFlashTargetHost;
    // The bright-scene test comes first, so such a scene is judged by its mean lux even when
    // metering is by faces.
    if (flash.preflashParams.luxMean > flash.brightSceneLux) {
      EstimateFlashByMeans(multiplier);
    } else if (metering.meteringMode == kMeteringFaces) {
      predictedFace = EstimateFlashByFaces(multiplier);
    } else {
      EstimateFlashByTiles(multiplier);
    }
  }
  flash.flashConfigWord = configWord;
  flash.slowSyncSupported = TuningAllowsSlowSync(frame.curMetaData);
  // Past this line the metadata is known to be present, because slow sync is never supported
  // without it. The call below depends on that.
  if (!flash.slowSyncFlash || !flash.slowSyncSupported) return MapFlashFractions(multiplier);

  const std::uint32_t faceWeight = flash.preflashParams.fdNonFilter.faceWeight;
  // Must precede FaceLight, which reads the mean that this may replace.
  if (faceWeight != 0) ReCalculateLODOffAverage();
  const Light faces = faceWeight != 0 ? FaceLight(*this) : Light{};
  const auto ticks = [this](std::uint64_t microseconds) { return static_cast<float>(TicksOf(microseconds)); };
  const auto aim = Saturate<std::int32_t>(target.inputTargetBrightness);
  const OrdinaryFlash ordinary =
      GetSlowSyncParameters(*this, {.flashMultiplier = multiplier,
                                    .target = aim,
                                    .targetHigh = Saturate<std::int32_t>(1.2 * aim),
                                    .hasFaces = faceWeight != 0,
                                    .faceAmbientLux = faces.ambient,
                                    .facePreflashLux = faces.preflash,
                                    .faceWeight = static_cast<float>(faceWeight) / kFullWeight,
                                    .flashLead = ticks(std::uint64_t{frame.curMetaData->readoutTime} + kFlashLeadUs),
                                    .maxFlashTime = static_cast<float>(flash.params.maxFlashExposure),
                                    .minFlashTime = ticks(kShortFlashUs),
                                    .maxExposure = ticks(kSlowSyncExposureMaxUs)});
  // If slow sync is used, or no valid prediction came back, the target and the estimate from above
  // stay as they are.
  if (flash.slowSync.use || ordinary.predictedLux < 0) return;
  flash.params.mainFlashTarget = Saturate<std::uint32_t>(ordinary.target);
  // If faces were measured, the new prediction may not stray far from theirs: a predicted face of
  // 100 lux allows 70 to 200.
  flash.estimate.flashPredictedLux =
      predictedFace > 0 ? Clamp(ordinary.predictedLux, 0.7f * predictedFace, 2 * predictedFace) : ordinary.predictedLux;
}

void CAEAFE::EstimateFlashByMeans(float multiplier) {
  const auto ambient = static_cast<float>(flash.flashOffParams.luxMean);
  const float lit = std::max(static_cast<float>(flash.preflashParams.luxMean), ambient);
  FlashEstimate& light = flash.estimate;
  light.flashAmbientLux = ambient;
  // Below 16 lux a little light is added, up to one lux at zero ambient. With 4 lux ambient and 10
  // lit this is 2560 + 192 = 2752. A multiplier of 8 then gives a delta of 8 * (2752 - 1024) / 256
  // = 54, and 58 lux predicted.
  light.flashPreflashLux = 256 * lit + (ambient < 16 ? 256 - 16 * ambient : 0);  // With 8 fraction bits.
  light.flashDeltaLux = multiplier * (light.flashPreflashLux - 256 * ambient) / 256;
  light.flashPredictedLux = light.flashDeltaLux + ambient;
}

// Returns the lux predicted for the faces, or 0 without any.
float CAEAFE::EstimateFlashByFaces(float multiplier) {
  // FaceLight below reads the face mean without flash, so that has to be completed first.
  ReCalculateLODOffAverage();
  const sNonFilterParameters& lit = flash.preflashParams.fdNonFilter;
  const Light scene = LightOf(*this, flash.flashOffParams.fdNonFilter.sceneMean, lit.sceneMean);
  const Light faces = FaceLight(*this);
  const float predictedFace = lit.faceWeight != 0 ? faces.Predicted(multiplier) : 0;
  float predictedScene = scene.Predicted(multiplier);
  // The scene's prediction is tied to that of the faces, so a very near or very distant background
  // cannot dominate the blend.
  if (lit.faceWeight != 0) predictedScene = Clamp(predictedScene, 0.7f * predictedFace, 2 * predictedFace);

  // The weight is a part of kFullWeight. Without faces it is zero, and the blend gives the scene's
  // values alone.
  const auto blend = [weight = static_cast<float>(lit.faceWeight)](float ofFaces, float ofScene) {
    return (ofFaces * weight + ofScene * (kFullWeight - weight)) / kFullWeight;
  };
  FlashEstimate& light = flash.estimate;
  light.flashAmbientLux = blend(faces.ambient, scene.ambient);
  light.flashPreflashLux = blend(faces.preflash, scene.preflash);
  light.flashPredictedLux = blend(predictedFace, predictedScene);
  light.flashDeltaLux = light.flashPredictedLux - light.flashAmbientLux;
  // GetBrightnessDiff had put the host's flash target here. Metering by faces replaces it with the
  // target in force.
  flash.params.mainFlashTarget = target.inputTargetBrightness;
  return predictedFace;
}

// Expects flashOffTiles to come from the frame without flash and tileBrightness from the preflash.
// flashTileDelta serves twice: first it takes the light gained in lux, then the same entries are
// turned into weights.
void CAEAFE::EstimateFlashByTiles(float multiplier) {
  std::uint64_t added = 0;
  metering.grid.ForEach([&](auto row, auto column) {
    const Light tile = LightOf(*this, flash.flashOffTiles[row][column], metering.tileBrightness[row][column]);
    flash.flashTilePredicted[row][column] = Saturate<std::uint32_t>(tile.Predicted(multiplier));
    added += flash.flashTileDelta[row][column] = Saturate<std::uint32_t>(tile.preflash - tile.ambient);
  });
  const std::uint64_t lightest = Quotient<std::uint32_t>(kFullWeight, metering.grid.numTiles());
  // An even share is the least a tile can weigh, and the cap is a multiple of it. With an even
  // share of 4 and a cap of 12, weights run from 4 to 48. In bright light the cap is 1, which
  // makes them equal.
  const std::uint64_t heaviest = lightest * WeightCap(static_cast<std::uint16_t>(flash.flashOffParams.luxMean));
  metering.grid.ForEach([&](auto row, auto column) {
    std::uint32_t& tile = flash.flashTileDelta[row][column];
    tile = Clamp(Quotient(std::uint64_t{tile} * kFullWeight, added), lightest, heaviest);
  });

  FlashEstimate& light = flash.estimate;
  light.flashAmbientLux = static_cast<float>(flash.flashOffParams.luxMean);
  light.flashPreflashLux = static_cast<float>(flash.preflashParams.luxMean);
  // The same outlier clipping as in ordinary metering applies here too, now to the predicted
  // values.
  light.flashPredictedLux = static_cast<float>(ComputedWeightedSum(flash.flashTilePredicted, flash.flashTileDelta));
  light.flashDeltaLux = std::max(light.flashPredictedLux - light.flashAmbientLux, 0.f);
}

// Without slow sync the flash lights the whole exposure.
void CAEAFE::MapFlashFractions(float multiplier) {
  // A local, unzoomed matrix is used so that the shared centre weights, which follow the crop,
  // stay untouched.
  CentreWeights centre;
  MakeCentreWeights(1, 1, centre);
  float predicted = 0, weights = 0;
  std::uint16_t* fraction = flash.flashFractionMap;
  metering.grid.ForEach([&](auto row, auto column) {
    const Light tile = LightOf(*this, flash.flashOffTiles[row][column], metering.tileBrightness[row][column]);
    // This cannot be negative as long as the multiplier is not, since LightOf never puts preflash
    // below ambient.
    const float added = multiplier * (tile.preflash - tile.ambient);
    // The centre weights have their own column layout, so the grid's column must be translated
    // first. The row is used as it is.
    const std::uint16_t weight = centre[row][metering.grid.WeightColumn(column)];
    *fraction++ = FlashFraction(tile.ambient, added);
    flash.flashTileWeights[row][column] = weight;
    predicted += (tile.ambient + added) * weight;
    weights += weight;
  });
  // CalculateFlashLTMAdjustment then leaves its ratio at 1.
  flash.slowSync.use = false;
  flash.estimate.flashPredictedWeighted = Quotient(predicted, weights);
}

// Faces that were found only under the preflash are measured in the tiles that were saved without it.
void CAEAFE::ReCalculateLODOffAverage() {
  // Runs when faces were missing without the flash but are held now. If they were already found
  // then, their measured mean stands.
  if (flash.flashOffFaceCount != 0 || face.fdFaceCountHold == 0 || !face.fdAEBlock) return;
  // Today's face positions are laid over the older tiles, which assumes that the faces hardly
  // moved between the two frames.
  const FaceCoverage faces = CoverFaces(flash.flashOffTiles, ScaleFaces(), StatsWindow());
  // The weight grows with the square root of the covered area, so it follows a face's size more
  // gently than its area would. An area of 2500 gives 4 * 50 = 200, unless the tuned maximum is
  // lower.
  const std::int64_t weight = std::min<std::int64_t>(4 * sqrti(faces.area), face.fdAEBlock->params.maxFaceWeight);
  sNonFilterParameters& off = flash.flashOffParams.fdNonFilter;
  // The shift by 10 divides by the full weight. At a quarter of it, faces at 300 and a scene at
  // 100 give 150.
  off.brightness = Saturate<std::uint32_t>((weight * faces.mean + (kFullWeight - weight) * off.brightness) >> 10);
  off.faceMean = faces.mean;
}
