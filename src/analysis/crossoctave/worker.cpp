#include "analysis/crossoctave/worker.h"

#include <utility>

namespace qelora::crossoctave {

using analysis::BandBank;
using Hold = frame::CCustomQelThread::Hold;

Worker::Worker(frame::CThreadDataport& reader, dataport::CDataportCtrl& port, Receiver receiver)
    : reader_(reader), bands_(reader, port), results_(frame::Delivery::kEvery, std::move(receiver)) {}

bool Worker::Configure(const Settings& settings, const frame::ChannelList& channels) {
  const Hold hold(reader_);
  const auto& [first, second] = settings.channels;
  const Subject subject{{channels[first].Signal(), channels[second].Signal()}, settings.fraction, settings.integration};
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

void Worker::SetProcessing(bool on) {
  const Hold hold(reader_);
  if (on) RestartPeriod();
  bands_.SetProcessing(on);
}

void Worker::RenewEngine(const Settings& settings) {
  results_.Clear();
  reader_.Pause();
  engine_.reset();
  std::optional bank =
      BandBank::Build(settings.fraction, subject_.inputs[0].rate_hz, analysis::BandUse::kCrossSpectrum);
  if (!bank) return;

  bands_.Read({settings.channels[0], settings.channels[1]}, *bank, [this](const analysis::BandReader::Step& step) {
    engine_->averager().MoveTo(step.end_s, step.length_s);
    if (engine_->ProcessCrossStep(step.blocks[0], step.blocks[1])) results_.Post({engine_->average(), step.end_s});
  });
  engine_.emplace(std::move(*bank), settings.integration, FreshAverager());
}

void Worker::RestartPeriod() {
  if (engine_) engine_->averager().RestartPeriod();
}

}  // namespace qelora::crossoctave
