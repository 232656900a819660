#include "generators/common/control/output.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "server/dataport/codes.h"

namespace qelora::shaker {
namespace {

constexpr std::chrono::seconds kLongestDelay{1};
constexpr std::chrono::seconds kLongestTrouble{5};
/// The echo runs about so far ahead of what the attenuator acts on.
constexpr double kUsualEchoLeadS = 0.02;
constexpr double kEchoLeadS = 0.05;
/// On a busy computer the zeros may come too late, and the list may shift under a try. After a test's last silence
/// nobody else would try again.
constexpr int kWipingTries = 3;
/// A server that looks for modules takes longer to refuse. It then drops what is queued by itself.
constexpr std::chrono::seconds kWipingPatience{1};
/// Far more than any law's data reach back.
constexpr std::size_t kRememberedDisturbances = 64;

}  // namespace

Output::Output(Port& port, const platform::Clock& clock, platform::Clock::Duration cycle_period)
    : port_(port),
      clock_(clock),
      cycle_period_(cycle_period),
      rate_hz_(port.OutputRate()),
      origin_s_(port.Origin()),
      moved_at_(clock.Now()),
      last_cycle_(clock.Now()) {
  Silence();
}

int Output::Continue(double start_s, std::span<const float> millivolts, std::span<const float> fade) {
  if (drive_end_s_ && !is_resting_ && start_s > *drive_end_s_ + 0.5 / rate_hz_) Interrupt();
  if (const int code = Queue(start_s, millivolts); code != 0) return code;
  drive_end_s_ = EndOf(start_s, millivolts);
  is_resting_ = false;
  return fade.empty() ? 0 : Queue(*drive_end_s_, fade);
}

void Output::Rest() {
  if (drive_end_s_ && !std::exchange(is_resting_, true)) BeginDisturbance(*drive_end_s_);
}

int Output::Emit(double start_s, std::span<const float> millivolts) {
  drive_end_s_.reset();
  return Queue(start_s, millivolts);
}

void Output::SetAttenuation(float factor) {
  attenuation_ = factor > 0 ? std::min(factor, 1.0f) : 0;
  if (is_open_ && !port_.SetAttenuation(attenuation_)) Interrupt();
}

void Output::Silence() {
  is_open_ = false;
  drive_end_s_.reset();
  WipeAndClose();
  BeginDisturbance(std::min(last_data_s_, Time().value_or(kNever) - kEchoLeadS));
}

bool Output::CompleteCycle(double from_s, double to_s) {
  const platform::Clock::SteadyTime looked_at = clock_.Now();
  Watch();  // The process may have stood still, or the modules restarted, while the law was reading.
  // Another stop may follow at once, and must count. But the silence after an interruption takes its time.
  last_cycle_ = interrupted_ ? clock_.Now() : looked_at;
  last_data_s_ = to_s;
  is_cycling_ = !link_lost_;
  OpenIfQuiet();
  if (IsDisturbed(from_s, to_s)) return false;
  if (!is_blind_) troubled_since_.reset();
  return true;
}

bool Output::IsDisturbed(double from_s, double to_s) const {
  if (!is_open_ && to_s > disturbances_.back().from_s) return true;
  return std::ranges::any_of(
      disturbances_, [&](const Span& span) { return std::max(from_s, span.from_s) < std::min(to_s, span.to_s); });
}

void Output::Interrupt() {
  if (!troubled_since_) troubled_since_ = last_cycle_;
  link_lost_ = clock_.Now() - *troubled_since_ > cycle_period_ + kLongestTrouble;
  interrupted_ = true;
  is_cycling_ = false;
  Silence();
}

void Output::InterruptForGaps() {
  is_blind_ = true;
  Interrupt();
}

void Output::NoteMeasurement() {
  if (std::exchange(is_blind_, false)) troubled_since_.reset();
}

void Output::NoteBreak() {
  if (is_open_ && !is_blind_) troubled_since_.reset();
}

void Output::Watch() {
  const std::optional<double> now_s = Time();
  const double origin_s = port_.Origin();  // After the time, which it may have begun anew.
  const bool has_restarted = origin_s != std::exchange(origin_s_, origin_s);
  if (has_restarted) {
    queue_end_s_ = kNever;  // A block may have been placed by the old clock.
    // Of an output that is gone the origin is 0.
    const double latest_s = std::exchange(is_audible_, false) ? std::max(origin_s, time_s_) : heard_until_.to_s;
    heard_until_ = {std::min(time_s_, latest_s), latest_s};
  }
  if (now_s && *now_s != std::exchange(time_s_, *now_s)) moved_at_ = clock_.Now();
  const bool has_run_out = drive_end_s_ && !is_resting_ && Time() > drive_end_s_;
  const bool has_stood_still = clock_.Now() - last_cycle_ > cycle_period_ + kLongestDelay;
  if (has_restarted || has_run_out || has_stood_still) return Interrupt();
  if (!quiet_from_s_) Interrupt();
  OpenIfQuiet();
}

void Output::Excuse() {
  last_cycle_ = clock_.Now();
  troubled_since_.reset();
  link_lost_ = false;
  is_blind_ = false;
  is_cycling_ = false;
}

bool Output::TakeInterruption() {
  return std::exchange(interrupted_, false);
}

int Output::Queue(double start_s, std::span<const float> millivolts) {
  Watch();
  const std::optional<double> now_s = Time();
  if (!is_cycling_ || !now_s) return kHeld;
  const double end_s = EndOf(start_s, millivolts);
  if (!(end_s <= *now_s + kMostAheadS)) return dataport::WriteCode::kOutOfTime;
  queue_end_s_ = std::max(queue_end_s_, end_s);
  const int code = port_.Write(end_s, millivolts);
  if (code == 0 && disturbances_.back().to_s == kNever) disturbances_.back().to_s = start_s;
  // A continuous drive that is still queued leaves time for another try.
  if (code != 0 && (!drive_end_s_ || is_resting_)) Interrupt();
  return code;
}

double Output::EndOf(double start_s, std::span<const float> millivolts) const {
  return start_s + static_cast<double>(millivolts.size()) / rate_hz_;
}

void Output::WipeAndClose() {
  quiet_from_s_.reset();
  const std::optional<double> wiped_from_s = Wipe(port_, clock_, queue_end_s_);
  queue_end_s_ = wiped_from_s.value_or(queue_end_s_);
  const bool is_closed = port_.SetAttenuation(0);
  if (is_audible_) {
    const double until_s = std::min(PlayedUntil() - kUsualEchoLeadS, wiped_from_s.value_or(kNever));
    heard_until_ = {until_s, until_s};
  }
  if (!is_closed) return;
  is_audible_ = false;
  quiet_from_s_ = wiped_from_s;
}

double Output::HeardUntil(ChannelId sensor) const {
  constexpr double kStepS = 0.01;
  double until_s = heard_until_.from_s;
  std::vector<float> step(static_cast<std::size_t>(kStepS * port_.Rate(sensor)));
  while (until_s < heard_until_.to_s && !step.empty() && IsUnbroken(port_.Read(sensor, until_s + kStepS, step))) {
    until_s += kStepS;
  }
  return until_s;
}

/// The modules play on while the server stands still.
double Output::PlayedUntil() const {
  const double now_s = Time().value_or(time_s_);
  if (now_s != time_s_) return now_s;
  return time_s_ + std::chrono::duration<double>(clock_.Now() - moved_at_).count();
}

std::optional<double> Output::Wipe(Port& port, const platform::Clock& clock, double queue_end_s) {
  const platform::Clock::SteadyTime last_try = clock.Now() + kWipingPatience;
  for (int tries = kWipingTries; tries > 0 && clock.Now() <= last_try; --tries) {
    const std::optional<double> now_s = port.Time(port.Echo());
    if (!now_s) continue;
    // What lies nearer cannot be taken back, and plays behind the closed attenuator.
    const double start_s = *now_s + kLeastLeadS;
    if (queue_end_s <= start_s) return queue_end_s;
    const double rate_hz = port.OutputRate();
    if (rate_hz <= 0) return std::nullopt;
    const double length_s = std::min(queue_end_s, *now_s + kMostAheadS) - start_s;
    const std::vector<float> zeros(static_cast<std::size_t>(std::ceil(length_s * rate_hz)) + 1);
    if (port.Write(start_s + static_cast<double>(zeros.size()) / rate_hz, zeros) == 0) return start_s;
  }
  return std::nullopt;
}

void Output::Close(Port& port) {
  std::ignore = port.SetAttenuation(0);
}

void Output::OpenIfQuiet() {
  if (is_open_ || !is_cycling_ || !quiet_from_s_) return;
  const std::optional<double> now_s = Time();
  if (!now_s || *now_s < *quiet_from_s_ + kEchoLeadS) return;
  is_open_ = is_audible_ = true;
  disturbances_.back().to_s = std::max(disturbances_.back().to_s, *now_s);
  SetAttenuation(attenuation_);
}

void Output::BeginDisturbance(double from_s) {
  while (!disturbances_.empty() && disturbances_.back().to_s >= from_s) {
    from_s = std::min(from_s, disturbances_.back().from_s);
    disturbances_.pop_back();
  }
  disturbances_.push_back({from_s, kNever});
  if (disturbances_.size() > kRememberedDisturbances) disturbances_.pop_front();
}

}  // namespace qelora::shaker
