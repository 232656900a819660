#include "devices/ethsetup/device_table.h"

#include <algorithm>

#include "devices/common/probe.h"
#include "devices/ethsetup/initialisation.h"

namespace qelora::ethsetup {
namespace {

using devices::Lamp;
using devices::NetDeviceEntry;

constexpr std::chrono::seconds kLongestCheck{15};
constexpr std::chrono::seconds kCheckResultTime{4};
constexpr char kCheckingText[] = "Тест IP. Ждите";

}  // namespace

DeviceTable::DeviceTable(devices::WizardSettings settings, const platform::Clock& clock)
    : clock_(clock), settings_(std::move(settings)), rows_(settings_.entries.size()) {}

void DeviceTable::SetCount(int count) {
  settings_.count = std::clamp(count, 0, devices::kMostNetDevices);
}

void DeviceTable::SetAddress(int index, const QString& text) {
  const QString address = devices::EntryAddress(text);
  if (std::exchange(settings_.entries[index].address, address) != address) rows_[index] = {};
}

devices::WizardSettings DeviceTable::Settings() const {
  devices::WizardSettings settings = settings_;
  devices::AssignDspNumbers(std::span(settings.entries).first(Count()));
  return settings;
}

std::vector<NetDeviceEntry> DeviceTable::BrokerList() const {
  const devices::WizardSettings settings = Settings();
  std::vector<NetDeviceEntry> list;
  for (int index = 0; index < Count(); ++index) {
    if (rows_[index].checked_ok || !OnlyChecked()) list.push_back(settings.entries[index]);
  }
  return list;
}

bool DeviceTable::MayActivate() const {
  return !OnlyChecked() || std::ranges::any_of(rows_, &RowState::checked_ok);
}

void DeviceTable::CheckRow(int index) {
  const NetDeviceEntry& entry = settings_.entries[index];
  if (check_ || entry.IsEmpty()) return;
  RowState& row = rows_[index];
  row.checked_ok = false;
  row.check_shown_until = Moment::max();
  row.status = {Lamp::kIdle, QString(kCheckingText) + "..."};
  std::packaged_task<int(std::stop_token)> probe(
      [entry](const std::stop_token& stop) { return devices::ProbeModule(entry, kPingTries, stop).value_or(0); });
  check_ =
      Check{index, entry.address, clock_.Now() + kLongestCheck, probe.get_future(), std::jthread(std::move(probe))};
}

std::optional<int> DeviceTable::RowBeingChecked() const {
  return check_ ? std::optional(check_->index) : std::nullopt;
}

void DeviceTable::ForgetChecks() {
  for (RowState& row : rows_) {
    row.checked_ok = false;
    if (row.status.lamp == Lamp::kFound) row.status = {Lamp::kIdle, kNoLinkText};
  }
}

void DeviceTable::Initialize() {
  if (IsInitialising()) return;
  const std::vector entries(settings_.entries.begin(), settings_.entries.begin() + Count());
  initialisation_ = std::jthread([this, entries](const std::stop_token& stop) {
    const auto take_type = [&](int index, int type) {
      ChangeLater(index, entries[index].address, [=, this] { settings_.entries[index].type = type; });
    };
    Initialise(entries, take_type, stop);
    QMetaObject::invokeMethod(this, [this] {
      initialisation_.join();
      emit Changed();
    });
  });
}

void DeviceTable::Monitor() {
  const Moment now = clock_.Now();
  if (check_) FollowCheck(now);
  const devices::LinkFinder links;
  for (int index = 0; index < Count(); ++index) {
    NetDeviceEntry& entry = settings_.entries[index];
    const auto [type, dsp, state] = links.Find(entry);
    // The tray server links a module as what its hardware address says it is, whatever type is listed.
    if (state != qxadc::kLinkNotOpen) entry.type = type;
    if (FollowLink(rows_[index], entry, state, now)) FetchConnectedText(index, dsp);
  }
}

void DeviceTable::FollowCheck(Moment now) {
  RowState& row = rows_[check_->index];
  NetDeviceEntry& entry = settings_.entries[check_->index];
  if (entry.address != check_->address) return check_.reset();
  const bool has_ended = check_->type.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  if (!has_ended && now <= check_->deadline) {
    row.status.text = CountdownText(kCheckingText, check_->deadline - now);
    return;
  }
  const int type = has_ended ? check_->type.get() : 0;
  check_.reset();
  row.check_shown_until = now + kCheckResultTime;
  row.checked_ok = type != 0;
  if (row.checked_ok) {
    entry.type = type;
    row.status = {Lamp::kFound, "Ответ получен"};
  } else {
    row.status = {Lamp::kIdle, "Не отвечает!"};
  }
}

void DeviceTable::FetchConnectedText(int index, int dsp) {
  label_reader_.Add([this, index, dsp, entry = settings_.entries[index]] {
    ChangeLater(index, entry.address, [this, index, text = ConnectedText(devices::ReadModuleLabel(entry.type, dsp))] {
      if (rows_[index].status.lamp == Lamp::kConnected) rows_[index].status.text = text;
    });
  });
}

void DeviceTable::ChangeLater(int index, const QString& address, std::function<void()> change) {
  QMetaObject::invokeMethod(this, [=, this] {
    if (Address(index) != address) return;
    change();
    emit Changed();
  });
}

}  // namespace qelora::ethsetup
