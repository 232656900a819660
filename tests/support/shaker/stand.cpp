#include "support/shaker/stand.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "server/dataport/codes.h"
#include "server/shared/channel_kind.h"
#include "simulator/front_end.h"
#include "simulator/rig_file.h"

namespace qelora::test {
namespace {

constexpr std::chrono::milliseconds kTick{10};
constexpr double kTickS = std::chrono::duration<double>(kTick).count();
constexpr double kEchoLeadS = 0.02;
constexpr double kLeastWriteLeadS = 0.04;
constexpr std::int64_t kQueueFrames = 1 << 20;
constexpr double kReadableS = 10;

simulator::ModuleSpec SpecOf(RigModule module) {
  module.trace.clear();
  return simulator::ParseRig(RigText({module})).front();
}

}  // namespace

shaker::SHAKERINFO ShippedShaker() {
  return {12.5, 12.5, 1.5, 100, 5, 5000, 5, "Верт.", "Пример"};
}

double PeakOf(std::span<const float> samples) {
  float peak = 0;
  for (const float sample : samples) peak = std::max(peak, std::abs(sample));
  return peak;
}

ShakerStand::Ring::Ring(double samples)
    : samples_(std::bit_ceil(static_cast<std::size_t>(samples))), mask_(std::ssize(samples_) - 1) {}

void ShakerStand::Ring::Seek(std::int64_t position) {
  while (end_ < position) Append(std::numeric_limits<float>::quiet_NaN());
  end_ = position;
}

bool ShakerStand::Ring::Copy(std::int64_t end, std::span<float> samples) const {
  std::int64_t position = end - std::ssize(samples);
  if (end > end_ || position < std::max<std::int64_t>(0, end_ - mask_)) return false;
  for (float& sample : samples) sample = samples_[position++ & mask_];
  return true;
}

ShakerStand::ShakerStand(const RigModule& module)
    : module_(module),
      ratio_(std::llround(module.dac_rate_hz / module.rate_hz)),
      queue_(kQueueFrames),
      unattenuated_(module.rate_hz),
      played_(kKeptS * module.rate_hz) {
  const simulator::ModuleSpec spec = SpecOf(module);
  front_end_ = std::make_unique<simulator::FrontEnd>(spec.hardware, spec.surroundings.inputs);
  front_end_->Restart(module.rate_hz, module.dac_rate_hz, 1, {});
  input_range_v_ = spec.hardware.adc.range_v;
  input_step_v_ = simulator::ResolutionVolts(spec.hardware.adc);
  output_step_mv_ = 1000 * simulator::ResolutionVolts(spec.hardware.dac);
  module_.channels.resize(module.inputs.size());
  for (int input = 0; input < module.inputs.size(); ++input)
    channels_[InputId(input)] = {Ring(kKeptS * module.rate_hz)};
  for (int index = 0; index < kPublishedChannels; ++index) {
    channels_[ShakerStand::Published(index)] = {Ring(kReadableS * module.rate_hz)};
  }
  channels_[ShakerStand::Echo()] = {Ring(kReadableS * module.rate_hz)};
  Pass(2);
}

ShakerStand::~ShakerStand() = default;

shaker::LawContext ShakerStand::Context() {
  return {*this, clock_, [this](const shaker::LawEvent& event) { events_.push_back(event); }};
}

shaker::CHANNELINFO ShakerStand::Sensor(int input, shaker::Role role, shaker::Method method) const {
  const RigChannel& channel = module_.channels.at(input);
  return {InputId(input), channel.name, channel.unit, role, method, input, static_cast<float>(channel.sensitivity)};
}

double ShakerStand::Now() const {
  return static_cast<double>(played_.End()) / module_.rate_hz;
}

void ShakerStand::Run(shaker::ControlLaw& law, double seconds) {
  std::ignore = RunUntil(
      law, [] { return false; }, seconds);
}

bool ShakerStand::RunUntil(shaker::ControlLaw& law, const std::function<bool()>& condition, double seconds) {
  constexpr double kStepS = std::chrono::duration<double>(shaker::kLawStep).count();
  for (long steps = std::lround(seconds / kStepS); steps > 0; --steps) {
    law.Step();
    if (condition()) return true;
    Pass(kStepS);
  }
  return false;
}

shaker::JournalEntry ShakerStand::RunUntilAlarm(shaker::ControlLaw& law, double seconds) {
  const std::size_t before = events_.size();
  const auto is_alarmed = [&] {
    return events_.size() > before && events_.back().kind == shaker::LawEvent::Kind::kAlarm;
  };
  return RunUntil(law, is_alarmed, seconds) ? events_.back().entry : shaker::JournalEntry();
}

void ShakerStand::Pass(double seconds) {
  for (long ticks = std::lround(seconds / kTickS); ticks > 0; --ticks) Tick();
}

void ShakerStand::Rewire(const RigModule& module) {
  front_end_->SetInputs(SpecOf(module).surroundings.inputs);
}

void ShakerStand::RestartModules(double pause_s) {
  standstills_.push_back({SampleAt(Now()), SampleAt(Now() + pause_s)});
  is_unplugged_ = false;
}

void ShakerStand::Unplug(double pause_s) {
  RestartModules(pause_s);
  is_unplugged_ = true;
}

void ShakerStand::Freeze(shaker::ChannelId id, bool freeze) {
  Channel& channel = channels_.at(id);
  channel.frozen_at = freeze ? std::optional(channel.ring.End()) : std::nullopt;
}

std::vector<float> ShakerStand::InputBetween(int input, double from_s, double to_s) const {
  return Between(channels_.at(InputId(input)).ring, from_s, to_s);
}

std::vector<float> ShakerStand::OutputBetween(double from_s, double to_s) const {
  return Between(played_, from_s, to_s);
}

int ShakerStand::CountInJournal(const QString& text) const {
  const auto holds_text = [&](const shaker::LawEvent& event) { return event.entry.text.contains(text); };
  return static_cast<int>(std::ranges::count_if(events_, holds_text));
}

double ShakerStand::Rate(shaker::ChannelId channel) {
  return channels_.contains(channel) ? module_.rate_hz : 0;
}

shaker::MeasuringRange ShakerStand::Range(shaker::ChannelId channel) {
  for (int input = 0; input < module_.inputs.size(); ++input) {
    if (InputId(input) != channel) continue;
    const double full_scale = input_range_v_ / module_.channels[input].sensitivity;
    return {-full_scale, full_scale};
  }
  return {};
}

std::optional<double> ShakerStand::Time(shaker::ChannelId id) {
  if (!channels_.contains(id) || (IsAway() && !IsPublished(id))) return std::nullopt;
  const Channel& channel = channels_[id];
  const bool stands_still = IsStandingStill() && !IsPublished(id);
  const std::int64_t end = stands_still ? standstills_.back().from : channel.ring.End();
  return static_cast<double>(channel.frozen_at.value_or(end)) / module_.rate_hz;
}

bool ShakerStand::Fetch(shaker::ChannelId id, double end_s, std::span<float> samples) {
  if (!channels_.contains(id)) return false;
  const Channel& channel = channels_[id];
  const std::int64_t end = SampleAt(end_s);
  const std::int64_t first = end - std::ssize(samples);
  const bool is_there = !channel.is_refused && !HasMissed(id, first, end) && end <= channel.frozen_at.value_or(end);
  if (!is_there || !channel.ring.Copy(end, samples)) return false;
  if (IsPublished(id) || id == Echo()) return true;
  for (const Span& gap : gaps_) {
    for (std::int64_t lost = std::max(first, gap.from); lost < std::min(end, gap.to); ++lost) {
      samples[lost - first] = std::numeric_limits<float>::quiet_NaN();
    }
  }
  return true;
}

bool ShakerStand::HasMissed(shaker::ChannelId id, std::int64_t first, std::int64_t end) {
  if (IsPublished(id)) return false;
  if (id == Echo() && first < SampleAt(Origin())) return true;
  return std::ranges::any_of(standstills_,
                             [&](const Span& standstill) { return first < standstill.to && end > standstill.from; });
}

double ShakerStand::Origin() {
  if (IsAway()) return 0;
  double origin_s = 0;
  for (const Span& standstill : standstills_) {
    if (standstill.to <= played_.End()) origin_s = static_cast<double>(standstill.to) / module_.rate_hz;
  }
  return origin_s;
}

shaker::ChannelId ShakerStand::Echo() {
  return server::DacChannelId(module_.type, module_.serial, 0);
}

shaker::ChannelId ShakerStand::Published(int index) {
  return 1 + index;
}

void ShakerStand::Publish(int index, double end_s, std::span<const float> samples) {
  Ring& ring = channels_.at(Published(index)).ring;
  ring.Seek(SampleAt(end_s) - std::ssize(samples));
  for (const float sample : samples) ring.Append(sample);
}

int ShakerStand::Write(double end_s, std::span<const float> millivolts) {
  if (write_failure_ != 0 && failing_writes_-- > 0) return write_failure_;
  std::int64_t frame = std::llround(end_s * module_.dac_rate_hz) - std::ssize(millivolts);
  const std::int64_t ahead = frame - queued_frames_;
  const bool is_late = static_cast<double>(ahead) < kLeastWriteLeadS * module_.dac_rate_hz;
  if (is_late || ahead > kQueueFrames / 2) return dataport::WriteCode::kOutOfTime;
  for (const float sample : millivolts) queue_[frame++ % kQueueFrames] = sample;
  return 0;
}

bool ShakerStand::SetAttenuation(float factor) {
  Pass(attenuator_delay_s_);
  attenuation_ = factor;
  return true;
}

void ShakerStand::Tick() {
  if (IsStandingStill()) std::ranges::fill(queue_, 0);
  const double now_s = static_cast<double>(++ticks_) * kTickS;
  QueueOutput(SampleAt(now_s + kEchoLeadS) * ratio_);
  SampleInputs(SampleAt(now_s));
  clock_.Advance(kTick);
}

void ShakerStand::QueueOutput(std::int64_t end) {
  const double most = std::ldexp(1, module_.dac_bits - 1) - 1;
  Ring& echo = channels_[Echo()].ring;
  for (; queued_frames_ < end; ++queued_frames_) {
    const float wanted_mv = std::exchange(queue_[queued_frames_ % kQueueFrames], 0);
    const double counts = std::clamp(std::rint(wanted_mv / output_step_mv_), -most, most);
    front_end_->Queue(0, static_cast<std::int32_t>(counts));
    if (queued_frames_ % ratio_ != 0) continue;
    const auto millivolts = static_cast<float>(counts * output_step_mv_);
    unattenuated_.Append(millivolts);
    echo.Append(millivolts * attenuation_);
  }
}

void ShakerStand::SampleInputs(std::int64_t end) {
  std::vector<float> output(end - played_.End());
  unattenuated_.Copy(end, output);
  for (const float millivolts : output) played_.Append(millivolts * attenuation_);

  std::vector<simulator::FrontEnd::Channel> inputs;
  for (int input = 0; input < module_.inputs.size(); ++input) inputs.push_back({input});
  std::vector<std::int32_t> counts(output.size() * inputs.size());
  front_end_->Play(front_end_->DacFramesMet(end), {attenuation_});
  front_end_->Sample(inputs, static_cast<int>(output.size()), counts.data());
  for (const auto& [input, gain] : inputs) {
    Ring& ring = channels_[InputId(input)].ring;
    const double step = input_step_v_ / module_.channels[input].sensitivity;
    for (std::size_t i = input; i < counts.size(); i += inputs.size())
      ring.Append(static_cast<float>(counts[i] * step));
  }
}

shaker::ChannelId ShakerStand::InputId(int input) const {
  return server::AdcChannelId(module_.type, module_.serial, input);
}

std::int64_t ShakerStand::SampleAt(double time_s) const {
  return std::llround(time_s * module_.rate_hz);
}

std::vector<float> ShakerStand::Between(const Ring& ring, double from_s, double to_s) const {
  std::vector<float> samples(SampleAt(to_s) - SampleAt(from_s));
  if (!ring.Copy(SampleAt(to_s), samples)) throw std::out_of_range("the stand does not have that stretch of time");
  return samples;
}

}  // namespace qelora::test
