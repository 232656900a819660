#include "drivers/ethlink/library.h"

#include "drivers/ethlink/tezo.h"
#include "drivers/ethlink/tika.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::ethlink {

StatusWord Library::Check(int type, const Endpoint& endpoint) {
  constexpr std::size_t kShortestAddress = 7;
  constexpr std::size_t kLongestAddress = 15;
  constexpr int kLowestPort = 1024;
  constexpr int kHighestPort = 65'530;
  const auto& [address, port] = endpoint;
  if (address.size() < kShortestAddress || address.size() > kLongestAddress || port < 1) return result::kNotReady;
  const StreamPorts ports = type == qxadc::kTypeKalda ? Tezo::kPorts : Tika::kPorts;
  return port < kLowestPort || port > kHighestPort || port + ports.dac > UINT16_MAX ? kBadPort : result::kOk;
}

std::shared_ptr<EthernetSlot> Library::MakeSlot(int type, Endpoint endpoint, Timeout open_timeout,
                                                Timeout command_timeout, std::function<void()> on_state_change) {
  const bool is_tezo = type == qxadc::kTypeKalda;
  link::Timeouts& timeouts = is_tezo ? tezo_timeouts_ : tika_timeouts_;
  timeouts.Set(open_timeout, command_timeout);
  link::Context context{type, timeouts, clock_, std::move(on_state_change), stop_keeper_};
  if (is_tezo) return std::make_shared<Tezo>(std::move(context), std::move(endpoint));
  return std::make_shared<Tika>(std::move(context), std::move(endpoint));
}

}  // namespace qelora::drivers::ethlink
