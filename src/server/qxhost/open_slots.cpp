#include "server/qxhost/open_slots.h"

#include <algorithm>
#include <vector>

#include "drivers/common/driver_module.h"
#include "drivers/link/slot_driver.h"
#include "server/qxhost/at_once.h"
#include "server/qxhost/lines_off.h"
#include "server/qxhost/reports.h"

namespace qelora::qxhost {

namespace result = drivers::link::result;

Completion Done(drivers::StatusWord result) {
  return [=] { return result; };
}

Completion OpenSlots::Open(qxadc::Address name, UserId user, Opening opening) {
  const std::scoped_lock lock(mutex_);
  if (const auto found = entries_.find(name); found != entries_.end()) {
    Entry& entry = *found->second;
    if (!entry.is_open || entry.owner == kNobody) return Done(result::kNotReady);
    ++entry.opens[user];
    return Done(result::kOk);
  }
  if (opening.refusal != 0) return Done(opening.refusal);
  if (opening.in_rack && rack_.Find(*opening.in_rack)) return Done(result::kNotReady);

  const auto entry = std::make_shared<Entry>(Entry{name, std::move(opening), user, {{user, 1}}});
  entry->slot = entry->opening.make_slot([this, name] {
    const std::scoped_lock lock(mutex_);
    if (const auto found = entries_.find(name); found != entries_.end()) Publish(*found->second);
  });
  entries_[name] = entry;
  Publish(*entry);
  return [this, entry] {
    const drivers::StatusWord code = FinishOpen(entry);
    if (code != 0) End(entry);
    return code;
  };
}

drivers::StatusWord OpenSlots::FinishOpen(const std::shared_ptr<Entry>& entry) {
  if (const drivers::StatusWord code = entry->slot->Open(); code != 0) return code;
  const Opening& opening = entry->opening;
  std::shared_ptr<qxadc::Module> module;
  if (opening.in_rack) {
    const auto driver = std::make_shared<drivers::link::SlotDriver>(entry->slot);
    module = opening.make_module ? opening.make_module(driver) : std::make_shared<drivers::DriverModule>(driver);
  }
  // Some modules keep them while no link is open.
  if (module) SwitchLinesOff(*module, QString("модуль №%1: им никто не управлял").arg(entry->slot->GetTraits().serial));
  const std::scoped_lock lock(mutex_);
  if (entry->owner == kNobody) return result::kNotReady;
  entry->is_in_rack = module && rack_.Plug(*opening.in_rack, entry->slot->GetTraits().serial, module);
  if (module && !entry->is_in_rack) return result::kNotReady;
  if (module) {
    entry->slot->FollowHeldLines([hosted = std::weak_ptr(rack_.Find(*opening.in_rack))] {
      const auto module = hosted.lock();
      return module ? module->HeldLines() : 0;
    });
  }
  entry->is_open = true;
  Publish(*entry);
  return result::kOk;
}

Completion OpenSlots::Close(qxadc::Address name, UserId user, drivers::link::Timeout t) {
  const std::scoped_lock lock(mutex_);
  const auto found = entries_.find(name);
  if (found == entries_.end()) return Done(result::kOk);
  const std::shared_ptr<Entry> entry = found->second;
  const auto opens = entry->opens.find(user);
  if (opens == entry->opens.end() || --opens->second > 0) return Done(result::kOk);
  entry->opens.erase(opens);
  if (entry->owner != user) return Done(result::kOk);
  entry->owner = kNobody;
  return [this, entry, t] {
    entry->slot->Finish(t);
    End(entry);
    return result::kOk;
  };
}

void OpenSlots::Forget(UserId user) {
  std::vector<std::shared_ptr<Entry>> owned;
  std::unique_lock lock(mutex_);
  for (const auto& [_, entry] : entries_) {
    entry->opens.erase(user);
    if (entry->owner == user) owned.push_back(entry);
  }
  lock.unlock();
  ForAllAtOnce(owned, [this](const auto& entry) { End(entry); });
}

void OpenSlots::FollowSleep(bool falls_asleep) {
  std::vector<std::pair<std::shared_ptr<drivers::link::Slot>, std::uint32_t>> open;
  std::unique_lock lock(mutex_);
  for (const auto& [_, entry] : entries_) open.emplace_back(entry->slot, HeldLines(*entry));
  lock.unlock();
  ForAllAtOnce(open, [=](const auto& slot) { falls_asleep ? slot.first->Sleep(slot.second) : slot.first->Wake(); });
}

std::shared_ptr<drivers::link::Slot> OpenSlots::Find(qxadc::Address name, UserId user) const {
  const std::scoped_lock lock(mutex_);
  const auto found = entries_.find(name);
  return found != entries_.end() && found->second->opens.contains(user) ? found->second->slot : nullptr;
}

bool OpenSlots::Owns(qxadc::Address in_rack, UserId user) const {
  const std::scoped_lock lock(mutex_);
  return std::ranges::any_of(entries_, [&](const auto& named) {
    const Entry& entry = *named.second;
    return entry.is_in_rack && entry.opening.in_rack == in_rack && entry.owner == user;
  });
}

bool OpenSlots::Excludes(qxadc::Address name, UserId user) const {
  const std::scoped_lock lock(mutex_);
  const auto found = entries_.find(name);
  return found != entries_.end() && found->second->is_in_rack &&
         rack_.Find(*found->second->opening.in_rack)->Excludes(user);
}

void OpenSlots::End(const std::shared_ptr<Entry>& entry) {
  std::unique_lock lock(mutex_);
  entry->owner = kNobody;
  const std::uint32_t held_lines = HeldLines(*entry);
  lock.unlock();
  if (!entry->slot->Close(held_lines)) {
    ReportError(QString("модуль №%1 не подтвердил остановку, его выходы могли остаться включёнными. Они выключатся, "
                        "когда связь с ним будет открыта снова")
                    .arg(entry->slot->GetTraits().serial));
  }
  lock.lock();
  if (!IsCurrent(entry)) return;  // An open that was cut short and its close both come here.
  if (std::exchange(entry->is_in_rack, false)) rack_.Unplug(*entry->opening.in_rack);
  entries_.erase(entry->name);
  Publish(*entry);
}

bool OpenSlots::IsCurrent(const std::shared_ptr<Entry>& entry) const {
  const auto found = entries_.find(entry->name);
  return found != entries_.end() && found->second == entry;
}

std::uint32_t OpenSlots::HeldLines(const Entry& entry) const {
  return entry.is_in_rack ? rack_.Find(*entry.opening.in_rack)->HeldLines() : 0;
}

void OpenSlots::Publish(Entry& entry) {
  // Whoever reads that a link is ready must find its module usable, and whoever reads that it is closed may open it.
  qxadc::LinkRecord record{.state = entry.slot->GetReady()};
  if (record.state == qxadc::kLinkReady && !entry.is_open) record.state = qxadc::kLinkInitialising;
  if (record.state == qxadc::kLinkNotOpen && entry.is_open && entries_.contains(entry.name)) return;
  if (entry.is_in_rack) rack_.Find(*entry.opening.in_rack)->Publish();
  if (record.state != qxadc::kLinkNotOpen) {
    record.port = entry.opening.port;
    entry.opening.address.copy(record.address, sizeof record.address - 1);
  }
  rack_.Links().Publish(entry.name, record);

  // The server watches the links of the network types by itself.
  const bool is_usable = entry.is_in_rack && record.state == qxadc::kLinkReady;
  if (!qxadc::IsNetworkType(entry.name.type) && std::exchange(entry.is_announced, is_usable) != is_usable) {
    ReportDeviceChange(is_usable ? qxadc::DeviceChange::kArrival : qxadc::DeviceChange::kRemoval);
  }
}

}  // namespace qelora::qxhost
