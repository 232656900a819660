#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qxadc/qxadc.h"

namespace qelora::acqserver {

/// How the device-access library names a module.
struct DeviceAddress {
  int type = 0;
  int dsp = 0;

  auto operator<=>(const DeviceAddress&) const = default;
};

/// The ADC side or the DAC side of a module that the server has found.
struct Module : DeviceAddress {
  int serial = 0;
  std::uint32_t instance = 0;  ///< Another one after each plugging-in.
  std::string name;
  qxadc::DeviceInfoBlock info{};
  /// The mapped ring; the view is released with its last user.
  std::shared_ptr<std::int16_t> ring;
  int ring_words = 0;
  bool lost = false;  ///< It no longer answers.
  /// What a module of type 12 said about its sensor.
  std::optional<qxadc::SensorChannel> sensor;
  /// What a simulated module said about the sensors at its first inputs.
  std::vector<qxadc::SensorChannel> simulated_sensors;

  /// Takes the information block anew.
  void Refresh() { qxadc::QxGetDataExt(type, dsp, &info); }

  /// Has the system map every page of the ring now.
  void TouchRing() const {
    constexpr int kWordsPerPage = 2048;
    for (int word = 0; word < ring_words; word += kWordsPerPage) {
      [[maybe_unused]] const volatile std::int16_t sample = ring.get()[word];
    }
  }

  /// The ring as samples of 16 or 32 bits.
  template <typename Sample>
  std::span<Sample> Samples() const {
    return {reinterpret_cast<Sample*>(ring.get()), ring_words * sizeof(std::int16_t) / sizeof(Sample)};
  }
};

/// The modules in the order found. A module with both sides is in both lists.
struct Modules {
  std::vector<Module> adc;
  std::vector<Module> dac;
};

/// Whether bit `index` of a channel mask is set.
constexpr bool HasBit(std::uint32_t mask, int index) {
  return (mask >> index & 1) != 0;
}

}  // namespace qelora::acqserver
