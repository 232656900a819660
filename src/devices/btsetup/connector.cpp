#include "devices/btsetup/connector.h"

#include <algorithm>

#include "platform/waiting.h"
#include "qxadc/qxadc.h"

namespace qelora::btsetup {
namespace {

using devices::Lamp;

constexpr std::chrono::milliseconds kRadioWatchPeriod{500};
/// Gives the module time to notice the end of its link before it is offered again.
constexpr std::chrono::milliseconds kRestAfterLink{2000};
constexpr char kConnectedText[] = "Подключено";

}  // namespace

Connector::Connector(const devices::BtSettings& timeouts)
    : timeouts_(timeouts), radio_watch_([this](const std::stop_token& stop) { WatchRadios(stop); }) {}

Connector::~Connector() {
  ending_.request_stop();
  CloseLinks();
}

bool Connector::MayActivate() const {
  return phase_ == Phase::kIdle && !IsConnected() &&
         std::ranges::any_of(rows_, [](const Row& row) { return !row.found.empty(); });
}

void Connector::ApplyRows(int count) {
  row_count_ = std::clamp(count, 1, kMostRows);
  for (int row = kMostRows - 1; row >= 0; --row) {
    if (rows_[row].is_connected) {
      row_count_ = std::max(row_count_, row + 1);
    } else if (row >= row_count_ || rows_[row].type != Row().type) {
      rows_[row] = {};
    }
  }
  emit Changed();
}

void Connector::SetType(int row, int type) {
  if (phase_ != Phase::kIdle || rows_[row].is_connected) return;
  // The numbers that were found are those of the other type's slots.
  if (rows_[row].type != type) rows_[row] = {.type = type, .found = {}};
  emit Changed();
}

void Connector::Choose(int row, int choice) {
  if (!rows_[row].is_connected) rows_[row].choice = choice;
  emit Changed();
}

void Connector::WatchRadios(const std::stop_token& stop) {
  int count = 0;  // A call that fails leaves the last answer.
  do {
    qxadc::QxbthCountRadios(&count);
    Resume([this, count] { OnRadioCount(count); });
  } while (count > 0 && platform::SleepUnlessStopped(kRadioWatchPeriod, stop));
}

void Connector::OnRadioCount(int count) {
  if (count == 0) {
    CloseLinks();
    for (Row& row : rows_) row.status = {Lamp::kIdle, "Нет адаптера!"};
    Enter(Phase::kNoRadio);
    emit Reported(Report::kNoRadio, {kDone});
  } else if (phase_ == Phase::kCountingRadios) {
    ApplyRows(count);
    Enter(Phase::kIdle);
  }
}

void Connector::StartSearch(int row) {
  if (phase_ != Phase::kIdle) return;
  CloseLinks();
  std::vector<int> types;
  for (int each = 0; each < row_count_; ++each) {
    types.push_back(rows_[each].type);
    rows_[each] = {.type = types.back(), .found = {}};
  }
  ShowInAllRows("Поиск. Ждите...");
  jobs_.Add([this, types, row] {
    Resume([this] { ShowInAllRows("Поиск устройств. Ждите..."); });
    Inquire(types[row]);
    Resume([this] { ShowInAllRows("Проверяется соединение. Ждите..."); });
    std::vector<std::vector<FoundModule>> found;
    for (const int type : types) found.push_back(ListModules(type, timeouts_, ending_.get_token()));
    Resume([this, found] { FinishSearch(found); });
  });
  Enter(Phase::kSearching);
}

void Connector::FinishSearch(const std::vector<std::vector<FoundModule>>& found_for_rows) {
  std::vector<float> numbers;
  for (std::size_t index = 0; index < found_for_rows.size(); ++index) {
    Row& row = rows_[index];
    row.found = found_for_rows[index];
    row.choice = 0;
    row.status = {Lamp::kFound, "Устройства найдены"};
    if (row.found.empty()) row.status = {Lamp::kIdle, "Устройства не найдены"};
    for (const FoundModule& module : row.found) numbers.push_back(static_cast<float>(module.number));
  }
  if (numbers.empty()) {
    emit Reported(Report::kNothingFound, {kDone});
  } else {
    numbers.resize(devices::kBtSlots);
    emit Reported(Report::kNumbers, numbers);
  }
  Enter(Phase::kIdle);
}

void Connector::Activate() {
  if (!MayActivate()) return emit Reported(Report::kActivation, {kNotAvailable});
  ActivateFrom(0);
}

void Connector::ActivateFrom(int index) {
  if (index == row_count_) return Enter(Phase::kIdle);
  Row& row = rows_[index];
  if (row.choice < 0 || row.choice >= std::ssize(row.found)) return FinishActivation(index, std::nullopt);
  const int slot = row.found[row.choice].slot;
  if (const auto link = links_.find(row.type); link != links_.end()) {
    return FinishActivation(index, link->second == slot ? std::optional(slot) : std::nullopt);
  }
  row.status.text = "Подключение...";
  jobs_.Add([this, index, slot, type = row.type] {
    const bool is_up = ConnectModule(type, slot, timeouts_[0]);
    Resume([=, this] { FinishActivation(index, is_up ? std::optional(slot) : std::nullopt); });
  });
  Enter(Phase::kSwitching);
}

void Connector::FinishActivation(int index, std::optional<int> connected_slot) {
  Row& row = rows_[index];
  row.is_connected = connected_slot.has_value();
  if (connected_slot) {
    links_[row.type] = *connected_slot;
    row.status = {Lamp::kConnected, kConnectedText};
  } else {
    row.status.text = "Ошибка подключения";
  }
  emit Reported(Report::kActivation, {static_cast<float>(connected_slot ? kDone : kFailed)});
  ActivateFrom(index + 1);
}

void Connector::Deactivate() {
  if (!MayDeactivate()) return emit Reported(Report::kDeactivation, {kNotAvailable});
  ShowInAllRows("Отключаемся...");
  CloseLinks();
  jobs_.Add([this] {
    platform::SleepUnlessStopped(kRestAfterLink, ending_.get_token());
    Resume([this] {
      for (Row& row : rows_) {
        row.status = row.found.empty() ? Row().status : devices::RowStatus{Lamp::kFound, "Устройство найдено"};
      }
      emit Reported(Report::kDeactivation, {kDone});
      Enter(Phase::kIdle);
    });
  });
  Enter(Phase::kSwitching);
}

void Connector::CloseLinks() {
  for (const auto& [type, slot] : std::exchange(links_, {})) {
    jobs_.Add([this, type = type] { DisconnectModule(type, timeouts_[0]); });
  }
  for (Row& row : rows_) row.is_connected = false;
}

void Connector::WatchLinks() {
  if (!IsConnected()) return;
  for (Row& row : rows_) {
    if (!row.is_connected) continue;
    row.status = {Lamp::kConnected, kConnectedText};
    const int state = qxadc::QxbthGetReady(row.type, 0);
    if (state != qxadc::kLinkReady) row.status = {Lamp::kFound, "Связь потеряна. Восстановление..."};
    // So it is after the death of the modules' host, whose successor knows of no module.
    const bool is_forgotten = state == qxadc::kLinkNotOpen;
    if (is_forgotten && !std::exchange(is_restoring_, true)) Restore(row.type, row.found[row.choice].number);
  }
  emit Changed();
}

void Connector::Restore(int type, int number) {
  jobs_.Add([this, type, number] {
    Inquire(type);
    const std::vector<FoundModule> found = ListModules(type, timeouts_, ending_.get_token());
    const auto module = std::ranges::find(found, number, &FoundModule::number);
    const bool is_up = module != found.end() && ConnectModule(type, module->slot, timeouts_[0]);
    Resume([=, this] {
      is_restoring_ = false;
      if (is_up) TakeNewSlots(type, found);
    });
  });
}

void Connector::TakeNewSlots(int type, const std::vector<FoundModule>& found) {
  for (Row& row : rows_) {
    if (row.type != type || row.choice < 0 || row.choice >= std::ssize(row.found)) continue;
    const auto chosen = std::ranges::find(found, row.found[row.choice].number, &FoundModule::number);
    row.choice = chosen == found.end() ? -1 : static_cast<int>(chosen - found.begin());
    row.found = found;
    if (row.is_connected) links_[type] = chosen->slot;
  }
  emit Changed();
}

void Connector::ShowInAllRows(const QString& text) {
  for (int row = 0; row < row_count_; ++row) rows_[row].status.text = text;
  emit Changed();
}

void Connector::Enter(Phase phase) {
  phase_ = phase;
  emit Changed();
}

void Connector::Resume(std::function<void()> step) {
  QMetaObject::invokeMethod(this, [this, step = std::move(step)] {
    if (phase_ != Phase::kNoRadio) step();
  });
}

}  // namespace qelora::btsetup
