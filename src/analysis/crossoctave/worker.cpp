#include "analysis/crossoctave/worker.h"

#include <utility>

namespace qelora::crossoctave {

using analysis::BandBank;
using Hold = frame::CCustomQelThread::Hold;

Worker::Worker(frame::CThreadDataport& reader, dataport::CDataportCtrl& port, Receiver receiver)
    : reader_(reader), port_(port), results_(frame::Delivery::kEvery, std::move(receiver)) {}

bool Worker::Configure(const Settings& settings, float rate_hz) {
  const Hold hold(reader_);
  const Subject subject{settings.channel_ids, rate_hz, settings.fraction, settings.integration};
  const bool new_subject = std::exchange(subject_, subject) != subject;
  const bool new_kind = std::exchange(averaging_, settings.averaging) != settings.averaging;
  const bool new_time = std::exchange(averaging_s_, settings.averaging_s) != settings.averaging_s;
  if (new_subject) {
    RenewEngine(settings);
  } else if (engine_ && new_kind) {
    engine_->averager() = FreshAverager();
  } else if (engine_ && new_time) {
    engine_->averager().SetTime(averaging_s_);
  }
  return new_subject;
}

void Worker::JumpTo(double end_s) {
  const Hold hold(reader_);
  RestartPeriod();
  reader_.SetTime(end_s);
}

void Worker::Start() {
  const Hold hold(reader_);
  RestartPeriod();
  running_ = true;
}

void Worker::RenewEngine(const Settings& settings) {
  results_.Clear();
  engine_.reset();
  // The reader only keeps the time: each step takes blocks of all decades.
  reader_.Prepare({.channels = {settings.channels[0], settings.channels[1]},
                   .step_s = analysis::kBandStepSeconds,
                   .length = 1,
                   .start = frame::StartRule::kPastSecond,
                   .follow = frame::Follow::kLastMatch,
                   .other_rates = frame::OtherRates::kKeep,
                   .accept = frame::Accept::kAll});
  std::optional bank = BandBank::Build(settings.fraction, subject_.rate_hz, analysis::BandUse::kCrossSpectrum);
  if (!bank) return reader_.Start([](const frame::Block&) {});

  const analysis::DecadeBlocks blocks = bank->NewBlocks();
  engine_.emplace(std::move(*bank), settings.integration, FreshAverager());
  reader_.Start([this, first = blocks, second = blocks](const frame::Block& step) mutable {
    const bool read =
        running_ && first.Read(port_, step.channels[0], step.end_s) && second.Read(port_, step.channels[1], step.end_s);
    if (read && engine_->ProcessCrossStep(first, second)) results_.Post(engine_->average());
  });
}

void Worker::RestartPeriod() {
  if (engine_ && averaging_ == analysis::Averaging::kLinear) engine_->averager().Restart();
}

}  // namespace qelora::crossoctave
