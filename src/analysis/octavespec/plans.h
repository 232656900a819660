#pragma once

#include "analysis/octavespec/levels.h"
#include "analysis/octavespec/settings.h"
#include "analysis/octavespec/spectrum.h"

/// What valid settings come to on their channel.
namespace qelora::octavespec {

SpectrumPlan PlanSpectrum(const Settings& settings, const frame::ChannelInfo& channel);

LevelPlan PlanLevels(const Settings& settings, const frame::ChannelInfo& channel, const Spectrum& spectrum,
                     const analysis::Correction& correction);

/// The unit of the levels as they are shown: "мВ" or "дБ(0.001мВ)".
QString LevelUnit(const Settings& settings, const analysis::Unit& unit);

}  // namespace qelora::octavespec
