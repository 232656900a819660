#include "devices/ethbroker/link_keeper.h"

#include <algorithm>

#include "devices/common/module_access.h"
#include "devices/common/probe.h"
#include "platform/waiting.h"
#include "qxadc/qxadc.h"

namespace qelora::ethbroker {
namespace {

using devices::NetDeviceEntry;

constexpr int kPingTries = 4;
constexpr std::chrono::milliseconds kStartSpacing{100};
constexpr std::chrono::milliseconds kRetryPause{2000};
constexpr std::chrono::milliseconds kHoldPeriod{2000};

QString Describe(const NetDeviceEntry& entry) {
  const std::optional<devices::ModuleLabel> label = devices::ReadModuleLabel(entry.type, entry.dsp);
  if (!label) return entry.address;
  return label->name + (label->serial ? QString(" №%1 (%2)").arg(*label->serial).arg(entry.address) : QString());
}

int StateOf(const NetDeviceEntry& entry) {
  return qxadc::QxnetGetReady(entry.type, entry.dsp);
}

}  // namespace

LinkKeeper::LinkKeeper(std::vector<NetDeviceEntry> entries, std::function<void()> on_connection)
    : on_connection_(std::move(on_connection)), entries_(std::move(entries)), descriptions_(entries_.size()) {
  devices::AssignDspNumbers(entries_);
  for (std::size_t index = 0; index < entries_.size(); ++index) {
    if (!Entry(index).CanBeOpened() || IsListedBefore(index)) continue;
    ++running_;
    workers_.emplace_back([this, index, delay = kStartSpacing * std::ssize(workers_)](const std::stop_token& stop) {
      if (platform::SleepUnlessStopped(delay, stop)) Keep(index, stop);
      --running_;
    });
  }
}

LinkKeeper::~LinkKeeper() {
  Stop();
}

QStringList LinkKeeper::ReadyDevices() const {
  const std::scoped_lock lock(mutex_);
  QStringList ready;
  for (std::size_t index = 0; index < entries_.size(); ++index) {
    if (descriptions_[index] && StateOf(entries_[index]) == qxadc::kLinkReady) ready << *descriptions_[index];
  }
  return ready;
}

void LinkKeeper::Stop() {
  for (std::jthread& worker : workers_) worker.request_stop();
}

void LinkKeeper::Keep(std::size_t index, const std::stop_token& stop) {
  do {
    if (Connect(index, stop)) Hold(index, stop);
  } while (platform::SleepUnlessStopped(kRetryPause, stop));
}

bool LinkKeeper::Connect(std::size_t index, const std::stop_token& stop) {
  // A module behind a router or a firewall is tried although it tells nothing.
  if (const int type = devices::ProbeModule(Entry(index), kPingTries, stop).value_or(0)) CorrectType(index, type);
  const NetDeviceEntry entry = Entry(index);
  if (!entry.CanBeOpened()) return false;
  if (devices::OpenLink(entry, stop)) return true;
  if (const int state = StateOf(entry); devices::IsTypeCode(state)) CorrectType(index, state);
  return false;
}

void LinkKeeper::Hold(std::size_t index, const std::stop_token& stop) {
  const NetDeviceEntry entry = Entry(index);
  SetDescription(index, Describe(entry));
  on_connection_();
  while (platform::SleepUnlessStopped(kHoldPeriod, stop)) {
    // The first comes with the death of the host, the second with another module at the address.
    if (const int state = StateOf(entry); state == qxadc::kLinkNotOpen || devices::IsTypeCode(state)) break;
  }
  SetDescription(index, std::nullopt);
  devices::CloseLink(entry);
}

bool LinkKeeper::IsListedBefore(std::size_t index) const {
  const std::scoped_lock lock(mutex_);
  const NetDeviceEntry& entry = entries_[index];
  return std::any_of(entries_.begin(), entries_.begin() + index, [&](const NetDeviceEntry& earlier) {
    return earlier.address == entry.address && earlier.port == entry.port && earlier.CanBeOpened();
  });
}

NetDeviceEntry LinkKeeper::Entry(std::size_t index) const {
  const std::scoped_lock lock(mutex_);
  return entries_[index];
}

void LinkKeeper::CorrectType(std::size_t index, int type) {
  const std::scoped_lock lock(mutex_);
  devices::CorrectType(entries_, index, type);
}

void LinkKeeper::SetDescription(std::size_t index, std::optional<QString> description) {
  const std::scoped_lock lock(mutex_);
  descriptions_[index] = std::move(description);
}

}  // namespace qelora::ethbroker
