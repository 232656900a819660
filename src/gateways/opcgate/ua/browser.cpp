#include "gateways/opcgate/ua/browser.h"

#include <algorithm>

#include "gateways/opcgate/ua/message.h"

namespace qelora::ua {

Decoder& operator>>(Decoder& in, BrowseDescription& what) {
  in >> what.node >> what.filter.direction >> what.filter.type >> what.filter.includes_subtypes >> what.node_classes;
  in.Skip<std::uint32_t>();  // The fields wanted: all are sent.
  return in;
}

namespace {

using Direction = ReferenceFilter::Direction;

constexpr std::uint32_t kMostReferencesOfANode = 1000;
/// Looked at for one request, which keeps every request short and its response within a message.
constexpr int kMostReferencesOfARequest = 20'000;
constexpr int kMostContinuationPoints = 100;
constexpr qsizetype kContinuationPointBytes = 16;

struct PathStep {
  ReferenceFilter filter;
  QualifiedName name;
};

struct BrowsePath {
  NodeId start;
  std::vector<PathStep> steps;
};

Decoder& operator>>(Decoder& in, BrowsePath& path) {
  in >> path.start;
  for (int left = in.Count(); left > 0; --left) {
    PathStep step;
    in >> step.filter.type;
    step.filter.direction = in.Read<bool>() ? Direction::kInverse : Direction::kForward;
    in >> step.filter.includes_subtypes >> step.name;
    path.steps.push_back(step);
  }
  return in;
}

bool Passes(const AddressSpace& space, const ReferenceFilter& filter, const Reference& reference) {
  if (filter.direction == (reference.is_forward ? Direction::kInverse : Direction::kForward)) return false;
  if (filter.type == NodeId{}) return true;
  const Node* type = space.Find(filter.type);
  return type == reference.type || (type && filter.includes_subtypes && reference.type->IsSubtypeOf(*type));
}

void WriteReference(const Reference& reference, Encoder& out) {
  const Node& target = *reference.target;
  out << reference.type->id << reference.is_forward << target.id << target.name << LocalizedText{target.name.name}
      << target.node_class << (target.type_definition ? target.type_definition->id : NodeId{});
}

void WriteNoReferences(Status status, Encoder& out) {
  out << status << kNull << kEmpty;
}

/// Names are unique among a node's neighbours in one direction, so there is one target at most.
const Node* Follow(const AddressSpace& space, const Node& node, const PathStep& step) {
  const auto leads_there = [&](const auto& entry) {
    return entry.second.target->name == step.name && Passes(space, step.filter, entry.second);
  };
  const auto children = node.references.lower_bound(Node::kFirstSerial);
  if (const auto found = std::find_if(node.references.begin(), children, leads_there); found != children) {
    return found->second.target;
  }
  const Node* child = space.FindChild(node, step.name.name);
  return child && leads_there(*node.references.find(child->serial)) ? child : nullptr;
}

void TranslatePath(const AddressSpace& space, const BrowsePath& path, Encoder& out) {
  const auto refuse = [&](Status status) { out << status << kEmpty; };
  const Node* node = space.Find(path.start);
  if (!node) return refuse(Status::kBadNodeIdUnknown);
  if (path.steps.empty()) return refuse(Status::kBadNothingToDo);
  for (const PathStep& step : path.steps) {
    if (step.name.name.isEmpty()) return refuse(Status::kBadBrowseNameInvalid);
    node = Follow(space, *node, step);
    if (!node) return refuse(Status::kBadNoMatch);
  }
  constexpr std::uint32_t kWholePath = UINT32_MAX;
  (out << Status::kGood).Count(1) << node->id << kWholePath;
}

}  // namespace

void Browser::Browse(Decoder& in, Encoder& out) {
  if (in.Read<NodeId>() != NodeId{}) throw ServiceFault{Status::kBadViewIdUnknown};
  in.Skip<DateTime, std::uint32_t>();  // the view's time and version
  const auto wanted = in.Read<std::uint32_t>();
  const std::uint32_t most = wanted == 0 ? kMostReferencesOfANode : std::min(wanted, kMostReferencesOfANode);
  BeginRequest();
  AnswerEach(in.Operations<BrowseDescription>(), out, [&](const BrowseDescription& what) {
    GoOn({what, most, 0, {}}, out);
  });
}

void Browser::BrowseNext(Decoder& in, Encoder& out) {
  const bool releases = in.Read<bool>();
  BeginRequest();
  AnswerEach(in.Operations<QByteArray>(), out, [&](const QByteArray& point) {
    const auto found = std::ranges::find(cursors_, point, &Cursor::point);
    if (found == cursors_.end()) return WriteNoReferences(Status::kBadContinuationPointInvalid, out);
    const Cursor cursor = *found;
    cursors_.erase(found);
    releases ? WriteNoReferences(Status::kGood, out) : GoOn(cursor, out);
  });
}

void Browser::BeginRequest() {
  references_left_ = kMostReferencesOfARequest;
  points_left_ = kMostContinuationPoints;
}

Status Browser::Check(const BrowseDescription& what) const {
  if (!space_.Find(what.node)) return Status::kBadNodeIdUnknown;
  const Direction direction = what.filter.direction;
  if (direction < Direction::kForward || direction > Direction::kBoth) return Status::kBadBrowseDirectionInvalid;
  // A type of the standard's that this server does not list is valid, and matches nothing.
  const Node* type = space_.Find(what.filter.type);
  const bool may_be_standard = what.filter.type == NodeId::Standard(what.filter.type.number);
  const bool is_valid = type ? type->node_class == NodeClass::kReferenceType : may_be_standard;
  return is_valid ? Status::kGood : Status::kBadReferenceTypeIdInvalid;
}

void Browser::GoOn(Cursor cursor, Encoder& out) {
  const BrowseDescription& what = cursor.what;
  if (const Status status = Check(what); IsBad(status)) return WriteNoReferences(status, out);

  const auto& references = space_.Find(what.node)->references;
  Encoder found;
  std::uint32_t count = 0;
  auto next = references.lower_bound(cursor.next_key);
  for (; next != references.end() && references_left_ > 0; ++next, --references_left_) {
    const Reference& reference = next->second;
    const auto node_class = static_cast<std::uint32_t>(reference.target->node_class);
    if ((what.node_classes != 0 && !(what.node_classes & node_class)) || !Passes(space_, what.filter, reference)) {
      continue;
    }
    if (count == cursor.most_references) break;
    WriteReference(reference, found);
    ++count;
  }

  cursor.point = {};
  if (next != references.end()) {
    if (points_left_ == 0) return WriteNoReferences(Status::kBadNoContinuationPoints, out);
    --points_left_;
    if (std::ssize(cursors_) == kMostContinuationPoints) cursors_.pop_front();
    cursor.next_key = next->first;
    cursor.point = RandomBytes(kContinuationPointBytes);
    cursors_.push_back(cursor);
  }
  (out << Status::kGood << cursor.point).Count(count).Raw(found.bytes());
}

void TranslateBrowsePathsToNodeIds(const AddressSpace& space, Decoder& in, Encoder& out) {
  AnswerEach(in.Operations<BrowsePath>(), out, [&](const BrowsePath& path) { TranslatePath(space, path, out); });
}

void RegisterNodes(Decoder& in, Encoder& out) {
  const std::vector<NodeId> nodes = in.Operations<NodeId>();
  out.Count(nodes.size());
  for (const NodeId& node : nodes) out << node;
}

}  // namespace qelora::ua
