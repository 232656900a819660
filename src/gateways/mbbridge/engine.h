#pragma once

#include <QTimer>

#include "gateways/mbbridge/gateway_interfaces.h"
#include "gateways/mbbridge/map_service.h"
#include "platform/wakeup.h"

namespace qelora::mbbridge {

/// The two mappings, all zeros.
struct SensorMappings {
  /// Throws std::runtime_error when one cannot be had.
  static SensorMappings Open();

  platform::NamedMapping sensors;
  platform::NamedMapping events;
};

/// Where sensors are looked for.
struct Surroundings {
  drivers::BoardBus* boards = nullptr;
  GatewayLink::AddressSource addresses;
};

/// The MODBUS master: finds the sensors, polls them and serves the mappings, from the event loop of its thread. That
/// thread alone knows the tables; those of the boards, the gateways and the data exchange values with it.
class Engine {
 public:
  Engine(const SensorMappings& mappings, Surroundings surroundings, ChannelExchange& exchange,
         const platform::Clock& clock);

 private:
  void Tick();
  void ProbeNextNode();
  /// Takes what the interfaces have brought, and gives each free one its next request.
  void Serve();
  void TakeReply(int interface, const SensorTransfer& reply);
  std::optional<SensorTransfer> NextRequest(int interface);
  std::optional<SensorTransfer> NextWaitingRequest(int interface);

  const platform::Clock& clock_;
  platform::Wakeup news_;
  InterfaceTable interfaces_;
  SensorLog log_;
  EventChannels events_;
  SensorTable sensors_;
  ReplyProcessor replies_;
  InterfaceBoards boards_;
  GatewayInterfaces gateways_;
  MapService map_service_;
  int probed_node_ = 0;
  QTimer tick_timer_;
  QTimer write_timer_;
  QTimer poll_timer_;
};

}  // namespace qelora::mbbridge
