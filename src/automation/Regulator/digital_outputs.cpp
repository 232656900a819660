// A digital line or a PWM channel of the first module. Both keep their state when nobody drives them, so they are
// switched off past the server where that cannot do it any more.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <mutex>
#include <utility>

#include "automation/Regulator/output.h"
#include "qxadc/qxadc.h"
#include "server/shared/listed_module.h"
#include "server/shared/server_info.h"

namespace qelora::regulator {
namespace {

constexpr int kModule = 0;
constexpr int kDone = dataport::Code::kOk;

/// What a step asks of the output.
struct Order {
  Settings settings;
  int adoption;  ///< The settings are new when it is.
  std::optional<Drive> drive;
};

/// A line or channel as the thread of the host's calls knows it. Only Replace() may be called from another.
class Switch {
 public:
  Switch(dataport::CDataportCtrl& port, int channel) : port_(port), channel_(channel), module_(FirstModule(port)) {}
  virtual ~Switch() = default;

  static server::ListedModule FirstModule(const dataport::CDataportCtrl& port) {
    const server::ModuleS& module = port.PointAllInfo().Module[kModule];
    return {module.Type, module.Dsp, module.Serial};
  }
  /// The server's calls name the module only by its place.
  bool IsStillFirst() const { return FirstModule(port_) == module_; }

  /// Only the latest order counts. Returns the one that has not been carried out.
  std::optional<Order> Replace(std::optional<Order> order) {
    const std::lock_guard lock(mutex_);
    return std::exchange(order_, std::move(order));
  }
  void CarryOut() {
    const std::optional<Order> order = Replace(std::nullopt);
    if (!order) return;
    if (order->adoption != adoption_) {
      // What another program has left on would stay on when this one is killed: it has not switched that on.
      if (adoption_ == 0) SwitchOff();
      if (!IsStillFirst() || !SetUp(order->settings)) return void(SwitchOff());
      adoption_ = order->adoption;
    }
    order->drive ? Write(*order->drive) : Rest();
  }
  /// Returns a `qxadc::Status`.
  virtual int SwitchOff() = 0;

 protected:
  /// Also makes the next order write the output, whatever the last one did.
  virtual bool SetUp(const Settings& settings) = 0;
  virtual void Write(const Drive& drive) = 0;
  virtual void Rest() = 0;

  dataport::CDataportCtrl& port_;
  const int channel_;
  const server::ListedModule module_;

 private:
  std::mutex mutex_;
  std::optional<Order> order_;
  int adoption_ = 0;
};

class Line final : public Switch {
 public:
  using Switch::Switch;

  int SwitchOff() override {
    is_high_ = false;
    const bool is_off = IsStillFirst() && port_.ClrBitDigOutput(kModule, channel_) == kDone;
    return is_off ? int{qxadc::kOk} : server::CallModule(module_, qxadc::QxClrBitDigOutput, channel_);
  }

 private:
  void Write(const Drive& drive) override {
    if (!drive.line_high) return Rest();
    if (!is_high_) is_high_ = IsStillFirst() && port_.SetBitDigOutput(kModule, channel_) == kDone;
  }

  /// At each step, as another program that writes the whole port may bring the line back.
  void Rest() override { SwitchOff(); }

  bool SetUp(const Settings&) override {
    is_high_ = false;
    const int enabled = port_.GetDigOutEnable(kModule);
    if (enabled < 0) return false;
    if (enabled & 1 << channel_) return true;
    SwitchOff();  // It must not come on as it becomes an output.
    return server::CallModule(module_, server::MakeLineOutput, channel_) == qxadc::kOk;
  }

  bool is_high_ = false;  ///< For certain.
};

class PwmChannel final : public Switch {
 public:
  using Switch::Switch;

  int SwitchOff() override {
    is_running_.reset();
    const bool is_stopped = IsStillFirst() && port_.StopPWM(kModule, channel_) == kDone;
    const int status = is_stopped
                           ? int{qxadc::kOk}
                           : server::CallModule(module_, qxadc::QxStopPWM, channel_ == 0, channel_ == 1, channel_ == 2);
    if (status == qxadc::kOk) is_running_ = false;
    return status;
  }

 private:
  void Write(const Drive& drive) override {
    // The module's channels share one period, which another program may have changed. The server's table may hold one
    // that the module has never got.
    qxadc::DeviceInfoBlock block{};
    if (!IsStillFirst() || server::CallModule(module_, qxadc::AdcGetInfo, &block) != qxadc::kOk) {
      return void(SwitchOff());
    }
    const auto duty = static_cast<int>(drive.duty * block.pwm.period + rounding_);
    if (is_running_ == true && duty == duty_) return;
    duty_ = duty;
    // The duty first, or the channel would start with an old one.
    const bool is_written = port_.SetOnDutyPWM(kModule, channel_, duty, 0) == kDone &&
                            (is_running_ == true || port_.StartPWM(kModule, channel_) == kDone);
    is_running_ = is_written ? std::optional(true) : std::nullopt;
  }

  void Rest() override {
    if (is_running_ != false) SwitchOff();
  }

  bool SetUp(const Settings& settings) override {
    constexpr double kClockHz = 96e6, kLeastDivider = 48, kFewestCounts = 10, kMostCounts = 1000;
    is_running_.reset();
    // The channel never gives more than the level that the PID law asks for.
    rounding_ = settings.pid_mode ? 0 : 0.5;
    const double clocks_in_period = kClockHz / settings.pwm_frequency;
    const double divider = std::clamp(std::round(clocks_in_period / kMostCounts), kLeastDivider, kClockHz);
    const double counts = std::clamp(std::round(clocks_in_period / divider), kFewestCounts, kMostCounts);
    return port_.SetFreqPWM(kModule, static_cast<int>(divider), static_cast<int>(counts)) == kDone;
  }

  double rounding_ = 0;
  int duty_ = 0;
  std::optional<bool> is_running_;  ///< empty while it is not known
};

/// Passes each step's order on, and waits for none.
class DigitalOutput final : public Output {
 public:
  DigitalOutput(HostCalls& calls, dataport::CDataportCtrl& port, const Settings& settings)
      : calls_(calls), port_(port), kind_(settings.output_kind()), channel_(settings.output_channel) {
    if (settings.pwm) {
      switch_ = std::make_shared<PwmChannel>(port, channel_);
    } else {
      switch_ = std::make_shared<Line>(port, channel_);
    }
  }
  ~DigitalOutput() override {
    switch_->Replace(std::nullopt);
    // Nobody else repeats it now, and an "on" that still waits at the host would be carried out first.
    calls_.Add([&calls = calls_, output = switch_] { calls.Repeat([&] { return output->SwitchOff(); }); });
  }

  bool Adopt(const Settings& settings) override {
    const bool is_same = settings.output_kind() == kind_ && settings.output_channel == channel_;
    if (!is_same || !switch_->IsStillFirst()) return false;
    settings_ = settings;
    ++adoption_;
    // The host has published both.
    return settings.pwm ? port_.GetPWMEnable(kModule) == 1
                        : port_.GetDigOutEnable(kModule) >= 0 && channel_ < port_.GetDigBits(kModule);
  }

  void Write(const Drive& drive, double) override { Pass(drive); }
  void Rest(std::optional<double>) override { Pass(std::nullopt); }
  void KeepOff() override {
    constexpr std::chrono::duration<double> kLongestPause(2 * kStepS);
    const bool is_low = !settings_.pwm && !is_driven_high_;
    if (is_low && Clock::now() - passed_at_ > kLongestPause) Pass(std::nullopt);
  }

 private:
  using Clock = std::chrono::steady_clock;

  void Pass(const std::optional<Drive>& drive) {
    is_driven_high_ = drive && drive->line_high;
    passed_at_ = Clock::now();
    if (switch_->Replace(Order{settings_, adoption_, drive})) return;
    calls_.Add([output = switch_] { output->CarryOut(); });
  }

  HostCalls& calls_;
  dataport::CDataportCtrl& port_;
  const OutputKind kind_;
  const int channel_;
  std::shared_ptr<Switch> switch_;
  Settings settings_;
  int adoption_ = 0;
  bool is_driven_high_ = false;
  Clock::time_point passed_at_;
};

}  // namespace

std::unique_ptr<Output> OpenDigitalOutput(HostCalls& calls, dataport::CDataportCtrl& port, const Settings& settings) {
  auto output = std::make_unique<DigitalOutput>(calls, port, settings);
  if (!output->Adopt(settings)) return nullptr;
  output->Rest(std::nullopt);
  return output;
}

}  // namespace qelora::regulator
