#pragma once

#include <QString>

#include "analysis/crossoctave/settings.h"

namespace qelora::crossoctave {

/// The first line of a result file.
QString ResultTitle(analysis::BandFraction fraction);

/// The unit of the levels as they are shown: "мВ*g/с" or "дБ(0.001мВ,0.00003g/с)".
QString LevelUnit(const Settings& settings, const frame::ChannelInfo& first, const frame::ChannelInfo& second);

/// The unit of the result file's modulus: a level in dB, or the square root of the cross spectrum.
QString ModulusUnit(const Settings& settings, const frame::ChannelInfo& first, const frame::ChannelInfo& second);

}  // namespace qelora::crossoctave
