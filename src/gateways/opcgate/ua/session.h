#pragma once

#include <deque>
#include <map>
#include <memory>

#include "gateways/opcgate/ua/browser.h"
#include "gateways/opcgate/ua/channel.h"
#include "gateways/opcgate/ua/message.h"
#include "gateways/opcgate/ua/subscription.h"

namespace qelora::ua {

/// A request that is still to be answered. Its connection may end first.
struct Call {
  std::weak_ptr<Channel> channel;
  std::uint32_t request_id = 0;
  RequestHeader header;

  /// One that the peer could not take becomes a fault.
  void Respond(const Encoder& response, DateTime now) const;
  void Refuse(Status status, DateTime now) const { Respond(BeginResponse(header, now, status), now); }
};

/// What all sessions together hold.
struct Usage {
  int subscriptions = 0;
  int items = 0;
};

/// One client's continuation points, subscriptions and waiting Publish requests. It outlives its connection, until its
/// time-out.
class Session {
 public:
  Session(AddressSpace& space, const platform::Clock& clock, const std::shared_ptr<Channel>& channel,
          std::chrono::milliseconds timeout);

  std::uint32_t channel_id() const { return channel_id_; }
  bool IsConnected() const { return !channel_.expired(); }
  /// Null after the end of its connection.
  std::shared_ptr<const Channel> channel() const { return channel_.lock(); }
  /// Up to the last tick.
  platform::Clock::SteadyTime last_connected() const { return last_connected_; }
  bool IsActivated() const { return is_activated_; }
  /// On its first channel, or on a new one after that.
  void Activate(const std::shared_ptr<Channel>& channel);
  bool HasTimedOut() const;
  void AddTo(Usage& usage) const;

  /// Any service but Publish. Throws `ServiceFault`.
  void Serve(Service service, Usage usage, Decoder& in, Encoder& out);
  /// It is answered when a subscription has something to say.
  void QueuePublish(const Call& call, Decoder& in);
  void RefusePublishes(Status status);

  /// To be called every `kTick`.
  void Tick();

 private:
  struct WaitingPublish {
    Call call;
    std::vector<Status> acknowledgements;
    platform::Clock::SteadyTime deadline;
  };

  void CreateSubscription(Decoder& in, Encoder& out);
  void SetPublishingMode(Decoder& in, Encoder& out);
  void DeleteSubscriptions(Decoder& in, Encoder& out);
  /// The one whose identifier comes next. Throws `ServiceFault`.
  Subscription& NamedSubscription(Decoder& in);
  void AnswerPublishes();

  AddressSpace& space_;
  const platform::Clock& clock_;
  const std::chrono::milliseconds timeout_;
  std::weak_ptr<Channel> channel_;
  std::uint32_t channel_id_;
  bool is_activated_ = false;
  platform::Clock::SteadyTime last_use_ = clock_.Now();
  platform::Clock::SteadyTime last_connected_ = last_use_;
  Browser browser_{space_};
  std::map<std::uint32_t, Subscription> subscriptions_;
  std::deque<WaitingPublish> publishes_;
};

}  // namespace qelora::ua
