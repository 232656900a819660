#pragma once

#include "gateways/mbbridge/engine.h"
#include "support/fake_clock.h"

namespace qelora::mbbridge {

/// The engine's tables without its threads and timers. Interface 0 is an RS-485 board, and 1 an SPI board.
struct Tables {
  Tables() {
    interfaces[0].kind = InterfaceKind::kRs485;
    interfaces[1].kind = InterfaceKind::kSpi;
  }

  test::FakeClock clock;
  const SensorMappings mappings = SensorMappings::Open();
  formats::SensorMap& map = *mappings.sensors.As<formats::SensorMap>();
  InterfaceTable interfaces;
  SensorLog log{interfaces, clock};
  EventChannels events{mappings.events};
  ChannelExchange exchange;
  SensorTable sensors{interfaces, map, events, exchange, log};
  ReplyProcessor replies{interfaces, sensors, events, log, clock};
};

}  // namespace qelora::mbbridge
