#pragma once

#include <QIODevice>
#include <functional>
#include <optional>

#include "platform/clock.h"
#include "registration/autolog/card/listing.h"
#include "registration/autolog/card/recorder_device.h"

namespace qelora::autolog {

/// Tells the user of a failure.
using Report = std::function<void(const QString& text)>;

/// A recorder's commands; see docs/formats/recorder-protocol.md. An operation that fails reports that once, unless it
/// says otherwise.
class Card {
 public:
  /// Is told the size of each block that has been moved. False ends the transfer, without a report.
  using Progress = std::function<bool(int bytes)>;

  /// What came of a command. `kNone` has been reported, a refusal has not.
  enum class Answer { kDone, kRefused, kNone };

  /// A file that the card does not have is no failure.
  struct SmallFile {
    bool is_failed = false;
    std::optional<QByteArray> bytes = {};
  };

  Card(CommandPort& port, Report report, const platform::Clock& clock = platform::SystemClock())
      : port_(port), report_(std::move(report)), clock_(clock) {}

  /// A missing or unformatted card is only the listing's status.
  std::optional<CardListing> ListCard();
  Answer SendCardRefresh();
  /// Returns when the recorder answers again, or after a minute's tries.
  bool FormatCard();

  /// Refused when there is no such file, too.
  Answer DeleteCardFile(const QString& name);
  /// A file that does not arrive whole is deleted from the card again.
  bool UploadCardFile(QIODevice& source, const QString& name, const Progress& progress = {});
  bool UploadCardFile(QByteArray bytes, const QString& name);

  /// A file that has been opened must be received next.
  Answer OpenCardFile(const QString& name);
  /// Fails when fewer bytes come than the listing has promised.
  bool ReceiveCardFile(const CardFileEntry& entry, QIODevice& target, const Progress& progress = {});
  SmallFile DownloadCardFile(const QString& name);

  /// In local time; not valid after a failure, which the reading does not report.
  QDateTime ReadRecorderClock();
  QDateTime SetRecorderClock();

  // These report nothing.
  std::optional<qxadc::ConfigBlock> ReadConfigBlock();
  bool WriteConfigBlock(const qxadc::ConfigBlock& block);
  std::optional<qxadc::SensorRecord> ReadSensorRecord(qxadc::SensorSelection place);
  bool WriteSensorRecord(qxadc::SensorSelection place, const qxadc::SensorRecord& record);

 private:
  enum class Reports { kFailures, kNothing };

  bool Send(const qxadc::CardCommand& command);
  /// Sends a command and takes its first reply.
  Answer Ask(const qxadc::CardCommand& command, qxadc::CardCommand& reply, Reports reports = Reports::kFailures);
  Answer Ask(const qxadc::CardCommand& command, Reports reports = Reports::kFailures);
  /// Takes a further reply.
  Answer TakeNext(qxadc::CardCommand& reply);
  /// Every reply passes here. `code` is that of the call which has fetched it.
  Answer Judge(int code, const qxadc::CardCommand& reply, Reports reports) const;
  QDateTime ClockOf(const qxadc::CardCommand& reply) const;

  CommandPort& port_;
  const Report report_;
  const platform::Clock& clock_;
};

/// The texts of a failed QxADC call.
QString SendFailure(int code);
QString ReceiveFailure(int code);

}  // namespace qelora::autolog
