/*
 * Feeds the bias estimator with what the host knows about bias and temperature, and reports the
 * outcome. Either model arrives as a command, is checked, replaces the one before and is evaluated
 * at once if a temperature is known; later temperatures evaluate it again. The reporter works
 * apart from this, on the published bias channel.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmGyroBiasModules.h"

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr float kReliableFrom = 20;  // °C

}  // namespace

void QvmGyroBiasFitModule::onCommand(const QvmCommand& command) {
  if (command.code() != QvmCommand::kGyroBiasFit) return QvmEmbeddedBiasEstimation::onCommand(command);
  const auto fit = command.as<QvmGyroBiasFitCommand>();
  const QvmVector3f slope = fit.line.slope;
  const QvmVector3f intercept = fit.line.intercept;
  QVM_LOG("GyroBiasFit [%f %f %f] + [%f %f %f]", slope.x, slope.y, slope.z, intercept.x, intercept.y, intercept.z);
  QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator,slope.x,%f,.y,%f,.z,%f,intercept.x,%f,.y,%f,.z,%f,hours,%u", slope.x,
                 slope.y, slope.z, intercept.x, intercept.y, intercept.z, fit.hours);
  // An implausible line is logged but changes nothing, so the earlier fit stays in force.
  if (!fit.line.isPlausible()) return;
  // Has to run before fit_ is replaced, as it needs both lines. If the old one gives 0.010 at the
  // present temperature and the new one 0.012, the shift is 0.002.
  if (fit_ && temperature_)
    estimator_.shiftCorrection(fit.line.biasAt(*temperature_) - fit_->line.biasAt(*temperature_));
  fit_ = fit;
  if (temperature_) onTemperature(*temperature_);
}

void QvmGyroBiasFitModule::onTemperature(float celsius) {
  constexpr std::uint8_t kFreshHours = 96;
  constexpr float kError = kQvmRadiansPerDegree;
  if (!fit_) return;
  const QvmVector3f bias = fit_->line.biasAt(celsius);
  QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator,temperature,%f,bias.x,%f,.y,%f,.z,%f", celsius, bias.x, bias.y, bias.z);
  // The flag is set below 20 °C or when the fit's hours exceed 96: at 25 °C, 96 hours leave it
  // clear and 97 set it.
  estimator_.setTemperatureBias(bias, celsius < kReliableFrom || fit_->hours > kFreshHours, kError);
}

void QvmGyroBiasModelModule::onCommand(const QvmCommand& command) {
  if (command.code() != QvmCommand::kGyroBiasModel) return QvmEmbeddedBiasEstimation::onCommand(command);
  const QvmGyroPiecewiseModel model = command.as<QvmGyroBiasModelCommand>().model;
  if (!model.isPlausible()) return;
  // The first model has no predecessor to shift from, so the estimator's fit is reset instead. The
  // same model sent again causes neither.
  if (!model_)
    estimator_.biasFitReset();
  else if (model != *model_ && temperature_)
    estimator_.shiftCorrection(model.biasAt(*temperature_) - model_->biasAt(*temperature_));
  model_ = model;
  if (temperature_) onTemperature(*temperature_);
}

void QvmGyroBiasModelModule::onTemperature(float celsius) {
  if (!model_) return;
  const QvmVector3f bias = model_->biasAt(celsius);
  const float error = model_->errorAt(celsius);
  QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator,temperature,%f,bias.x,%f,.y,%f,.z,%f,error,%f", celsius, bias.x, bias.y,
                 bias.z, error);
  // Unlike the straight line, the model supplies an error for this temperature, and age plays no
  // part in the flag.
  estimator_.setTemperatureBias(bias, celsius < kReliableFrom, error);
}

void QvmGyroBiasReporter::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  bias_.attach<&QvmGyroBiasReporter::onBias>(runLoop, this);
  bias_.setPassive();
}

void QvmGyroBiasReporter::onCommand(const QvmCommand& command) {
  if (command.code() != QvmCommand::kGyroBiasReporting) return;
  command.as<QvmSwitchCommand>().on ? bias_.setDemanding() : bias_.setPassive();
}

void QvmGyroBiasReporter::onBias() {
  const std::uint64_t now = Vnx_get_current_timestamp();
  // Records that come too early are dropped, not queued: after a post at 10.0 s, one at 10.9 s is
  // lost and one at 11.0 s goes out.
  if (now - lastPostTime_ < kQvmSecond) return;
  lastPostTime_ = now;
  const QvmGyroBiasRecord record = bias_.read();
  service_->postMessage(QvmMessage::Bias{
      .ready = record.ready, .bias = record.bias, .variance = record.variance, .temperature = record.temperature});
}
