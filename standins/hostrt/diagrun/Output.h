/*
 * Declares how labs, plans and outcomes are rendered; for the Value form, the caller supplies the
 * conversion of errors.
 */
#pragma once

#include <functional>
#include <string>

#include "standins/hostrt/diagrun/Run.h"

namespace diagrun {

std::string listText(const MkzLab& lab);
std::string descriptionText(const Plan& plan);
std::string outcomeText(const Outcome& outcome);

using ErrorToValue = std::function<hostrt::Value(const hostrt::Error&)>;
hostrt::Value toValue(const Outcome& outcome, const ErrorToValue& errorToValue);

}  // namespace diagrun
