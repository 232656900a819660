#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>

#include "analysis/common/waiting_title.h"
#include "analysis/crossspec/engine.h"
#include "analysis/crossspec/settings.h"
#include "frame/block_reader.h"
#include "frame/result_queue.h"

namespace qelora::crossspec {

/// Runs the engine on a block of both channels for every tenth of a second, on the reader's thread. Its methods are for
/// the window's thread, and there the receiver gets every completed average.
class Worker {
 public:
  struct Average {
    analysis::CrossSpectrum spectrum;
    double end_s;
  };
  using Receiver = std::function<void(const Average&)>;

  /// `title` tells of the wait for a block without a gap.
  Worker(frame::CThreadDataport& reader, analysis::WaitingTitle& title, Receiver receiver);

  /// Takes valid settings. What they leave as it was goes on undisturbed. True when the spectra are from now on of
  /// other channels, lines or units, so that the earlier ones no longer fit their labels.
  bool Configure(const Settings& settings, const frame::ChannelList& channels);
  /// Reads from the last whole second of the channels on.
  void SyncTime() { reader_.SyncTime(); }
  /// Begins a new average with the block that ends at this time.
  void JumpTo(double end_s);
  void RestartAverage();

  /// While it is off, blocks are read and dropped. Switching it on begins a new linear average.
  void SetProcessing(bool on);

  /// The seconds from one result to the next. Only after `Configure`.
  double PeriodSeconds() { return engine_->averager().PeriodSeconds(); }

 private:
  /// What is read.
  struct Source {
    std::array<frame::SignalRef, 2> inputs = {};
    int decade = 0;
    int block_length = 0;

    bool operator==(const Source&) const = default;
  };

  void StartReader(const Settings& settings);
  void OnBlock(const frame::Block& block);

  frame::CThreadDataport& reader_;
  analysis::WaitingTitle& title_;
  frame::ResultQueue<Average> results_;
  Source source_;
  frame::BlockShape shape_;
  float averaging_s_ = 0;
  std::optional<Engine> engine_;
  std::atomic<bool> processing_ = true;
};

}  // namespace qelora::crossspec
