// A digital line or a PWM channel of the first module. Both keep their state when nobody drives them, so they are
// switched off past the server where that cannot do it any more.

#include <algorithm>
#include <cmath>

#include "automation/Regulator/output.h"
#include "qxadc/qxadc.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"

namespace qelora::regulator {
namespace {

constexpr int kModule = 0;
constexpr int kDone = dataport::Code::kOk;

class ModuleOutput : public Output {
 public:
  ModuleOutput(dataport::CDataportCtrl& port, const Settings& settings)
      : port_(port), channel_(settings.output_channel), module_(FirstModule()), kind_(settings.output_kind()) {}

  int Channel() const final { return channel_; }

  bool Adopt(const Settings& settings) final {
    return settings.output_kind() == kind_ && settings.output_channel == channel_ && IsStillFirst() && SetUp(settings);
  }

 protected:
  /// Also makes the next step write the output, whatever the last one did.
  virtual bool SetUp(const Settings& settings) = 0;
  /// The server's calls name the module only by its place.
  bool IsStillFirst() const { return FirstModule() == module_; }

  dataport::CDataportCtrl& port_;
  const int channel_;
  const server::ListedModule module_;

 private:
  server::ListedModule FirstModule() const {
    const server::ModuleS& module = port_.PointAllInfo().Module[kModule];
    return {module.Type, module.Dsp, module.Serial};
  }

  const OutputKind kind_;
};

class LineOutput final : public ModuleOutput {
 public:
  using ModuleOutput::ModuleOutput;
  ~LineOutput() override { SwitchOff(); }

  void Write(const Drive& drive, double) override {
    if (is_high_ == drive.line_high) return;
    if (!drive.line_high) return SwitchOff();
    is_high_.reset();
    if (IsStillFirst() && port_.SetBitDigOutput(kModule, channel_) == kDone) is_high_ = true;
  }

  void Rest(std::optional<double>) override { SwitchOff(); }

 private:
  bool SetUp(const Settings&) override {
    is_high_.reset();
    const int enabled = port_.GetDigOutEnable(kModule), line = 1 << channel_;
    if (enabled < 0 || channel_ >= port_.GetDigBits(kModule)) return false;
    if (enabled & line) return true;
    SwitchOff();  // It must not come on as it becomes an output.
    return port_.SetDigOutEnable(kModule, enabled | line) == kDone;
  }

  void SwitchOff() {
    is_high_.reset();
    if ((IsStillFirst() && port_.ClrBitDigOutput(kModule, channel_) == kDone) ||
        server::CallModule(module_, qxadc::QxClrBitDigOutput, channel_) == qxadc::kOk) {
      is_high_ = false;
    }
  }

  std::optional<bool> is_high_;  ///< empty while it is not known
};

class PwmOutput final : public ModuleOutput {
 public:
  using ModuleOutput::ModuleOutput;
  ~PwmOutput() override { Stop(); }

  void Write(const Drive& drive, double) override {
    const auto duty = static_cast<int>(drive.pwm_duty * counts_ + rounding_);
    if (!IsStillFirst()) return Stop();
    if (is_running_ == true && duty == duty_) return;
    duty_ = duty;
    // The duty first, or the channel would start with an old one.
    const bool is_written = port_.SetOnDutyPWM(kModule, channel_, duty, 0) == kDone &&
                            (is_running_ == true || port_.StartPWM(kModule, channel_) == kDone);
    is_running_ = is_written ? std::optional(true) : std::nullopt;
  }

  void Rest(std::optional<double>) override {
    if (is_running_ != false) Stop();
  }

 private:
  bool SetUp(const Settings& settings) override {
    constexpr double kClockHz = 96e6, kLeastDivider = 48, kFewestCounts = 10, kMostCounts = 1000;
    is_running_.reset();
    // The channel never gives more than the level that the PID law asks for.
    rounding_ = settings.pid_mode ? 0 : 0.5;
    const double clocks_in_period = kClockHz / settings.pwm_frequency;
    const double divider = std::clamp(std::round(clocks_in_period / kMostCounts), kLeastDivider, kClockHz);
    counts_ = static_cast<int>(std::clamp(std::round(clocks_in_period / divider), kFewestCounts, kMostCounts));
    return port_.GetPWMEnable(kModule) == 1 && port_.SetFreqPWM(kModule, static_cast<int>(divider), counts_) == kDone;
  }

  void Stop() {
    const bool is_stopped =
        (IsStillFirst() && port_.StopPWM(kModule, channel_) == kDone) ||
        server::CallModule(module_, qxadc::QxStopPWM, channel_ == 0, channel_ == 1, channel_ == 2) == qxadc::kOk;
    is_running_ = is_stopped ? std::optional(false) : std::nullopt;
  }

  int counts_ = 0;  ///< of a period
  double rounding_ = 0;
  int duty_ = 0;
  std::optional<bool> is_running_;  ///< empty while it is not known
};

}  // namespace

std::unique_ptr<Output> OpenDigitalOutput(dataport::CDataportCtrl& port, const Settings& settings) {
  std::unique_ptr<Output> output;
  if (settings.pwm) {
    output = std::make_unique<PwmOutput>(port, settings);
  } else {
    output = std::make_unique<LineOutput>(port, settings);
  }
  if (!output->Adopt(settings)) return nullptr;
  output->Rest(std::nullopt);
  return output;
}

}  // namespace qelora::regulator
