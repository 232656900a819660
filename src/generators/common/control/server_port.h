#pragma once

#include "generators/common/control/port.h"

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::shaker {

/// The data server as a `Port`. Any thread may use it.
class ServerPort : public Port {
 public:
  /// `data` holds the output `dac_channel`, and `publisher` the program's own channels. Both outlive the port.
  ServerPort(dataport::CDataportCtrl& data, dataport::CDataportCtrl& publisher, int dac_channel);

  double Rate(ChannelId channel) override;
  std::optional<double> Time(ChannelId channel) override;
  bool Read(ChannelId channel, double end_s, std::span<float> samples) override;
  ChannelId Echo() override { return echo_; }
  double Origin() override;
  double OutputRate() override;
  ChannelId Published(int index) override;
  void Publish(int index, double end_s, std::span<const float> samples) override;

 private:
  int Write(double end_s, std::span<const float> millivolts) override;
  bool SetAttenuation(float factor) override;

  /// Whether the output's number still means the output that it meant at first.
  bool HasOutput() const;

  dataport::CDataportCtrl& data_;
  dataport::CDataportCtrl& publisher_;
  const int dac_channel_;
  ChannelId echo_ = 0;
};

}  // namespace qelora::shaker
