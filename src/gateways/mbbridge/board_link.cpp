#include "gateways/mbbridge/board_link.h"

#include <map>
#include <set>

#include "drivers/boards/spi_link.h"
#include "formats/crc16.h"
#include "formats/late_replies.h"
#include "platform/thread_priority.h"

namespace qelora::mbbridge {
namespace {

using namespace std::chrono_literals;
using drivers::BoardStatus;
using formats::ModbusStatus;

constexpr std::uint32_t kLeastLineWord = 150;
constexpr std::uint32_t kMostLineWord = 3'000'001;
constexpr std::uint32_t kUsualLineWord = 57'600;

constexpr std::size_t kMostRtuFrameBytes = 1600;
constexpr qsizetype kMostHeardBytes = 1600;
/// So many reads in a row without a byte end the wait for a reply.
constexpr int kSilentReads = 3;
/// Of the reply to a read, without its data.
constexpr int kReadFrameBytes = 5;
constexpr int kMostBitsInByte = 11;
/// What separates two frames on a line.
constexpr int kSilentBytes = 4;
constexpr auto kLeastSilence = 2ms;
constexpr auto kRecoveryPause = 30ms;
constexpr auto kSpiReadyPatience = 5s;
/// A reply may come twice so much later.
constexpr auto kLatestCopy = 1s;
/// Where the same samples come again, as from a switch.
constexpr auto kPauseAfterVainProof = 20s;

/// An RTU frame; empty when the transfer does not fit the buffer.
QByteArrayView RtuFrame(const formats::ModbusTransfer& transfer, std::span<char> buffer) {
  return {buffer.data(), std::max(0, formats::BuildModbusRequest(transfer, buffer, formats::ModbusForm::kRtu))};
}

class SerialConversation {
 public:
  SerialConversation(std::shared_ptr<drivers::SerialBoard> board, LineWord line, const platform::Clock& clock)
      : board_(std::move(board)),
        baud_(line.Baud()),
        read_timeout_(static_cast<int>(100'000.0 / line.word + 5.5)),
        silence_(std::max(kLeastSilence, std::chrono::milliseconds(kSilentBytes * kMostBitsInByte * 1000 / baud_))),
        clock_(clock) {}

  bool operator()(SensorTransfer& transfer, const std::stop_token& stop) {
    transfer.is_sent = false;
    taken_.clear();
    const bool is_there = Converse(transfer, stop);
    transfer.taken = taken_;
    return is_there;
  }

 private:
  struct Unanswered {
    formats::ModbusTransfer request;
    Time asked;
  };

  struct Poll {
    int node;
    QByteArray data;
    Time time;
  };

  bool Converse(SensorTransfer& transfer, const std::stop_token& stop) {
    if (transfer.reads_events) return Exchange(transfer, transfer.is_patient, stop);
    // Every sensor has a header there, and all other reads are of an even number of registers.
    const formats::ModbusTransfer check{transfer.node, formats::ModbusFunction::kReadHoldingRegisters, 0, 3};
    bool is_there = true;
    late_replies_.Exchange(transfer, check, [&](formats::ModbusTransfer& each) {
      is_there = is_there && Exchange(each, transfer.is_patient, stop);
      if (&each == &transfer) {
        transfer.asked = sent_;
        transfer.is_sent = true;
      }
      if (each.IsAnswered()) return;
      if (each.function == formats::ModbusFunction::kReadInputRegisters) NoteLostPoll(each);
      if (IsHeaderRead(each) && each.start_register == 0) unanswered_[each.node] = {each, sent_};
    });
    return is_there && (!MayBeCopy(transfer) || Prove(transfer, check, stop));
  }

  /// A reply that comes twice would pass for that to the next poll, and so shift all that follow.
  bool MayBeCopy(const formats::ModbusTransfer& transfer) {
    if (transfer.status != ModbusStatus::kGood || transfer.function != formats::ModbusFunction::kReadInputRegisters)
      return false;
    const Time now = clock_.Now();
    std::erase_if(polls_, [&](const Poll& each) { return now - each.time > kLatestCopy; });
    const Poll poll{transfer.node, transfer.Data().toByteArray(), now};
    const bool is_known =
        std::ranges::any_of(polls_, [&](const Poll& each) { return each.node == poll.node && each.data == poll.data; });
    polls_.push_back(poll);
    auto& vain = vain_proofs_[{transfer.node, transfer.start_register}];
    std::erase_if(vain, [&](const auto& each) { return now - each.second > kPauseAfterVainProof; });
    return is_known && !poll.data.isEmpty() && !vain.contains(poll.data);
  }

  /// If it was a copy, its own reply comes before that to a check, and its samples are lost.
  bool Prove(formats::ModbusTransfer& transfer, formats::ModbusTransfer check, const std::stop_token& stop) {
    unanswered_[transfer.node] = {transfer, sent_};
    check.is_check = true;
    const bool is_there = Exchange(check, true, stop);
    if (unanswered_.erase(transfer.node) == 0) {
      transfer.status = ModbusStatus::kNoReply;
    } else {
      vain_proofs_[{transfer.node, transfer.start_register}][transfer.Data().toByteArray()] = clock_.Now();
    }
    return is_there;
  }

  bool Exchange(formats::ModbusTransfer& transfer, bool is_patient, const std::stop_token& stop) {
    transfer.status = ModbusStatus::kNoReply;
    heard_.clear();
    late_bytes_ = 0;
    AwaitSilence(stop);
    while (PassLateReply()) continue;
    late_bytes_ = heard_.size();
    if (const auto earlier = unanswered_.find(transfer.node);
        earlier != unanswered_.end() && earlier->second.request.function == transfer.function && !transfer.is_check) {
      unanswered_.erase(earlier);  // Their replies look the same.
    }
    std::array<char, kMostRtuFrameBytes> frame;
    const QByteArrayView request = RtuFrame(transfer, frame);
    if (request.isEmpty()) return true;
    const BoardStatus sent = Send(request);
    if (sent != BoardStatus::kOk) return sent != BoardStatus::kGone;

    // A write returns before the request has left. After a bad reply the line is heard out, so that its rest does not
    // collide with the next request.
    std::chrono::milliseconds sending(request.size() * kMostBitsInByte * 1000 / baud_);
    const int most_silent =
        is_patient ? std::max(kSilentReads, static_cast<int>(kLatestReply / read_timeout_)) : kSilentReads;
    bool is_judged = false;
    for (int silent = 0; silent < most_silent && heard_.size() < kMostHeardBytes && !stop.stop_requested();) {
      const auto size = Hear(read_timeout_ + std::exchange(sending, 0ms));
      if (!size) return false;
      silent = *size == 0 ? silent + 1 : 0;
      while (PassLateReply()) {
        is_judged = false;
        transfer.status = ModbusStatus::kNoReply;
      }
      is_judged = is_judged || formats::ParseRtuReply(QByteArrayView(heard_).sliced(late_bytes_),
                                                      formats::RtuCarrier::kSerial, transfer);
      if (transfer.status == ModbusStatus::kGood) break;
    }
    return true;
  }

  std::optional<std::size_t> Hear(std::chrono::milliseconds timeout) {
    std::array<char, kMostRtuFrameBytes> bytes;
    const std::optional<std::size_t> size = board_->Read(bytes, timeout);
    if (size.value_or(0) == 0) return size;
    heard_.append(bytes.data(), static_cast<qsizetype>(*size));
    last_byte_ = clock_.Now();
    return size;
  }

  /// A request in the middle of whatever still comes would collide with it, and its reply would have a false beginning.
  void AwaitSilence(const std::stop_token& stop) {
    const Time begin = clock_.Now();
    auto wait = std::chrono::ceil<std::chrono::milliseconds>(
        std::max<Time::duration>(last_byte_ + silence_ - begin, Time::duration()));
    while (Hear(wait).value_or(0) > 0 && clock_.Now() - begin < kLatestReply && !stop.stop_requested()) wait = silence_;
  }

  /// Passes over the reply to an earlier poll or probe if that comes next, and notes it. The samples of a poll are
  /// lost: nobody has waited for them.
  bool PassLateReply() {
    const QByteArrayView heard = QByteArrayView(heard_).sliced(late_bytes_);
    const auto lost = heard.isEmpty() ? unanswered_.end() : unanswered_.find(static_cast<std::uint8_t>(heard[0]));
    if (lost == unanswered_.end()) return false;
    auto& [request, asked] = lost->second;
    if (!formats::ParseRtuReply(heard, formats::RtuCarrier::kSerial, request) || request.status != ModbusStatus::kGood)
      return false;
    taken_.push_back({request.node, request.start_register, request.data_length, asked});
    late_bytes_ += kReadFrameBytes + request.data_length;
    unanswered_.erase(lost);
    return true;
  }

  /// Notes the samples that its reply had, if that has come damaged. Else it may still come.
  void NoteLostPoll(const formats::ModbusTransfer& poll) {
    // Wrong bits do not change a reply's length, even if it comes twice, and a lost byte hardly does.
    const QByteArrayView reply = QByteArrayView(heard_).sliced(late_bytes_);
    const int told_bytes = reply.size() > 2 ? static_cast<std::uint8_t>(reply[2]) : 0;
    const QByteArrayView told_reply = reply.first(std::min<qsizetype>(reply.size(), kReadFrameBytes + told_bytes));
    const int node = reply.isEmpty() ? poll.node : static_cast<std::uint8_t>(reply[0]);
    late_nodes_.insert(poll.node);
    // If it is sound it should have been taken.
    const bool is_of_another =
        (node != poll.node && late_nodes_.contains(node)) || formats::Crc16Modbus(told_reply) == 0;
    for (const int bytes : {told_bytes, 2 * poll.register_count}) {
      const qsizetype whole = kReadFrameBytes + bytes;
      const bool fits = reply.size() == whole || reply.size() == whole - 1 || reply.size() == 2 * whole;
      if (is_of_another || !fits) continue;
      taken_.push_back({poll.node, poll.start_register, bytes, sent_});
      return;
    }
    unanswered_[poll.node] = {poll, sent_};
  }

  BoardStatus Send(QByteArrayView request) {
    board_->DiscardInput();  // A reply that came too late must not pass for the next.
    sent_ = clock_.Now();
    if (const BoardStatus status = board_->Write(request); status != BoardStatus::kFailed) return status;
    board_->Recover();
    clock_.SleepFor(kRecoveryPause);
    sent_ = clock_.Now();
    return board_->Write(request);
  }

  std::shared_ptr<drivers::SerialBoard> board_;
  int baud_;
  std::chrono::milliseconds read_timeout_;
  std::chrono::milliseconds silence_;
  const platform::Clock& clock_;
  formats::LateReplies late_replies_{clock_, 2};
  Time sent_ = {};  ///< The last request.
  Time last_byte_ = {};
  QByteArray heard_;                      ///< During the last exchange.
  qsizetype late_bytes_ = 0;              ///< How much of it came before the reply to that.
  std::map<int, Unanswered> unanswered_;  ///< By node, polls and probes whose replies may still come.
  std::set<int> late_nodes_;              ///< Those that have ever left a poll unanswered.
  std::vector<TakenSamples> taken_;       ///< During the last conversation.
  std::vector<Poll> polls_;               ///< Whose replies may come again.
  /// By node and start register, when which data was no copy.
  std::map<std::pair<int, int>, std::map<QByteArray, Time>> vain_proofs_;
};

class SpiConversation {
 public:
  SpiConversation(std::unique_ptr<drivers::SpiBoard> board, const platform::Clock& clock)
      : clock_(clock), link_(std::make_shared<drivers::SpiLink>(std::move(board), clock)) {}

  bool operator()(SensorTransfer& transfer, const std::stop_token& stop) {
    static std::atomic<std::uint32_t> frames_sent = 0;
    transfer.status = ModbusStatus::kNoReply;
    frame_.length =
        static_cast<std::uint16_t>(RtuFrame(transfer, std::span(frame_.data).first(kMostRtuFrameBytes)).size());
    if (frame_.length == 0) return true;
    frame_ = {.counter = frames_sent++, .length = frame_.length, .data = frame_.data, .parameters = frame_.parameters};

    transfer.asked = clock_.Now();
    transfer.is_sent = true;
    const BoardStatus status = link_->Exchange(frame_, kSpiReadyPatience, stop);
    if (status == BoardStatus::kOk) formats::ParseRtuReply(frame_.Data(), formats::RtuCarrier::kSpi, transfer);
    return status != BoardStatus::kGone;
  }

 private:
  const platform::Clock& clock_;
  std::shared_ptr<drivers::SpiLink> link_;
  /// The last one, whose parameters go back to the board.
  formats::BoardFrame frame_;
};

}  // namespace

std::optional<LineWord> LineWord::FromStored(std::uint32_t word) {
  if (word > kMostLineWord) return std::nullopt;
  return LineWord{word < kLeastLineWord ? kUsualLineWord : word};
}

std::optional<LineWord> LineWord::Of(int baud, int parity) {
  const std::uint32_t word = (static_cast<std::uint32_t>(baud) & ~1u) | static_cast<std::uint32_t>(parity & 1);
  if (parity != (parity & 1) || word < kLeastLineWord) return std::nullopt;
  return FromStored(word);
}

BoardExchange SerialExchange(std::shared_ptr<drivers::SerialBoard> board, LineWord line, const platform::Clock& clock) {
  return SerialConversation(std::move(board), line, clock);
}

BoardExchange SpiExchange(std::unique_ptr<drivers::SpiBoard> board, const platform::Clock& clock) {
  return SpiConversation(std::move(board), clock);
}

BoardLink::BoardLink(BoardExchange exchange, std::function<void()> on_reply)
    : exchange_(std::move(exchange)),
      on_reply_(std::move(on_reply)),
      thread_(std::bind_front(&BoardLink::Serve, this)) {}

void BoardLink::Send(const SensorTransfer& request) {
  transfer_ = request;
  {
    const std::lock_guard lock(mutex_);
    step_ = Step::kSent;
  }
  sent_.notify_one();
}

std::optional<SensorTransfer> BoardLink::TakeReply() {
  if (step_ != Step::kAnswered) return std::nullopt;
  step_ = Step::kFree;
  return transfer_;
}

void BoardLink::Serve(const std::stop_token& stop) {
  platform::RaiseThreadPriority();
  while (!is_broken_) {
    if (std::unique_lock lock(mutex_); !sent_.wait(lock, stop, [this] { return step_ == Step::kSent; })) return;
    is_broken_ = !exchange_(transfer_, stop);
    step_ = Step::kAnswered;
    on_reply_();
  }
}

}  // namespace qelora::mbbridge
