#include "devices/ethsetup/row_state.h"

#include <algorithm>
#include <utility>

namespace qelora::ethsetup {

QString CountdownText(const QString& what, platform::Clock::Duration left) {
  const qint64 seconds = std::chrono::floor<std::chrono::seconds>(left).count();
  return what + QString(" %1 с...").arg(std::max<qint64>(seconds, 0));
}

QString ConnectedText(const std::optional<devices::ModuleLabel>& label) {
  constexpr int kHighestSerial = 31'999;
  if (!label || label->name.size() <= 1) return "Устройство подключено";
  const int serial = label->serial.value_or(0);
  return "Подключен " + label->name + (serial >= 1 && serial <= kHighestSerial ? QString(" №%1").arg(serial) : "");
}

bool FollowLink(RowState& row, devices::NetDeviceEntry& entry, int link_state, Moment now) {
  using devices::Lamp;
  using std::chrono::milliseconds;
  const bool is_opening = link_state == qxadc::kLinkConnecting || link_state == qxadc::kLinkInitialising;
  if (is_opening && !row.connecting_since) row.connecting_since = now;
  if (link_state == qxadc::kLinkNotOpen) row.connecting_since.reset();
  if (now < row.check_shown_until) return false;

  if (is_opening || link_state == qxadc::kLinkReady) row.has_told_type = false;
  const auto countdown = [&](const QString& what) {
    const milliseconds limit = milliseconds(entry.open_timeout_ms) + milliseconds(entry.command_timeout_ms);
    return CountdownText(what, *row.connecting_since + limit - now);
  };
  switch (link_state) {
    case qxadc::kLinkReady:
      return std::exchange(row.status.lamp, Lamp::kConnected) != Lamp::kConnected;
    case qxadc::kLinkNotOpen:
      if (!row.has_told_type) row.status = {Lamp::kIdle, kNoLinkText};
      break;
    case qxadc::kLinkConnecting:
      row.status = {Lamp::kIdle, countdown("Подключаемся. Ждите")};
      break;
    case qxadc::kLinkInitialising:
      row.status = {Lamp::kFound, countdown("Инициализация. Ждите")};
      break;
    case qxadc::kLinkCommandLost:
      row.status = {Lamp::kIdle, "Связь потеряна. Подключаемся..."};
      break;
    case qxadc::kLinkAdcLost:
    case qxadc::kLinkDacLost:
      row.status = {Lamp::kFound, "Устройство найдено. Ждите..."};
      break;
    default:
      if (!devices::IsTypeCode(link_state)) break;
      entry.type = link_state;
      row.has_told_type = true;
      row.connecting_since.reset();
      row.status = {Lamp::kIdle, "Тип устр-ва определен. Ждите..."};
  }
  return false;
}

}  // namespace qelora::ethsetup
