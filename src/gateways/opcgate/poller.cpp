#include "gateways/opcgate/poller.h"

#include <QDeadlineTimer>
#include <algorithm>

#include "platform/waiting.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;

constexpr auto kPauseAfterRequest = 20ms;
constexpr auto kPauseAfterPass = 100ms;
constexpr auto kPauseWithoutPort = 1s;
constexpr auto kTimeToAnswer = 500ms;
/// For a slave that has become silent, so that no requests pile up where it is only slow.
constexpr auto kTimeToReturn = 2500ms;
constexpr int kFailuresToBad = 3;
/// With its start bit and two stop bits.
constexpr int kBitsOfAByte = 11;
/// Slave, function, byte count and CRC.
constexpr int kReplyFrameBytes = 5;

/// More than any group has, and each with other bytes in its reply.
constexpr int kRegistersOfACheck = 4;
constexpr int kBitsOfACheck = 9;
/// Each function's turn comes twice by then.
constexpr int kMostChecksAtLastAnswer = 8;

std::mutex all_mutex;
/// In the order in which their nodes were added.
std::vector<const Poller*> all;

}  // namespace

Poller::Poller(const NodeSettings& node, ua::AddressSpace& space) : node_(node), space_(space) {
  const std::lock_guard lock(all_mutex);
  all.push_back(this);
}

Poller::~Poller() {
  thread_ = {};
  const std::lock_guard lock(all_mutex);
  std::erase(all, this);
}

std::unique_ptr<Poller> Poller::Open(const NodeSettings& node, ua::AddressSpace& space, MissingPort missing_port) {
  if (node.speed <= 0) return nullptr;
  std::unique_ptr<Poller> poller(new Poller(node, space));
  std::promise<void> tried;
  const std::future<void> is_tried = tried.get_future();
  poller->thread_ = std::jthread(std::bind_front(&Poller::Work, poller.get()), std::move(tried));
  is_tried.wait();
  return poller->HasPort() || missing_port == MissingPort::kIsAwaited ? std::move(poller) : nullptr;
}

void Poller::SetTags(std::span<const PolledTag> tags) {
  const std::lock_guard lock(mutex_);
  groups_ = std::make_shared<std::vector<ReadGroup>>(GroupTags(tags));
  failures_.clear();
}

void Poller::Work(const std::stop_token& stop, std::promise<void> tried) {
  std::unique_ptr<platform::SerialLine> line = OpenLine(stop);
  has_port_ = line != nullptr;
  tried.set_value();
  for (; !line && platform::SleepUnlessStopped(kPauseWithoutPort, stop); line = OpenLine(stop)) {
    const std::lock_guard lock(mutex_);
    unanswered_ = kFailuresToBad;
    ShowFailures();
  }
  has_port_ = line != nullptr;
  unanswered_ = 0;
  while (line && platform::SleepUnlessStopped(kPauseAfterPass, stop)) {
    has_port_ = line->IsOpen();
    const Groups plan = PresentGroups();
    for (const ReadGroup& group : *plan) {
      if (stop.stop_requested() || plan != PresentGroups()) break;
      Poll(*line, group, plan, stop);
    }
  }
}

bool Poller::IsFirstAtPort() const {
  const std::lock_guard lock(all_mutex);
  const auto first = std::ranges::find_if(
      all, [this](const Poller* each) { return each->node_.port.compare(node_.port, Qt::CaseInsensitive) == 0; });
  return *first == this;
}

std::unique_ptr<platform::SerialLine> Poller::OpenLine(const std::stop_token& stop) const {
  if (!IsFirstAtPort()) return nullptr;
  const std::vector<platform::SerialPort> ports = platform::ListSerialPorts();
  const auto port =
      std::ranges::find(ports, node_.port.toUpper(), [](const auto& each) { return each.name.toUpper(); });
  return port == ports.end() ? nullptr : platform::SerialLine::Open(*port, node_.speed, stop, QSerialPort::TwoStop);
}

Poller::Groups Poller::PresentGroups() const {
  const std::lock_guard lock(mutex_);
  return groups_;
}

void Poller::Poll(platform::SerialLine& line, const ReadGroup& group, const Groups& plan, const std::stop_token& stop) {
  const formats::ModbusTransfer reply = Read(line, group, stop);
  // An address that the slave lacks must not take its neighbour with it.
  const bool asks_singly = reply.IsException() && group.Quantity() > 1;
  if (!asks_singly) Publish(group, reply, plan);
  if (!platform::SleepUnlessStopped(kPauseAfterRequest, stop) || !asks_singly) return;
  for (const ReadGroup& single : GroupTags(group.tags, 0)) Poll(line, single, plan, stop);
}

formats::ModbusTransfer Poller::Read(platform::SerialLine& line, const ReadGroup& group, const std::stop_token& stop) {
  formats::ModbusTransfer transfer{.node = node_.slave,
                                   .function = static_cast<formats::ModbusFunction>(group.object_type),
                                   .start_register = group.lowest,
                                   .register_count = group.Quantity()};
  bool is_repeated = false;
  late_replies_.Read(transfer, NextCheck(transfer), [&](formats::ModbusTransfer& each) {
    if (is_repeated && !each.is_check) platform::SleepUnlessStopped(kPauseAfterRequest, stop);
    is_repeated = !each.is_check;
    Exchange(line, each, stop);
    unanswered_ = each.IsAnswered() ? 0 : unanswered_ + 1;
  });
  if (transfer.status == ModbusStatus::kGood) answered_ = transfer;
  return transfer;
}

/// It begins with what is wanted, and so spares the transfer. Where that is not answered, it begins where the slave has
/// answered, since it may be silent about addresses that it lacks. The next ones try the other functions: a refusal
/// tells only its function. In the end it may lack even that address, as another device does: then all are tried.
formats::ModbusTransfer Poller::NextCheck(const formats::ModbusTransfer& transfer) const {
  constexpr int kFunctions = 4;
  const int checks = unanswered_ > kMostChecksAtLastAnswer + 1 ? 0 : std::max(unanswered_ - 1, 0);
  const formats::ModbusTransfer& known = answered_ && checks > 0 ? *answered_ : transfer;
  formats::ModbusTransfer check{.node = known.node, .start_register = known.start_register};
  const int turn = static_cast<int>(known.function) - 1 + checks;
  check.function = static_cast<formats::ModbusFunction>(1 + turn % kFunctions);
  check.register_count = formats::ReadsBits(check.function) ? kBitsOfACheck : kRegistersOfACheck;
  return check;
}

void Poller::Exchange(platform::SerialLine& line, formats::ModbusTransfer& transfer, const std::stop_token& stop) {
  char request[16];
  const int request_bytes = formats::BuildModbusRequest(transfer, request, formats::ModbusForm::kRtu);
  const int data_bytes =
      formats::ReadsBits(transfer.function) ? (transfer.register_count + 7) / 8 : 2 * transfer.register_count;
  const auto line_time = 1ms * ((request_bytes + kReplyFrameBytes + data_bytes) * kBitsOfAByte * 1000 / node_.speed);
  const auto patience = (unanswered_ < kFailuresToBad ? kTimeToAnswer : kTimeToReturn) + line_time;

  line.Read();  // What is left of an earlier reply.
  if (!line.Write({request, request_bytes}, patience)) return;
  const QDeadlineTimer deadline(patience);
  // No line brings the whole answer sooner, and each piece of it would wake the thread.
  platform::SleepUnlessStopped(line_time, stop);
  QByteArray received;
  while (!formats::ParseRtuReply(received, formats::RtuCarrier::kSerial, transfer)) {
    const QByteArray piece = line.Read(1ms * deadline.remainingTime());
    if (piece.isEmpty()) break;
    received += piece;
  }
  // The parser lets through what only the smart sensors may send.
  const bool is_exact =
      transfer.reply_function == static_cast<int>(transfer.function) && transfer.data_length == data_bytes;
  if (transfer.status == ModbusStatus::kGood && !is_exact) transfer.status = ModbusStatus::kNoReply;
}

void Poller::Publish(const ReadGroup& group, const formats::ModbusTransfer& reply, const Groups& plan) {
  const std::lock_guard lock(mutex_);
  if (plan != groups_) return;
  if (reply.status != ModbusStatus::kGood) {
    for (const PolledTag& tag : group.tags) failures_[tag.path] += reply.IsException() ? kFailuresToBad : 1;
    return ShowFailures();
  }
  for (const auto& [path, tag] : group.tags) {
    failures_.remove(path);
    const int index = tag.address - group.lowest;
    const int value = formats::ReadsBits(reply.function) ? reply.Bit(index) : reply.data[index];
    if (tag.type != TagType::kString) space_.SetValue(path, TagValue(tag.type, value));
  }
}

void Poller::ShowFailures() {
  if (node_.simulate) return;
  for (const ReadGroup& group : *groups_) {
    for (const auto& [path, tag] : group.tags) {
      const bool is_bad = std::max(unanswered_, failures_.value(path)) >= kFailuresToBad;
      if (is_bad && tag.type != TagType::kString) space_.SetStatus(path, ua::Status::kBadNoCommunication);
    }
  }
}

}  // namespace qelora::opcgate
