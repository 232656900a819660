#pragma once

#include "analysis/bands/band_table.h"
#include "analysis/common/parameter_controls.h"
#include "analysis/windows/child_windows.h"
#include "frame/instrument.h"

/// How the octave analysers name, offer and guard their band fraction.
namespace qelora::analysis {

/// What captions begin with: "Долеоктавный спектр (1/3)".
inline QString FractionTitle(const frame::ProgramInfo& program, BandFraction fraction) {
  return QString("%1 (1/%2)").arg(program.title).arg(BandsPerOctave(fraction));
}

/// The list "fraction" of a parameters dialog.
inline QComboBox* NewFractionList(BandFraction& field) {
  return NewList("fraction", {"1/1-октавный", "1/3-октавный", "1/12-октавный", "1/24-октавный"}, field);
}

/// While settings are applied: takes back a change of the fraction under an open spectrogram, and tells the user.
template <typename Settings>
void KeepFractionOfOpenSpectrogram(frame::Instrument<Settings>& analyser, const ChildWindows& windows,
                                   const Settings& previous) {
  if (analyser.settings().fraction == previous.fraction || !windows.HasOpenSpectrogram()) return;
  analyser.EditWithoutApply([&](Settings& settings) { settings.fraction = previous.fraction; });
  analyser.ShowErrorLater("Нельзя менять вид анализа при включенной спектрограмме!");
}

}  // namespace qelora::analysis
