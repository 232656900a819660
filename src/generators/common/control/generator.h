#pragma once

#include <QString>
#include <optional>
#include <vector>

#include "generators/common/control/port.h"

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::shaker {

/// The rates at which tests run, unless the module does not take them.
inline constexpr double kOutputRateHz = 100'000;
inline constexpr double kInputRateHz = 25'000;

/// A module's.
struct Rates {
  double output_hz = kOutputRateHz;
  double input_hz = kInputRateHz;

  bool operator==(const Rates&) const = default;
};

/// As "100 кГц".
QString RateText(double rate_hz);

/// An output of a supported module.
struct GENERATORINFO {
  int dac_channel = -1;
  ChannelId id = 0;
  int type = 0;
  int device_number = 0;
  int serial = 0;
  QString device = {};  ///< The name of the module's group of channels.
  bool has_attenuator = false;
};

/// The output that the program holds to drive the shaker with.
class Generator {
 public:
  enum class RateChange { kNotNeeded, kMade, kFailed };

  /// The port has a DAC connection by the time of the first call.
  explicit Generator(dataport::CDataportCtrl& port) : port_(port) {}

  /// Free or not.
  std::vector<GENERATORINFO> List() const;
  /// Whether another program drives it now.
  bool IsTaken(const GENERATORINFO& output) const;
  /// Not when its module has been replaced by another.
  bool Holds(const GENERATORINFO& output) const;

  /// The output that the user chose or drove last, in any of the shaker programs; 0 for none. The example rig has
  /// nothing to do with the user's own.
  static ChannelId Chosen();
  /// Makes the one that it holds the chosen one.
  void Choose() const;

  /// Takes the chosen output or, as long as there is none, the first that has an attenuator; nothing when that is busy.
  /// Those without go into the system's journal. While it is not there but a module is away, it waits a little for that
  /// to come back.
  void TakeChosen();
  /// Takes this output, and gives back the one that it held. That stays when the server refuses this one.
  void Take(const GENERATORINFO& output);
  void Release();

  const std::optional<GENERATORINFO>& Held() const { return held_; }
  /// Whether it holds an output whose module is there.
  bool IsPresent() const;
  /// The module's model and serial number; empty without an output.
  QString ModuleText() const;

  // Each sets the module's rate unless it is right, and waits until the server has taken it up. Under an open record,
  // also one that is opened meanwhile, no change is needed.
  RateChange SetOutputRate(double rate_hz);
  RateChange SetInputRate(double rate_hz);

 private:
  bool IsAnyAway() const;
  float InputRate() const;

  dataport::CDataportCtrl& port_;
  std::optional<GENERATORINFO> held_;
};

}  // namespace qelora::shaker
