#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <functional>
#include <span>

#include "qxadc/settings.h"
#include "simulator/rig_file.h"
#include "simulator/simulated_module.h"
#include "support/home.h"
#include "support/rig.h"

namespace qelora::simulator {

inline constexpr std::int64_t kEpochS = 1'700'000'000;

/// A module on a clock that the test moves.
struct Desk {
  explicit Desk(const test::RigModule& description)
      : module(Parse(description), [this] {
          return Instant{time, std::chrono::seconds(kEpochS) + time};
        }) {}

  static ModuleSpec Parse(const test::RigModule& description) {
    return ParseRig(test::RigText({description}), test::ScratchPath(""))[0];
  }

  double Clock() const { return std::chrono::duration<double>(time).count(); }

  qxadc::DeviceInfoBlock Run(std::chrono::nanoseconds duration) {
    time += duration;
    return module.GetData();
  }

  void Set(const std::function<void(qxadc::DeviceInfoBlock&)>& change) {
    qxadc::DeviceInfoBlock block = module.GetData();
    change(block);
    module.PutInfo(qxadc::WithSettings(module.Description().type, module.GetData(), block));
  }

  /// With a period of 1000.
  void SetPwm(std::array<int, qxadc::kPwmChannels> duty, std::array<int, qxadc::kPwmChannels> running) {
    qxadc::DeviceInfoBlock block = module.GetData();
    block.pwm.period = 1000;
    std::ranges::copy(duty, block.pwm.duty);
    std::ranges::copy(running, block.pwm.running);
    module.PutData(block);
  }

  void StartBoth() {
    module.Start(qxadc::Side::kDac);
    module.Start(qxadc::Side::kAdc);
  }

  template <typename Sample = std::int16_t>
  std::span<Sample> Ring(qxadc::Side side, std::size_t count = qxadc::kRingBytes / sizeof(Sample)) {
    return {module.Buffer(side).As<Sample>(), count};
  }

  std::chrono::nanoseconds time = std::chrono::milliseconds(250);
  SimulatedModule module;
};

}  // namespace qelora::simulator
