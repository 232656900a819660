#include "gateways/opcgate/poller.h"

#include <algorithm>

#include "platform/waiting.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;

constexpr auto kPauseAfterRequest = 20ms;
constexpr auto kLongestWrite = 1s;
constexpr auto kPauseWithoutPort = 1s;
constexpr int kFailuresToBad = 3;

std::mutex all_mutex;
/// In the order in which their nodes were added.
std::vector<const Poller*> all;

/// A serial port on which a slave answers.
class SlaveLine : public Reader::Line {
 public:
  SlaveLine(platform::SerialLine& port, int speed, std::function<void()> show_silence, std::stop_token stop)
      : port_(port), speed_(speed), show_silence_(std::move(show_silence)), stop_(std::move(stop)) {}

  void Send(const QByteArray& request) override {
    constexpr int kReplyBytes = 7;
    constexpr int kBitsOfAByte = 11;  // With its start bit and two stop bits.
    const auto time_on_line = 1ms * ((request.size() + kReplyBytes) * kBitsOfAByte * 1000 / speed_);
    port_.Write(request, kLongestWrite);
    // No reply comes sooner, and each piece of it would wake the thread.
    platform::SleepUnlessStopped(time_on_line, stop_);
  }

  QByteArray Hear(Reader::Duration patience) override {
    return port_.Read(std::chrono::ceil<std::chrono::milliseconds>(patience));
  }

  void ShowSilence() override { show_silence_(); }

 private:
  platform::SerialLine& port_;
  const int speed_;
  const std::function<void()> show_silence_;
  const std::stop_token stop_;
};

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
  for (; !line && platform::SleepUnlessStopped(kPauseWithoutPort, stop); line = OpenLine(stop)) ShowSilence();
  if (!line) return;
  has_port_ = true;
  unanswered_ = 0;
  SlaveLine slave_line(*line, node_.speed, std::bind_front(&Poller::ShowSilence, this), stop);
  Reader reader(slave_line, platform::SystemClock());
  for (; !stop.stop_requested(); reader.Rest()) {
    has_port_ = line->IsOpen();
    const Groups plan = PresentGroups();
    for (const ReadGroup& group : *plan) {
      if (stop.stop_requested() || plan != PresentGroups()) break;
      Poll(reader, group, plan, stop);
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

void Poller::Poll(Reader& reader, const ReadGroup& group, const Groups& plan, const std::stop_token& stop) {
  formats::ModbusTransfer transfer{.node = node_.slave,
                                   .function = static_cast<formats::ModbusFunction>(group.object_type),
                                   .start_register = group.lowest,
                                   .register_count = group.Quantity()};
  platform::SleepUnlessStopped(kPauseAfterRequest, stop);
  reader.Read(transfer);
  if (transfer.status == ModbusStatus::kPending) return;
  unanswered_ = reader.Unanswered();
  // An address that the slave lacks must not take its neighbour with it.
  const bool asks_singly = transfer.IsException() && group.Quantity() > 1;
  if (!asks_singly) return Publish(group, transfer, plan);
  for (const ReadGroup& single : GroupTags(group.tags, 0)) {
    if (!stop.stop_requested()) Poll(reader, single, plan, stop);
  }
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

void Poller::ShowSilence() {
  const std::lock_guard lock(mutex_);
  unanswered_ = kFailuresToBad;
  ShowFailures();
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
