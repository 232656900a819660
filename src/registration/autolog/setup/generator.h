#pragma once

#include <QByteArray>

#include "registration/autolog/card/recorder_device.h"

namespace qelora::autolog {

/// The sine that a recorder plays while it records.
struct Sine {
  double hz = 0;
  double rms_mv = 0;
  double offset_mv = 0;
};

/// What a recorder plays for this one: its period has a whole number of samples, and its level has limits.
Sine PlayableSine(const Sine& sine, const DacFacts& dac);

/// dac.dat: one period of what is playable, clipped at the DAC's ends.
QByteArray GeneratorSignal(const Sine& sine, const DacFacts& dac);

}  // namespace qelora::autolog
