#include "server/acqserver/echo_origins.h"

#include <algorithm>

namespace qelora::acqserver {

void EchoOrigins::Remember(const ChannelTable& table) {
  for (const ChannelRings* rings : table.Listed()) {
    if (rings->entry().Kind != ChannelKind::kDac) continue;
    by_channel_id_[rings->entry().ChanId] = {rings->Origin(), std::max(rings->Origin(), rings->OutputStart())};
  }
}

void EchoOrigins::MoveRepeated(const ChannelTable& table) const {
  for (ChannelRings* rings : table.Listed()) {
    const auto known = by_channel_id_.find(rings->entry().ChanId);
    if (rings->entry().Kind != ChannelKind::kDac || known == by_channel_id_.end()) continue;
    const auto [earliest, latest] = known->second;
    while (rings->Origin() >= earliest && rings->Origin() <= latest) rings->MoveOrigin();
  }
}

}  // namespace qelora::acqserver
