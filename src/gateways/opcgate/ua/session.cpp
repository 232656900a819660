#include "gateways/opcgate/ua/session.h"

#include <algorithm>

namespace qelora::ua {
namespace {

constexpr std::size_t kMostWaitingPublishes = 2 * kMostSubscriptions;
/// So that sessions that nobody takes up do not keep others out for long.
constexpr std::chrono::milliseconds kTimeToActivate = std::chrono::seconds(30);

}  // namespace

void Call::Respond(const Encoder& response, DateTime now) const {
  const std::shared_ptr<Channel> open = channel.lock();
  if (!open) return;
  const bool fits = response.bytes().size() <= open->MostResponseBytes();
  open->Respond(request_id, (fits ? response : BeginResponse(header, now, Status::kBadResponseTooLarge)).bytes());
}

Session::Session(AddressSpace& space, const platform::Clock& clock, const std::shared_ptr<Channel>& channel,
                 std::chrono::milliseconds timeout)
    : space_(space), clock_(clock), timeout_(timeout), channel_(channel), channel_id_(channel->id()) {}

void Session::Activate(const std::shared_ptr<Channel>& channel) {
  if (channel->id() != channel_id_) RefusePublishes(Status::kBadSecureChannelIdInvalid);
  channel_ = channel;
  channel_id_ = channel->id();
  is_activated_ = true;
  last_use_ = clock_.Now();
}

bool Session::HasTimedOut() const {
  return clock_.Now() - last_use_ > (is_activated_ ? timeout_ : std::min(timeout_, kTimeToActivate));
}

void Session::AddTo(Usage& usage) const {
  usage.subscriptions += static_cast<int>(subscriptions_.size());
  for (const auto& [id, subscription] : subscriptions_) usage.items += subscription.ItemCount();
}

void Session::Serve(Service service, Usage usage, Decoder& in, Encoder& out) {
  last_use_ = clock_.Now();
  switch (service) {
    case Service::kBrowse:
      return browser_.Browse(in, out);
    case Service::kBrowseNext:
      return browser_.BrowseNext(in, out);
    case Service::kTranslateBrowsePathsToNodeIds:
      return TranslateBrowsePathsToNodeIds(space_, in, out);
    case Service::kRegisterNodes:
      return RegisterNodes(in, out);
    case Service::kUnregisterNodes:
      in.Operations<NodeId>();
      return;
    case Service::kRead:
      return Read(space_, in, out);
    case Service::kWrite:
      return Write(space_, in, out);
    case Service::kCreateSubscription:
      if (usage.subscriptions >= kMostSubscriptions) throw ServiceFault{Status::kBadTooManySubscriptions};
      return CreateSubscription(in, out);
    case Service::kModifySubscription:
      return NamedSubscription(in).Configure(in, out);
    case Service::kSetPublishingMode:
      return SetPublishingMode(in, out);
    case Service::kRepublish:
      return NamedSubscription(in).Republish(in, out);
    case Service::kDeleteSubscriptions:
      return DeleteSubscriptions(in, out);
    case Service::kCreateMonitoredItems:
      return NamedSubscription(in).CreateItems(space_, kMostMonitoredItems - usage.items, in, out);
    case Service::kModifyMonitoredItems:
      return NamedSubscription(in).ModifyItems(in, out);
    case Service::kSetMonitoringMode:
      return NamedSubscription(in).SetMonitoringMode(in, out);
    case Service::kDeleteMonitoredItems:
      return NamedSubscription(in).DeleteItems(in, out);
    default:
      throw ServiceFault{Status::kBadServiceUnsupported};
  }
}

void Session::QueuePublish(const Call& call, Decoder& in) {
  last_use_ = clock_.Now();
  const std::chrono::milliseconds patience(call.header.timeout_ms);
  WaitingPublish publish{call, {}, patience.count() > 0 ? last_use_ + patience : platform::Clock::SteadyTime::max()};
  const int acknowledgements = in.Count();
  if (acknowledgements > kMostOperations) throw ServiceFault{Status::kBadTooManyOperations};
  for (int i = 0; i < acknowledgements; ++i) {
    const auto found = subscriptions_.find(in.Read<std::uint32_t>());
    const auto number = in.Read<std::uint32_t>();
    publish.acknowledgements.push_back(found != subscriptions_.end() ? found->second.Acknowledge(number)
                                                                     : Status::kBadSubscriptionIdInvalid);
  }
  if (subscriptions_.empty()) throw ServiceFault{Status::kBadNoSubscription};
  if (publishes_.size() == kMostWaitingPublishes) {
    publishes_.front().call.Refuse(Status::kBadTooManyPublishRequests, space_.Now());
    publishes_.pop_front();
  }
  publishes_.push_back(std::move(publish));
  AnswerPublishes();
}

void Session::RefusePublishes(Status status) {
  for (const WaitingPublish& publish : publishes_) publish.call.Refuse(status, space_.Now());
  publishes_.clear();
}

void Session::Tick() {
  if (IsConnected()) last_connected_ = clock_.Now();
  for (auto& [id, subscription] : subscriptions_) subscription.Tick(space_, space_.Now());
  AnswerPublishes();
  std::erase_if(subscriptions_, [](const auto& entry) { return entry.second.HasExpired(); });
  if (subscriptions_.empty()) RefusePublishes(Status::kBadNoSubscription);
}

void Session::CreateSubscription(Decoder& in, Encoder& out) {
  // At random, so that a client that comes back from another session cannot take a new one for its own.
  std::uint32_t id = 0;
  while (id == 0 || subscriptions_.contains(id)) id = platform::FromBytes<std::uint32_t>(RandomBytes(sizeof id));
  Subscription subscription;
  subscription.Configure(in, out << id);
  subscription.SetPublishing(in.Read<bool>());
  subscriptions_.emplace(id, std::move(subscription));
}

void Session::SetPublishingMode(Decoder& in, Encoder& out) {
  const bool is_enabled = in.Read<bool>();
  AnswerEach(in.Operations<std::uint32_t>(), out, [&](std::uint32_t id) {
    const auto found = subscriptions_.find(id);
    if (found != subscriptions_.end()) found->second.SetPublishing(is_enabled);
    out << (found != subscriptions_.end() ? Status::kGood : Status::kBadSubscriptionIdInvalid);
  });
}

void Session::DeleteSubscriptions(Decoder& in, Encoder& out) {
  AnswerEach(in.Operations<std::uint32_t>(), out, [&](std::uint32_t id) {
    out << (subscriptions_.erase(id) ? Status::kGood : Status::kBadSubscriptionIdInvalid);
  });
}

Subscription& Session::NamedSubscription(Decoder& in) {
  const auto found = subscriptions_.find(in.Read<std::uint32_t>());
  if (found == subscriptions_.end()) throw ServiceFault{Status::kBadSubscriptionIdInvalid};
  found->second.KeepAlive();
  return found->second;
}

void Session::AnswerPublishes() {
  const DateTime now = space_.Now();
  std::erase_if(publishes_, [&](const WaitingPublish& publish) {
    const bool is_stale = clock_.Now() > publish.deadline;
    if (is_stale) publish.call.Refuse(Status::kBadTimeout, now);
    return is_stale || publish.call.channel.expired();
  });
  if (publishes_.empty()) return;

  // A client that waits for the server is not silent.
  last_use_ = clock_.Now();
  for (auto& [id, subscription] : subscriptions_) subscription.KeepAlive();
  for (; !publishes_.empty() && !subscriptions_.empty(); publishes_.pop_front()) {
    auto& [id, latest] =
        *std::ranges::max_element(subscriptions_, {}, [](const auto& entry) { return entry.second.TicksLate(); });
    if (!latest.TicksLate()) return;
    const WaitingPublish& publish = publishes_.front();
    Encoder out = BeginResponse(publish.call.header, now);
    latest.Publish(now, publish.call.channel.lock()->MostResponseBytes(), out << id);
    out.Count(publish.acknowledgements.size()).Raw(platform::BytesOf(publish.acknowledgements)) << kEmpty;
    publish.call.Respond(out, now);
  }
}

}  // namespace qelora::ua
