#pragma once

#include <QIcon>

#include "gateways/opcgate/tag_model.h"

namespace qelora::opcgate {

/// The pictures of the root, a node, one without its port, a read-only tag and a writable one.
class ItemIcons {
 public:
  ItemIcons();

  const QIcon& Of(const tagTree& item) const;

 private:
  QIcon root_;
  QIcon node_;
  QIcon node_without_port_;
  QIcon read_only_;
  QIcon writable_;
};

}  // namespace qelora::opcgate
