#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

#include "analysis/bands/analyser/band_reader.h"
#include "analysis/crossoctave/engine.h"
#include "analysis/crossoctave/settings.h"
#include "frame/result_queue.h"

namespace qelora::crossoctave {

/// Runs the engine on all decades of both channels for every tenth of a second, on the reader's thread. Its methods are
/// for the window's thread, and there the receiver gets every completed average.
class Worker {
 public:
  struct Average {
    analysis::CrossBands bands;
    double end_s;
  };
  using Receiver = std::function<void(const Average&)>;

  Worker(frame::CThreadDataport& reader, dataport::CDataportCtrl& port, Receiver receiver);

  /// Takes valid settings. What they leave as it was goes on undisturbed. True when the
  /// averages are from now on of other channels, bands or units, so that the earlier ones no longer fit their labels.
  bool Configure(const Settings& settings, const frame::ChannelList& channels);
  /// False when the filter file could not be read: nothing is measured then.
  bool HasFilters() const { return engine_.has_value(); }
  /// The seconds from one result to the next.
  double PeriodSeconds() const { return FreshAverager().PeriodSeconds(); }

  /// Begins a new period with the step that ends at this time.
  void JumpTo(double end_s);
  /// Switching it on begins a new period of a linear average, at the present.
  void SetProcessing(bool on);

 private:
  /// What is measured.
  struct Subject {
    std::array<frame::SignalRef, 2> inputs = {};
    analysis::BandFraction fraction = {};
    analysis::Integration integration = {};

    bool operator==(const Subject&) const = default;
  };

  analysis::Averager FreshAverager() const { return {averaging_, averaging_s_, analysis::kBandStepSeconds}; }
  void RenewEngine(const Settings& settings);
  void RestartPeriod();

  frame::CThreadDataport& reader_;
  analysis::BandReader bands_;
  frame::ResultQueue<Average> results_;
  Subject subject_;
  analysis::Averaging averaging_ = {};
  double averaging_s_ = 1;
  std::optional<Engine> engine_;
};

}  // namespace qelora::crossoctave
