#include "gateways/opcgate/ua/channel.h"

#include <algorithm>
#include <utility>

#include "gateways/opcgate/ua/message.h"

namespace qelora::ua {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t kProtocolVersion = 0;
constexpr std::uint32_t kSmallestChunk = 8192;
constexpr std::uint32_t kLargestChunk = 65536;
/// Type, part and size.
constexpr qsizetype kChunkHeadBytes = 8;
/// With channel, token, sequence number and request.
constexpr qsizetype kMessageHeadBytes = kChunkHeadBytes + 16;

constexpr char kFinalPart = 'F';
constexpr char kEarlierPart = 'C';
constexpr char kAbortedPart = 'A';

constexpr auto kTimeToOpen = 10s;
constexpr std::uint32_t kShortestTokenMs = 1000;
constexpr std::uint32_t kLongestTokenMs = 3'600'000;
/// For a renewal that a busy network or peer has delayed.
constexpr auto kTokenGrace = 10s;

/// Sequence numbers begin anew, below this, when they are this near to their end.
constexpr std::uint32_t kWrapMargin = 1024;

enum class TokenRequest : std::int32_t { kIssue, kRenew };

void Require(bool condition, Status status) {
  if (!condition) throw ProtocolError{status};
}

}  // namespace

Channel::Channel(std::uint32_t id, in_addr_t host, const platform::Clock& clock,
                 std::function<void(const QByteArray&)> send)
    : id_(id),
      host_(host),
      clock_(clock),
      send_(std::move(send)),
      deadline_(clock.Now() + kTimeToOpen),
      most_received_chunk_(kSmallestChunk) {}

std::optional<Channel::Request> Channel::NextRequest() {
  while (!IsClosed() && received_.size() >= kChunkHeadBytes) {
    const qsizetype size = platform::FromBytes<std::uint32_t>(QByteArrayView(received_).sliced(4));
    Require(size >= kChunkHeadBytes, Status::kBadDecodingError);
    Require(size <= most_received_chunk_, Status::kBadTcpMessageTooLarge);
    if (received_.size() < size) break;
    const QByteArray chunk = received_.first(size);
    received_.remove(0, size);
    Decoder in(QByteArrayView(chunk).sliced(kChunkHeadBytes));
    if (std::optional<Request> request = TakeChunk(QByteArrayView(chunk).first(3), chunk[3], in)) return request;
  }
  return std::nullopt;
}

std::optional<Channel::Request> Channel::TakeChunk(QByteArrayView type, char part, Decoder& in) {
  const bool is_message = type == "MSG" && state_ == State::kOpen;
  Require(part == kFinalPart || (is_message && (part == kEarlierPart || part == kAbortedPart)),
          Status::kBadTcpMessageTypeInvalid);
  if (is_message) {
    CheckToken(in);
    const std::uint32_t request_id = CheckSequence(in);
    if (!unfinished_) unfinished_ = {request_id, {}};
    Require(unfinished_->id == request_id, Status::kBadSequenceNumberInvalid);
    Require(unfinished_->body.size() + in.Rest().size() <= kMostMessageBytes, Status::kBadTcpMessageTooLarge);
    unfinished_->body.append(in.Rest());
    if (part == kAbortedPart) unfinished_.reset();
    if (part == kFinalPart) return std::exchange(unfinished_, std::nullopt);
  } else if (state_ == State::kNew) {
    Require(type == "HEL", Status::kBadTcpMessageTypeInvalid);
    Greet(in);
  } else if (type == "OPN") {
    Open(in);
  } else {
    Require(type == "CLO", Status::kBadTcpMessageTypeInvalid);
    state_ = State::kClosed;
  }
  return std::nullopt;
}

void Channel::Greet(Decoder& in) {
  std::uint32_t version = 0, peer_receives = 0, peer_sends = 0, most_bytes = 0, most_chunks = 0;
  (in >> version >> peer_receives >> peer_sends >> most_bytes >> most_chunks).Skip<QString>();
  Require(std::min(peer_receives, peer_sends) >= kSmallestChunk, Status::kBadTcpNotEnoughResources);
  most_received_chunk_ = std::min(peer_sends, kLargestChunk);
  most_sent_chunk_ = std::min(peer_receives, kLargestChunk);
  most_response_bytes_ = kMostMessageBytes;
  for (const qsizetype limit : {qsizetype{most_bytes}, most_chunks * (most_sent_chunk_ - kMessageHeadBytes)}) {
    if (limit != 0) most_response_bytes_ = std::min(most_response_bytes_, limit);
  }

  constexpr std::uint32_t kAnyNumberOfChunks = 0;
  Encoder out;
  out << kProtocolVersion << static_cast<std::uint32_t>(most_received_chunk_)
      << static_cast<std::uint32_t>(most_sent_chunk_) << std::uint32_t{kMostMessageBytes} << kAnyNumberOfChunks;
  SendChunk("ACKF", out);
  state_ = State::kGreeted;
}

void Channel::Open(Decoder& in) {
  const auto channel = in.Read<std::uint32_t>();
  Require(state_ == State::kGreeted || channel == id_, Status::kBadTcpSecureChannelUnknown);
  Require(in.Read<QString>() == kSecurityPolicyNone, Status::kBadSecurityPolicyRejected);
  in.Skip<QByteArray, QByteArray>();  // certificates
  const std::uint32_t request_id = CheckSequence(in);
  const auto request = in.Read<RequestHeader>();
  Require(request.service == Service::kOpenSecureChannel, Status::kBadDecodingError);
  in.Skip<std::uint32_t>();  // version
  Require(in.Read<TokenRequest>() == (state_ == State::kOpen ? TokenRequest::kRenew : TokenRequest::kIssue),
          Status::kBadRequestTypeInvalid);
  Require(in.Read<std::int32_t>() == kSecurityModeNone, Status::kBadSecurityModeRejected);
  in.Skip<QByteArray>();  // nonce
  const std::uint32_t lifetime_ms = std::clamp(in.Read<std::uint32_t>(), kShortestTokenMs, kLongestTokenMs);

  ++newest_token_;
  if (state_ != State::kOpen) token_ = newest_token_;
  state_ = State::kOpen;
  deadline_ = clock_.Now() + std::chrono::milliseconds(lifetime_ms) * 5 / 4 + kTokenGrace;

  const DateTime now = ToDateTime(clock_.WallNow());
  Encoder out;
  out << id_ << QString(kSecurityPolicyNone) << kNull << kNull << ++sent_sequence_ << request_id;
  out.Raw(BeginResponse(request, now).bytes());
  out << kProtocolVersion << id_ << newest_token_ << now << lifetime_ms << kNull;
  SendChunk("OPNF", out);
}

void Channel::CheckToken(Decoder& in) {
  Require(in.Read<std::uint32_t>() == id_, Status::kBadTcpSecureChannelUnknown);
  const auto token = in.Read<std::uint32_t>();
  Require(token >= token_ && token <= newest_token_, Status::kBadSecureChannelTokenUnknown);
  token_ = token;
}

std::uint32_t Channel::CheckSequence(Decoder& in) {
  const auto sequence = in.Read<std::uint32_t>();
  if (const std::optional<std::uint32_t> last = std::exchange(received_sequence_, sequence)) {
    const bool has_wrapped = *last > UINT32_MAX - kWrapMargin && sequence < kWrapMargin;
    Require(sequence == *last + 1 || has_wrapped, Status::kBadSequenceNumberInvalid);
  }
  return in.Read<std::uint32_t>();
}

void Channel::Respond(std::uint32_t request_id, const QByteArray& body) {
  for (QByteArrayView rest = body; !rest.isEmpty();) {
    const qsizetype size = std::min(rest.size(), most_sent_chunk_ - kMessageHeadBytes);
    Encoder out;
    (out << id_ << token_ << ++sent_sequence_ << request_id).Raw(rest.first(size));
    rest = rest.sliced(size);
    SendChunk(rest.isEmpty() ? "MSGF" : "MSGC", out);
  }
}

void Channel::Fail(Status status) {
  SendChunk("ERRF", Encoder() << status << kNull);
  state_ = State::kClosed;
}

void Channel::CheckTime() {
  if (clock_.Now() > deadline_) Fail(Status::kBadTimeout);
}

void Channel::SendChunk(QByteArrayView type_and_part, const Encoder& rest) {
  if (IsClosed()) return;
  send_(Encoder().Raw(type_and_part).Count(kChunkHeadBytes + rest.bytes().size()).Raw(rest.bytes()).bytes());
}

}  // namespace qelora::ua
