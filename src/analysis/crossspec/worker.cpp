#include "analysis/crossspec/worker.h"

#include <utility>

namespace qelora::crossspec {

using Hold = frame::CCustomQelThread::Hold;

Worker::Worker(frame::CThreadDataport& reader, analysis::WaitingTitle& title, Receiver receiver)
    : reader_(reader), title_(title), results_(frame::Delivery::kEvery, std::move(receiver)) {}

bool Worker::Configure(const Settings& settings, const frame::ChannelList& channels) {
  const Hold hold(reader_);
  const auto& [first, second] = settings.channels;
  const Source source{{channels[first].Signal(), channels[second].Signal()}, settings.decade, settings.block_length};
  const bool new_source = std::exchange(source_, source) != source;
  if (new_source) StartReader(settings);

  const bool new_subject = new_source || settings.integration != engine_->plan().integration;
  if (new_subject) results_.Clear();

  const EnginePlan plan{shape_.length,   shape_.rate_hz,       shape_.step_s,
                        settings.window, settings.integration, settings.averaging};
  const bool new_time = std::exchange(averaging_s_, settings.averaging_s) != settings.averaging_s;
  if (new_source || plan != engine_->plan()) {
    engine_.emplace(plan, averaging_s_);
  } else if (new_time) {
    engine_->averager().SetTime(averaging_s_);
  }
  return new_subject;
}

void Worker::JumpTo(double end_s) {
  const Hold hold(reader_);
  RestartAverage();
  reader_.SetTime(end_s);
}

void Worker::RestartAverage() {
  const Hold hold(reader_);
  if (engine_) engine_->averager().Restart();
}

void Worker::SetProcessing(bool on) {
  const Hold hold(reader_);
  if (on && !processing_ && engine_) engine_->averager().RestartPeriod();
  processing_ = on;
}

void Worker::StartReader(const Settings& settings) {
  shape_ = reader_.Start({.channels = {settings.channels[0], settings.channels[1]},
                          .length = settings.block_length,
                          .decade = settings.decade,
                          .start = frame::StartRule::kPastSecond},
                         [this](const frame::Block& block) { OnBlock(block); });
}

void Worker::OnBlock(const frame::Block& block) {
  title_.Expect(processing_ ? analysis::SecondsToWholeBlock(block) : 0);
  if (!processing_ || block.result != 0) return;
  engine_->averager().MoveTo(block.end_s, block.shape.length / block.shape.rate_hz);
  if (engine_->ProcessBlockPair(block.samples[0], block.samples[1])) results_.Post({engine_->spectrum(), block.end_s});
}

}  // namespace qelora::crossspec
