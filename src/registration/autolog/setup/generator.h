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

/// Within what the dialog's boxes take.
Sine LimitForEntry(const Sine& sine, const DacFacts& dac);
/// Within what is stored.
Sine LimitForCard(const Sine& sine, const DacFacts& dac);

/// dac.dat: one period of a sine that has passed `LimitForCard`, clipped at the DAC's ends.
QByteArray GeneratorSignal(const Sine& sine, const DacFacts& dac);

}  // namespace qelora::autolog
