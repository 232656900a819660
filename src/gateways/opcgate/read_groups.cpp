#include "gateways/opcgate/read_groups.h"

#include <algorithm>
#include <cstdlib>

namespace qelora::opcgate {

std::vector<ReadGroup> GroupTags(std::span<const PolledTag> tags, int reach) {
  std::vector<ReadGroup> groups;
  for (const PolledTag& tag : tags) {
    const ObjectType type = tag.settings.object_type;
    const int address = tag.settings.address;
    if (type == ObjectType::kNone) continue;
    if (groups.empty() || groups.back().object_type != type ||
        std::abs(address - groups.back().tags.front().settings.address) > reach) {
      groups.push_back({type, address, address, {}});
    }
    ReadGroup& group = groups.back();
    group.lowest = std::min(group.lowest, address);
    group.highest = std::max(group.highest, address);
    group.tags.push_back(tag);
  }
  return groups;
}

}  // namespace qelora::opcgate
