#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QProcess>
#include <QString>
#include <span>

#include "activex/unit/unit_messages.h"

namespace qelora::unit {

class Link;
struct Message;
struct MessageHeader;

/// The unit control inside a host: runs one instrument as a hidden process and drives it.
/// Use it on the main thread. The program never outlives this object, nor this process.
class UnitHost : public QObject {
  Q_OBJECT

 public:
  explicit UnitHost(QObject* parent = nullptr);
  ~UnitHost() override;

  /// Starts the program of the install folder that has this name, in any case and with or without ".exe". One that
  /// already runs is stopped first. Commands may follow at once: they wait until the program is ready.
  bool Start(const QString& key);
  /// Asks the program to close and waits for its end; one that does not close is killed. `Ended` is not emitted.
  void Stop();

  bool IsRunning() const;
  /// Whether the program has given a sign of life in the last three seconds.
  bool IsResponding() const;
  qint64 ProcessId() const { return process_.processId(); }

  // Commands arrive in the order in which they are sent. False when no program runs or it has stopped reading.
  bool ShowUnit(bool shown);
  bool SetParam(int code, double value = 0);
  bool SetText(int code, const QString& text, double value = 0);
  bool SetArray(int code, std::span<const float> values);

 signals:
  /// Every result of the program, in order.
  void ResultReceived(const qelora::unit::UnitResult& result);
  /// The program ended without `Stop`.
  void Ended(bool crashed);

 private:
  bool Send(const MessageHeader& header, QByteArrayView payload = {});
  void OnMessage(const Message& message);

  QProcess process_;
  Link* link_ = nullptr;
  QElapsedTimer since_last_message_;
};

}  // namespace qelora::unit
