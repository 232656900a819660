#pragma once

#include <span>
#include <vector>

#include "gateways/opcgate/items.h"

namespace qelora::opcgate {

struct PolledTag {
  QString path;
  TagSettings settings;
};

/// The tags that one request reads.
struct ReadGroup {
  ObjectType object_type;
  int lowest;
  int highest;
  std::vector<PolledTag> tags;

  int Quantity() const { return highest - lowest + 1; }
};

/// A tag joins the group before it when it is of the same object type and at most `reach` addresses from the group's
/// first tag. Tags without an object type are left out.
std::vector<ReadGroup> GroupTags(std::span<const PolledTag> tags, int reach = 1);

}  // namespace qelora::opcgate
