#pragma once

#include <list>

#include "gateways/opcgate/ua/address_space.h"

namespace qelora::ua {

/// Which references of a node a client wants to follow.
struct ReferenceFilter {
  enum class Direction : std::int32_t { kForward, kInverse, kBoth };

  Direction direction = Direction::kForward;
  NodeId type;  ///< Null for any.
  bool includes_subtypes = true;
};

struct BrowseDescription {
  NodeId node;
  ReferenceFilter filter;
  std::uint32_t node_classes = 0;  ///< 0 for any.
};

/// One session's Browse and BrowseNext, with its continuation points.
class Browser {
 public:
  explicit Browser(const AddressSpace& space) : space_(space) {}

  void Browse(Decoder& in, Encoder& out);
  void BrowseNext(Decoder& in, Encoder& out);

 private:
  struct Cursor {
    BrowseDescription what;
    std::uint32_t most_references = 0;
    std::uint64_t next_key = 0;
    QByteArray point;
  };

  void BeginRequest();
  Status Check(const BrowseDescription& what) const;
  /// Writes one BrowseResult.
  void GoOn(Cursor cursor, Encoder& out);

  const AddressSpace& space_;
  /// The oldest first.
  std::list<Cursor> cursors_;
  // What the present request may still take.
  int references_left_ = 0;
  int points_left_ = 0;
};

void TranslateBrowsePathsToNodeIds(const AddressSpace& space, Decoder& in, Encoder& out);
/// Identifiers are found fast as they are, so each is its own registered form.
void RegisterNodes(Decoder& in, Encoder& out);

}  // namespace qelora::ua
