#pragma once

#include <QObject>
#include <QTimer>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <thread>

#include "activex/unit/unit_messages.h"

namespace qelora::unit {

class Link;
struct Message;

/// The unit control inside an instrument: its link to the `UnitHost` that started it, if one did.
/// Use it on the thread that made it.
class CDUnit : public QObject {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{81485D29-20E5-4356-8061-A3552FE20ADC}")

 public:
  explicit CDUnit(QObject* parent = nullptr);
  ~CDUnit() override;

  /// Called once at start. False when the program runs on its own. Otherwise the host gets a keep-alive every second
  /// from now on, and the process is ended by force should it still be attached some seconds after its host died.
  bool Attach();
  bool IsHosted() const { return link_ != nullptr; }

  /// The oldest command not fetched yet. Commands wait for as long as it takes.
  std::optional<UnitCommand> FetchCommand();

  /// Hands results to the host. False when there is none, or when it has stopped reading.
  bool SendResults(std::span<const float> values, int kind = 0);
  bool SendResult(float value, int kind = 0) { return SendResults({&value, 1}, kind); }

  /// Called when a hosted program closes.
  void Release();

 signals:
  void CommandWaiting();
  void ShowRequested(bool shown);
  /// The host has stopped the program, or has ended.
  void CloseRequested();

 private:
  void OnMessage(const Message& message);

  std::unique_ptr<Link> link_;
  std::deque<UnitCommand> commands_;
  QTimer keep_alive_;
  std::jthread orphan_watch_;
};

}  // namespace qelora::unit
