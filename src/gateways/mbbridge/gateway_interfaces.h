#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <variant>
#include <vector>

#include "gateways/mbbridge/link/gateway_link.h"
#include "gateways/mbbridge/reply_processor.h"

namespace qelora::mbbridge {

/// Keeps an interface entry and a row for each Ethernet gateway, and carries their transfers and streams.
class GatewayInterfaces {
 public:
  /// `on_news` is called on the link's thread, and asks for TakeNews.
  GatewayInterfaces(GatewayLink::AddressSource addresses, InterfaceTable& interfaces, formats::SensorMap& map,
                    SensorTable& sensors, ReplyProcessor& replies, const platform::Clock& clock,
                    std::function<void()> on_news);
  ~GatewayInterfaces();

  void TakeNews();
  /// Connects and disconnects the gateways as the enable flags of their rows say.
  void ApplyGatewayEnable();

 private:
  class Conversation;

  struct Received {
    GatewayLine line;
    QByteArray bytes;
  };
  using News = std::pair<GatewayKey, std::variant<GatewayStatus, Received>>;

  struct Gateway {
    int interface = 0;
    bool is_enabled = false;
    GatewayStatus status = {};
    Conversation* conversation = nullptr;  ///< Its entry's link, while it is connected.
    QByteArray stream = {};                ///< The beginning of a frame.
  };

  void Post(News news);
  void OnGatewayState(const GatewayKey& key, GatewayStatus status);
  void OnGatewayData(const GatewayKey& key, const Received& received);
  Gateway* Admit(const GatewayKey& key);
  void RemoveGoneGateways();

  InterfaceTable& interfaces_;
  formats::SensorMap& map_;
  SensorTable& sensors_;
  ReplyProcessor& replies_;
  const platform::Clock& clock_;
  const std::function<void()> on_news_;
  std::map<GatewayKey, Gateway> gateways_;
  std::mutex news_mutex_;
  std::vector<News> news_;
  GatewayLink link_;
};

}  // namespace qelora::mbbridge
