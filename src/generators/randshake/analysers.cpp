#include "generators/randshake/analysers.h"

#include <csignal>
#include <optional>
#include <utility>

#include "activex/unit/unit_host.h"
#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "server/dataport/dataport.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::randshake {
namespace {

using namespace std::chrono_literals;

/// See docs/programs/narrowspec.md.
enum Parameter {
  kChannel = 0,
  kFrequencyRange = 1,
  kAveragingTime = 3,
  kRepresentation = 4,
  kSendSpectrum = 7,
  kBlockLength = 8,
  kTransform = 10,
  kYScale = 14,
};

constexpr auto kWatchPeriod = 200ms;
/// How long an analyser may be silent, in turns of the watch, which stand still when this program does.
constexpr int kTurnsBetweenSpectra = 4s / kWatchPeriod;
constexpr int kTurnsToFirstSpectrum = 15s / kWatchPeriod;
/// One that ends before it has worked is not started again at once.
constexpr int kTurnsAfterFailure = 2s / kWatchPeriod;

void ReportFailure(const QString& text) {
  constexpr std::uint32_t kEventId = 0xC0020008;
  logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, kEventId, text);
}

}  // namespace

struct Analysers::Analyser {
  shaker::ChannelId channel = 0;
  unit::UnitHost host;
  /// The place in the server's list that it was last told.
  std::optional<int> index;
  int turns_left = 0;
  bool has_worked = false;
};

Analysers::Analysers(const dataport::CDataportCtrl& port) : port_(port) {
  connect(&watch_, &QTimer::timeout, this, [this] {
    for (const auto& [channel, analyser] : analysers_) Watch(*analyser);
  });
  watch_.start(kWatchPeriod);
}

Analysers::~Analysers() = default;

void Analysers::Serve(const std::set<shaker::ChannelId>& channels, int lines) {
  const bool has_other_lines = std::exchange(lines_, lines) != lines;
  std::erase_if(analysers_, [&](const auto& entry) {
    const bool is_wanted = channels.contains(entry.first);
    if (!is_wanted || has_other_lines) Store(entry.first, nullptr);
    if (is_wanted && has_other_lines) {
      entry.second->turns_left = kTurnsToFirstSpectrum;
      SetParam(*entry.second, kBlockLength, 2 * lines);
    }
    return !is_wanted;
  });

  for (const shaker::ChannelId channel : channels) {
    if (analysers_.contains(channel)) continue;
    Analyser& analyser = *(analysers_[channel] = std::make_unique<Analyser>());
    analyser.channel = channel;
    connect(&analyser.host, &unit::UnitHost::ResultReceived, this, [this, &analyser](const unit::UnitResult& result) {
      if (result.kind != kSendSpectrum || std::ssize(result.values) != lines_ || !analyser.index) return;
      auto spectrum = std::make_shared<Spectrum>(Spectrum{result.values, platform::ClockThroughSleep().Now()});
      dsp::Square(spectrum->density);
      if (!dsp::AllFinite(spectrum->density)) return;
      analyser.turns_left = kTurnsBetweenSpectra;
      analyser.has_worked = true;
      Store(analyser.channel, std::move(spectrum));
    });
    connect(&analyser.host, &unit::UnitHost::Ended, this, [this, &analyser] {
      Store(analyser.channel, nullptr);
      analyser.turns_left = analyser.has_worked ? 0 : kTurnsAfterFailure;
      const std::lock_guard lock(mutex_);
      untold_ends_.insert(analyser.channel);
    });
    Start(analyser);
  }
}

std::shared_ptr<const Spectrum> Analysers::Newest(shaker::ChannelId channel) {
  const std::lock_guard lock(mutex_);
  if (untold_ends_.erase(channel) != 0) return nullptr;
  const auto found = spectra_.find(channel);
  return found == spectra_.end() ? nullptr : found->second;
}

void Analysers::Start(Analyser& analyser) {
  // A program that hangs would hold up the window while it is asked to close.
  if (analyser.host.IsRunning()) ::kill(static_cast<pid_t>(analyser.host.ProcessId()), SIGKILL);
  Store(analyser.channel, nullptr);
  analyser.index.reset();
  analyser.turns_left = kTurnsToFirstSpectrum;
  analyser.has_worked = false;
  if (!analyser.host.Start("narrowspec") || !analyser.host.ShowUnit(false)) {
    return ReportFailure(QString::asprintf("Функция ShowUnit вернула значение %d, Канал %d.", -1,
                                           port_.FindChannelById(analyser.channel).value_or(-1)));
  }
  FollowChannel(analyser);
  // The whole band, by the fast transform, as amplitudes per √Hz in the channel's unit.
  for (const Parameter zero : {kFrequencyRange, kRepresentation, kTransform, kYScale}) SetParam(analyser, zero, 0);
  SetParam(analyser, kAveragingTime, Spectrum::kAveragingS);
  SetParam(analyser, kBlockLength, 2 * lines_);
  SetParam(analyser, kSendSpectrum, 0);
}

void Analysers::Watch(Analyser& analyser) {
  if (analyser.host.IsRunning()) FollowChannel(analyser);
  // Without its channel it has nothing to say.
  if (port_.FindChannelById(analyser.channel) && --analyser.turns_left < 0) Start(analyser);
}

void Analysers::FollowChannel(Analyser& analyser) {
  const std::optional<int> index = port_.FindChannelById(analyser.channel);
  if (std::exchange(analyser.index, index) == index) return;
  if (index) return SetParam(analyser, kChannel, *index);
  Store(analyser.channel, nullptr);
}

void Analysers::SetParam(Analyser& analyser, int code, double value) {
  if (analyser.host.SetParam(code, value)) return;
  ReportFailure(
      QString::asprintf("Функция SetParam(%d) вернула значение %d, Канал %d.", code, -1, analyser.index.value_or(-1)));
}

void Analysers::Store(shaker::ChannelId channel, std::shared_ptr<const Spectrum> spectrum) {
  const std::lock_guard lock(mutex_);
  spectra_[channel] = std::move(spectrum);
}

}  // namespace qelora::randshake
