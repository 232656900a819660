#pragma once

#include <optional>
#include <vector>

#include "generators/common/control/channel_setup.h"
#include "generators/randshake/spectrum_source.h"
#include "generators/randshake/target.h"

namespace qelora::randshake {

/// What a sensor, or the control channels together, gave in one second. All is in g.
struct Reading {
  double peak = 0;
  double rms = 0;
  /// Of the newest samples, as many as tell the level.
  double newest_rms = 0;
  /// From the spectrum, which is somewhat older than the samples.
  double band_rms = 0;
  std::vector<float> density = {};
  /// The true values are above these.
  bool is_overloaded = false;
};

struct Measurement {
  /// Without them only what the samples tell is there.
  bool has_spectra = false;
  /// By row of the test; those that are off have no density.
  std::vector<Reading> rows;
  Reading control;
  // Of the observing and control channels.

  double peak_g = 0;
  /// Whether the true peak is above that.
  bool has_cut_peaks = false;

  double drive_peak_mv = 0;
  double drive_rms_mv = 0;
  std::shared_ptr<const Spectrum> drive = {};
  double transfer_g_v = 0;
  /// The stretch of time from which the control spectrum stems.
  double spectrum_from_s = 0;
  double spectrum_to_s = 0;
  /// Where the oldest of all these data begin.
  double from_s = 0;
};

/// Reads the samples and spectra of a test's channels. All that it is given outlives it.
class Meter {
 public:
  Meter(shaker::Port& port, const platform::Clock& clock, SpectrumSource& spectra, const Target& target,
        const std::vector<shaker::CHANNELINFO>& rows, shaker::Strategy strategy);

  /// Up to which all channels have come; empty while one is gone.
  std::optional<double> DataTime() const;
  /// Whether each channel has a spectrum that is at most 2.5 s old, and holds nothing from before `since`.
  bool HasSpectra(platform::Clock::SteadyTime since = {}) const;
  /// Whether the analysers may still be waiting for unbroken signals.
  bool AwaitsSpectra(double end_s) const;

  shaker::ProbedSensors Probe(double end_s);
  /// The second that ends at `end_s`. Null when a read is refused or has a gap; else valid until the next call.
  const Measurement* Measure(double end_s);
  /// Whether a gap was all that kept the last measurement from a result.
  bool HasMetGap() const { return last_read_ == shaker::ReadResult::kGap; }
  /// Whether that sensor does not follow the drive in that second, where so many g/V would show.
  bool LacksAnswer(std::size_t row, double least_g_v) const;
  /// In that second; see `RandomDrive::ToneMeter`.
  double ToneSquare(std::size_t first, std::span<const float> cosine, std::span<const float> sine) const;

 private:
  std::shared_ptr<const Spectrum> FreshSpectrum(shaker::ChannelId channel) const;
  shaker::ReadResult Read(shaker::ChannelId channel, double end_s, std::span<float> samples);
  /// False when one is missing.
  bool AddSpectra(double end_s);
  void Combine();

  shaker::Port& port_;
  const platform::Clock& clock_;
  SpectrumSource& spectra_;
  const Target& target_;
  const std::vector<shaker::CHANNELINFO>& rows_;
  const shaker::Strategy strategy_;
  /// How much time lies between the start of a spectrum's data and its arrival.
  const std::chrono::duration<double> spectrum_length_;
  const double newest_s_;
  std::vector<float> drive_samples_;
  /// By row, in the sensor's unit.
  std::vector<std::vector<float>> samples_;
  shaker::ReadResult last_read_ = shaker::ReadResult::kWhole;
  /// Up to where reads have been refused or had gaps.
  double broken_until_s_ = 0;
  Measurement measurement_;
};

}  // namespace qelora::randshake
