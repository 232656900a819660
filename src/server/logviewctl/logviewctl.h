#pragma once

#include <QObject>
#include <QString>
#include <cstdint>

#include "platform/event_log.h"

namespace qelora::logviewctl {

using platform::EventType;

/// The event identifiers that many programs use.
inline constexpr std::uint32_t kInformationEventId = 0x000200D8;
inline constexpr std::uint32_t kErrorEventId = 0xC002001C;

/// The registered window message that is broadcast for every error.
inline constexpr char kErrorMessageName[] = "ErrorMsg-7d72d2cb-17e4-43b8-a6f1";

/// What Read writes into the result folder. See docs/formats/journal-export.md.
inline constexpr char kExportFileName[] = "EventReport.log";

/// The suite's standard texts. Three are printf formats.
enum LOCALSTRINGNUMBER : int {
  SERVER_CONNECTION_ERROR = 1,
  READING_REGISTRY_ERROR,
  CONFIG_FILE_NOT_AVAILABLE,
  HELP_FILE_MISSING,
  DIRHELP_NOT_AVAILABLE,
  DIRSIGNAL_NOT_AVAILABLE,
  DIRRESULT_NOT_AVAILABLE,
  DIRCORRECT_NOT_AVAILABLE,
  INSTALLLOCATION_NOT_AVAILABLE,
  AUTOSCALE_CREATION_ERROR,
  UNIT_CONNECTION_ERROR,
  PROGRAM_RUNNING_FROM_UNIT,
  PROGRAM_RUNNING_FROM_PANEL,
  PROGRAM_START_WORKING,
  SAMPLING_FREQUENCY,  ///< "%.2f": see SamplingFrequencyText.
  ERROR_CODE,          ///< "%d": see ErrorCodeText.
  WORKING_CHANNELS_MISSING,
  HELP_FILE_CALLING_ERROR,
  PROGRAM_FINISH_WORKING,
  CHANNEL_READING_ERROR,  ///< "%s": see ChannelReadingErrorText.
  DATA_PROCESSING_ERROR,
  NO_DATA_SERVER,
  PROGRAM_WILL_BE_CLOSED,
};

/// The journal that all programs write. The static methods may be called from any thread.
class CLogviewctlCtrl : public QObject {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{D1394A2C-0FEB-46AC-8058-B7B2BCD1AC5E}")
  Q_CLASSINFO("ProgID", "QEL.WindowsLog.1")

 public:
  using QObject::QObject;

  /// Writes "program.exe: message". An error is then announced to all windows, waiting for none. False when the
  /// journal could not store the entry, which then goes to standard error.
  static bool AddMessage(EventType type, std::uint32_t event_id, const QString& message);

  /// Empty for a number without a text.
  static QString LocalString(int number);

  /// The folder, ending in "/", into which Read writes.
  void SetResultDir(const QString& folder) { result_folder_ = folder; }

  /// Exports the newest 1000 entries, and tells whether the file was written.
  bool Read() const;

 private:
  QString result_folder_;
};

/// The three standard texts that take a value, filled in.
QString SamplingFrequencyText(double rate_hz);
QString ErrorCodeText(int code);
QString ChannelReadingErrorText(const QString& channel_name);

}  // namespace qelora::logviewctl
