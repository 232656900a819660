#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "automation/Regulator/dac_schedule.h"
#include "automation/Regulator/output.h"
#include "automation/Regulator/waveform.h"

namespace qelora::regulator {
namespace {

class DacOutput final : public Output {
 public:
  DacOutput(dataport::CDataportCtrl& port, int channel) : port_(port), channel_(channel) {}
  ~DacOutput() override { port_.RemChanDac(channel_); }

  bool HasPlayedOn() override {
    const std::optional<double> time_s = OutputTime();
    if (!time_s) return false;
    const std::optional<double> before_s = std::exchange(seen_s_, time_s);
    return before_s && before_s != time_s;
  }

  bool Adopt(const Settings& settings) override {
    if (settings.output_kind() != OutputKind::kDac || settings.output_channel != channel_ || IsOfAnotherModule()) {
      return false;
    }
    settings_ = settings;
    if (port_.GetAttenuation(channel_) != 1) port_.SetAttenuation(channel_, 1);
    return true;
  }

  void Write(const Drive& drive, double time_s) override {
    const double end_s = Put(time_s, [&](float rate_hz, std::span<float> step, std::span<float> held) {
      waveform_.Render(settings_, drive, rate_hz, step);
      Waveform(waveform_).Render(settings_, drive, rate_hz, held);
    });
    drive_end_s_ = std::max(drive_end_s_, end_s);
  }

  void Rest(std::optional<double> time_s) override {
    waveform_.Restart();
    TakeDriveBack();
    // An output that is not written to falls silent. These steps only keep the lead right.
    if (time_s) Put(*time_s, [this](auto...) { std::ranges::fill(block_, 0); });
  }

 private:
  /// Before this time of the server a late block means only that the module is still starting.
  static constexpr double kSettledS = 3;

  /// Returns the time at which the block ends; 0 when it was refused.
  double Put(double time_s, auto render) {
    if (IsOfAnotherModule()) return 0;
    const float rate_hz = port_.FrequencyDac(channel_);
    if (!(rate_hz > 0)) return 0;
    const auto [first, end, held_end] = schedule_.Place(time_s, OutputTime().value_or(0), rate_hz);
    block_.resize(held_end - first);
    const std::span<float> block = block_;
    render(rate_hz, block.first(end - first), block.subspan(end - first));
    const double end_s = dataport::TimeOfSample(held_end, rate_hz);
    const int result = port_.PutData(channel_, end_s, block_);
    if (time_s + kStepS > kSettledS) schedule_.NoteResult(result == dataport::WriteCode::kOutOfTime);
    return result == dataport::Code::kOk ? end_s : 0;
  }

  /// The server gives a new module's output the place of one that is away.
  bool IsOfAnotherModule() {
    int id = 0;
    port_.IdChanDac(channel_, &id);
    if (id_ == 0) id_ = id;
    return id != 0 && id != id_;
  }

  /// Writes silence over what has yet to be played.
  void TakeDriveBack() {
    // No output queues more. Its clock has been set back then, and the queue is gone.
    constexpr double kLongestQueueS = 60;
    const double length_s = drive_end_s_ - OutputTime().value_or(drive_end_s_) - DacSchedule::kLeastLeadS;
    if (length_s > 0 && length_s < kLongestQueueS) {
      block_.assign(static_cast<std::size_t>(length_s * std::max(port_.FrequencyDac(channel_), 0.0f)), 0);
      if (port_.PutData(channel_, drive_end_s_, block_) != dataport::Code::kOk) return;  // The next step tries again.
    }
    drive_end_s_ = 0;
  }

  /// How far the output has played; empty while it is not listed.
  std::optional<double> OutputTime() const {
    const int echo = port_.IdChanDac(channel_);
    return echo >= 0 ? std::optional(port_.CurrentTime(echo)) : std::nullopt;
  }

  dataport::CDataportCtrl& port_;
  const int channel_;
  int id_ = 0;  ///< 0 as long as it has not been there.
  Settings settings_;
  Waveform waveform_;
  DacSchedule schedule_;
  double drive_end_s_ = 0;
  std::optional<double> seen_s_;  ///< The output's time.
  std::vector<float> block_;
};

}  // namespace

std::unique_ptr<Output> OpenDacOutput(dataport::CDataportCtrl& port, const Settings& settings) {
  const int channel = settings.output_channel;
  if (port.IsFreeChanDac(channel) != 0) return nullptr;
  auto output = std::make_unique<DacOutput>(port, channel);
  if (port.SetChanDac(channel) != dataport::Code::kOk || !output->Adopt(settings)) return nullptr;
  return output;
}

std::optional<double> DacLevelLimit(const dataport::CDataportCtrl& port, int dac_channel) {
  constexpr double kUsableShare = 0.9;
  const double full_scale = port.MaxLevel(port.IdChanDac(dac_channel));
  if (!(full_scale > 0)) return std::nullopt;
  const double attenuation = port.GetAttenuation(dac_channel);
  return full_scale * kUsableShare * (attenuation > 0 ? attenuation : 1);
}

}  // namespace qelora::regulator
