#pragma once

#include <QByteArray>
#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include "platform/clock.h"
#include "server/dataport/dataport.h"
#include "sync/Synchronization/gps_log.h"
#include "sync/Synchronization/module_link.h"
#include "sync/Synchronization/nmea_text.h"
#include "sync/Synchronization/serial_ports.h"
#include "sync/Synchronization/settings.h"
#include "sync/Synchronization/texts.h"
#include "sync/Synchronization/timed_start.h"
#include "sync/Synchronization/wander.h"

namespace qelora::synchronization {

/// What is known of one source, for the window to show.
struct SourceState {
  bool answered = true;
  qxadc::PtpRole role = qxadc::PtpRole::kNone;
  DisplayTexts texts;
  NavigationState navigation;
  Wander wander;
  std::int64_t sentences = 0;  ///< How many have come: while it stands still, so does `navigation`.
};

/// Reads all sources of time, feeds the data server from the one that is recorded, keeps the computer's clock by that
/// one, and arms the timed start. It lives on one thread, whose event loop serves the serial ports.
class Engine {
 public:
  static constexpr std::chrono::milliseconds kPollPeriod{50};
  /// A source that has not told its time for so long is no base for a start, and has none to show.
  static constexpr std::chrono::seconds kOldestReference{3};

  /// `rows` must not be empty. The modules' streams are logged in `log_folder`.
  Engine(std::vector<SyncSourceRow> rows, const QString& log_folder, dataport::CDataportCtrl& port,
         const platform::Clock& clock);
  ~Engine();

  /// Takes valid settings.
  void Apply(const SyncSettings& settings);
  /// One cycle over all sources, or over the record's text while the server plays one.
  void Poll();
  /// What a serial port has received.
  void TakePortBytes(int row, const QByteArray& bytes);
  /// The server has begun or ended to play a record.
  void OnFileMode(bool playing);

  const SourceState& State(int row) const { return sources_[row].state; }
  /// The texts of the row, or those of the record that is being played.
  const DisplayTexts& Texts(int row) const { return played_.texts ? *played_.texts : State(row).texts; }
  /// Whether these come from a source that answers, or from the record.
  bool TellsTexts(int row) const { return played_.texts || State(row).answered; }

 private:
  /// A source's time, and when it told that.
  struct Reference {
    std::int64_t time_s = 0;
    platform::Clock::SteadyTime taken;
  };

  struct Source {
    SourceState state;
    std::unique_ptr<ModuleLink> link;
    std::unique_ptr<GpsLog> log;
    SentenceFramer framer;
    int poll_divider = 0;
    std::int64_t read_count = 0;
    bool synchronised = false;
    bool failed = false;
    std::uint16_t last_status_word = 0;
    double clock_offset_us = 0;
    platform::Clock::WallTime receive_time;  ///< Of the last sentence that told the time.
    platform::Clock::SteadyTime heard_at;    ///< The same moment.
    bool shift_is_spent = false;             ///< The computer's clock may have been set since that sentence.
    Reference reference;
  };

  struct Playback {
    SentenceFramer framer;
    NavigationState navigation;
    std::optional<DisplayTexts> texts;
  };

  // The receivers, in engine_receivers.cpp.
  void ReadReceiver(int row);
  void PollSyncFlag(int row);
  /// A receiver that has lost its fix, or tells no time any more, shows nothing in place of its last or no position.
  void ForgetLostFix(int row);
  void TakeBytes(int row, const QByteArray& bytes);
  void TakeSentence(int row, std::string_view sentence);
  void TakePosition(int row, SentenceKind kind);
  void ShareReceiverTime(int row, std::int64_t time_s, float shift_s);
  void FeedServer();
  void ReadPlayedText();
  void DistrustLateBytes();

  // The modules' clocks and the start.
  /// True when the recorded source has told a time to start by.
  bool PollDeviceTime(int row);
  /// Nothing of a clock that is silent is shown in place of the present.
  void ForgetClock(int row);
  void ShowLargestOffset();
  void NoteAnswer(Source& source);
  enum class Await { kRecordedSource, kAllPtpClocks };
  void ArmIfReady(Await await);
  static float ShiftOf(platform::Clock::WallTime computer_time, std::int64_t source_time_s);
  static void CorrectComputerClock(std::int64_t time_s, float shift_s);

  bool IsRecorded(int row) const { return row == settings_.record_source_row; }

  const std::vector<SyncSourceRow> rows_;
  dataport::CDataportCtrl& port_;
  const platform::Clock& clock_;
  SyncSettings settings_;
  std::vector<Source> sources_;
  SerialPorts serial_ports_;
  TimedStart timed_start_;
  Playback played_;
  QByteArray unfed_;
  platform::Clock::SteadyTime last_live_poll_;
  platform::Clock::SteadyTime last_reopening_ = {};
};

}  // namespace qelora::synchronization
