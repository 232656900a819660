#pragma once

#include <QString>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "generators/common/control/channel_setup.h"
#include "generators/common/control/generator.h"
#include "generators/common/control/port.h"

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::shaker {

/// The data server as a `Port`. Any thread may use it.
class ServerPort : public Port {
 public:
  /// `data` holds the output, and `publisher` the program's own channels. Both outlive the port.
  ServerPort(dataport::CDataportCtrl& data, dataport::CDataportCtrl& publisher, const GENERATORINFO& output);

  /// For the test that is about to begin, while no other thread uses the port. A law reckons with the rates, units and
  /// sensitivities of its start, so a sensor is not read, and the output not written, while theirs are other than now.
  void HoldSettings(const std::vector<CHANNELINFO>& rows);
  /// Of the output's module at that start.
  Rates HeldRates() const { return held_rates_.value_or(Rates()); }

  double Rate(ChannelId channel) override;
  std::optional<double> Time(ChannelId channel) override;
  ChannelId Echo() override { return echo_; }
  double Origin() override;
  double OutputRate() override;
  ChannelId Published(int index) override;
  void Publish(int index, double end_s, std::span<const float> samples) override;

 private:
  struct SensorSettings {
    double rate_hz;
    QString unit;
    float sensitivity;
    float amplifier;  ///< The factor of an outside one.
  };

  bool Fetch(ChannelId channel, double end_s, std::span<float> samples) override;
  MeasuringRange Range(ChannelId channel) override;
  int Write(double end_s, std::span<const float> millivolts) override;
  bool SetAttenuation(float factor) override;

  /// Where the server's time zero lies in the port's time. The server's time begins anew at 0 when a record is closed,
  /// and with a timed start; the port's goes on, so that to a law this is a restart of the modules like any other.
  double TimeZero();
  /// Negative when it is not listed.
  int EchoIndex() const;
  /// Whether the output's number still means the output that it meant at first.
  bool HasOutput() const;
  bool HasHeldSettings(ChannelId channel, int index) const;
  bool HasHeldOutputRates();

  dataport::CDataportCtrl& data_;
  dataport::CDataportCtrl& publisher_;
  const int dac_channel_;
  const ChannelId echo_;
  std::map<ChannelId, SensorSettings> held_sensors_;
  std::optional<Rates> held_rates_;
  std::mutex time_mutex_;  ///< Of the next three.
  std::uint32_t time_zeros_;
  double time_zero_s_ = 0;
  /// How far the output had come when it was last asked.
  double latest_s_ = 0;
};

}  // namespace qelora::shaker
