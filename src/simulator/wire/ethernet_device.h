#pragma once

#include <array>

#include "drivers/ethlink/frames.h"
#include "simulator/wire/socket_device.h"

namespace qelora::simulator {

/// A module on the network. Each of its three ports serves its newest connection, and its converters go on when all
/// have ended.
class EthernetDevice : public SocketDevice {
 public:
  /// It listens from now on, or journals why it cannot.
  explicit EthernetDevice(const ModuleSpec& spec);

 private:
  struct Port {
    int number;
    FramePort connection{sizeof(drivers::ethlink::CommandFrame)};
    std::optional<platform::TcpListener> listener{};
  };

  void Serve(std::vector<pollfd>& watched) override;
  void Listen(Port& port);
  void Accept(Port& port);
  void ServeCommands();
  void ServeAdc();
  void ServeDac();

  const QString address_;
  Port commands_;
  Port adc_;
  Port dac_;
  const std::array<Port*, 3> ports_{&commands_, &adc_, &dac_};
  std::jthread thread_;
};

}  // namespace qelora::simulator
