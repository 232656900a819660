#include <algorithm>
#include <cmath>
#include <vector>

#include "automation/Regulator/output.h"
#include "automation/Regulator/waveform.h"

namespace qelora::regulator {
namespace {

/// Writes each step's samples a lead ahead of the time at which the step was measured.
class DacOutput final : public Output {
 public:
  DacOutput(dataport::CDataportCtrl& port, int channel) : port_(port), channel_(channel) {}
  ~DacOutput() override { port_.RemChanDac(channel_); }

  int Channel() const override { return channel_; }

  bool Adopt(const Settings& settings) override {
    if (settings.output_kind() != OutputKind::kDac || settings.output_channel != channel_) return false;
    settings_ = settings;
    if (port_.GetAttenuation(channel_) != 1) port_.SetAttenuation(channel_, 1);
    return true;
  }

  void Write(const Drive& drive, double time_s) override {
    const double end_s = Put(time_s, [&](float rate_hz) { waveform_.Render(settings_, drive, rate_hz, block_); });
    drive_end_s_ = std::max(drive_end_s_, end_s);
  }

  void Rest(std::optional<double> time_s) override {
    waveform_.Restart();
    TakeDriveBack();
    // An output that is not written to falls silent. These steps only keep the lead right.
    if (time_s) Put(*time_s, [this](float) { std::ranges::fill(block_, 0); });
  }

 private:
  static constexpr double kFirstLeadS = 0.5;
  static constexpr double kLeadStepS = 0.1;
  /// Before this time of the server a late block means only that the module is still starting.
  static constexpr double kSettledS = 3;
  /// A block that starts so far ahead is in time for every module.
  static constexpr double kLeastLeadS = 0.25;

  /// Returns the time at which the block ends; 0 when it was refused.
  double Put(double time_s, auto render) {
    const float rate_hz = port_.FrequencyDac(channel_);
    if (!(rate_hz > 0)) return 0;
    lead_s_ = std::min(lead_s_, std::max(kFirstLeadS, 0.5 * port_.BufferSize() / rate_hz) + behind_s_);
    const std::int64_t end = dataport::SampleAtTime(time_s + lead_s_, rate_hz);
    block_.resize(end - dataport::SampleAtTime(time_s + lead_s_ - kStepS, rate_hz));
    render(rate_hz);
    const double end_s = dataport::TimeOfSample(end, rate_hz);
    const int result = port_.PutData(channel_, end_s, block_);
    if (result == dataport::WriteCode::kOutOfTime && time_s + kStepS > kSettledS) LengthenLead(time_s + kStepS);
    return result == dataport::Code::kOk ? end_s : 0;
  }

  /// Writes silence over what has yet to be played.
  void TakeDriveBack() {
    // No output queues more. Its clock has been set back then, and the queue is gone.
    constexpr double kLongestQueueS = 60;
    const int echo = port_.IdChanDac(channel_);
    const double length_s = echo >= 0 ? drive_end_s_ - port_.CurrentTime(echo) - kLeastLeadS : 0;
    if (length_s > 0 && length_s < kLongestQueueS) {
      block_.assign(static_cast<std::size_t>(length_s * std::max(port_.FrequencyDac(channel_), 0.0f)), 0);
      if (port_.PutData(channel_, drive_end_s_, block_) != dataport::Code::kOk) return;  // The next step tries again.
    }
    drive_end_s_ = 0;
  }

  /// By a quarter of what the next step is behind the output, in whole steps of the lead.
  void LengthenLead(double next_time_s) {
    const int echo = port_.IdChanDac(channel_);
    behind_s_ = echo >= 0 ? std::max(port_.CurrentTime(echo) - next_time_s, 0.0) : 0;
    lead_s_ += std::max(std::trunc(behind_s_ / 4 / kLeadStepS), 1.0) * kLeadStepS;
  }

  dataport::CDataportCtrl& port_;
  const int channel_;
  Settings settings_;
  Waveform waveform_;
  double lead_s_ = kFirstLeadS;
  /// By how much the input was behind the output when a block last came too late.
  double behind_s_ = 0;
  double drive_end_s_ = 0;
  std::vector<float> block_;
};

std::optional<int> FindFreeDacChannel(const dataport::CDataportCtrl& port, int wanted) {
  const int count = port.MaxQuanChanDac();
  wanted = std::min(wanted, count - 1);
  if (wanted >= 0 && port.IsFreeChanDac(wanted) == 0) return wanted;
  for (int channel = 0; channel < count; ++channel) {
    if (port.IsFreeChanDac(channel) == 0) return channel;
  }
  return std::nullopt;
}

}  // namespace

std::unique_ptr<Output> OpenDacOutput(dataport::CDataportCtrl& port, const Settings& settings) {
  const std::optional<int> channel = FindFreeDacChannel(port, settings.output_channel);
  if (!channel) return nullptr;
  auto output = std::make_unique<DacOutput>(port, *channel);
  Settings taken = settings;
  taken.output_channel = *channel;
  if (port.SetChanDac(*channel) != dataport::Code::kOk || !output->Adopt(taken)) return nullptr;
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
