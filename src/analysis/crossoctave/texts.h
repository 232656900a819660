#pragma once

#include <QString>

#include "analysis/crossoctave/settings.h"

namespace qelora::crossoctave {

/// The first line of a result file.
QString ResultTitle(analysis::BandFraction fraction);

/// The unit of the levels as they are shown and saved, which are roots of the spectrum: "(мВ*g/с^2)^0.5" or
/// "дБ(0.001мВ,0.00003g/с^2)".
QString LevelUnit(const Settings& settings, const frame::ChannelInfo& first, const frame::ChannelInfo& second);

}  // namespace qelora::crossoctave
