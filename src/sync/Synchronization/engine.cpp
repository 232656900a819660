// The poll cycle, the modules' clocks and the timed start. The receivers' streams are in engine_receivers.cpp.

#include "sync/Synchronization/engine.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/machine.h"

namespace qelora::synchronization {
namespace {

constexpr int kPollsPerClockReading = 10;
constexpr std::chrono::seconds kReopeningPeriod{1};
/// What the server is told in place of a number of satellites when the time is a PTP clock's.
constexpr int kSatellitesOfPtp = 256;

/// A smaller shift is let be, and a larger one is taken for a source's mistake.
constexpr float kLeastCorrectedShiftS = 5;
constexpr float kLargestCorrectedShiftS = 43'200;

bool HasPtpRole(qxadc::PtpRole role) {
  return role == qxadc::PtpRole::kMaster || role == qxadc::PtpRole::kSlave;
}

}  // namespace

Engine::Engine(std::vector<SyncSourceRow> rows, const QString& log_folder, dataport::CDataportCtrl& port,
               const platform::Clock& clock)
    : rows_(std::move(rows)),
      port_(port),
      clock_(clock),
      serial_ports_(rows_, std::bind_front(&Engine::TakePortBytes, this)),
      timed_start_(port),
      last_live_poll_(clock.Now()) {
  for (const SyncSourceRow& row : rows_) {
    Source& source = sources_.emplace_back();
    source.state.answered = !row.is_serial_port;
    if (!row.is_serial_port) source.link = std::make_unique<ModuleLink>(row, clock);
    if (row.has_gps) source.log = std::make_unique<GpsLog>(log_folder + row.LogName());
  }
}

Engine::~Engine() {
  port_.enaGPSync(0);
  port_.satGPS(0);
}

void Engine::Apply(const SyncSettings& settings) {
  const SyncSettings previous = std::exchange(settings_, settings);
  const bool starts_afresh = settings.coord_system != previous.coord_system || settings.expanded > previous.expanded;
  serial_ports_.Apply(settings);
  for (int row = 0; row < std::ssize(rows_); ++row) {
    Source& source = sources_[row];
    if (starts_afresh) source.state.wander = {};
    if (source.link) {
      source.link->SetBaud(settings.baud_rate[row]);
    } else {
      ForgetLostFix(row);
    }
  }
  timed_start_.SetRequest(settings.sync_enabled, settings.start_advance_s);
  ArmIfReady(Await::kAllPtpClocks);
}

void Engine::Poll() {
  if (port_.IsFileGPS()) {
    // Serial ports are still read.
    for (int row = 0; row < std::ssize(rows_); ++row) {
      if (rows_[row].is_serial_port) ForgetLostFix(row);
    }
    return ReadPlayedText();
  }
  played_.texts.reset();
  DistrustLateBytes();
  last_live_poll_ = clock_.Now();
  if (last_live_poll_ - last_reopening_ >= kReopeningPeriod) {
    last_reopening_ = last_live_poll_;
    serial_ports_.ReopenLost();
  }

  bool has_start_time = false;
  for (int row = 0; row < std::ssize(rows_); ++row) {
    const SyncSourceRow& source = rows_[row];
    if (source.has_gps) ReadReceiver(row);
    if (source.has_gps || source.is_serial_port) ForgetLostFix(row);
    if (source.has_gps ? source.ReadsModuleClock() : source.has_ptp) has_start_time |= PollDeviceTime(row);
  }
  // Only now is it known of every clock whether it is synchronised.
  if (has_start_time) ArmIfReady(Await::kAllPtpClocks);
  ShowLargestOffset();
  FeedServer();
}

void Engine::OnFileMode(bool playing) {
  for (Source& source : sources_) {
    source.state.answered = playing;
    source.state.texts = {};  // Nobody tells the present ones meanwhile.
    source.framer = {};
  }
  played_ = {};
  unfed_.clear();
}

bool Engine::PollDeviceTime(int row) {
  Source& source = sources_[row];
  if (++source.poll_divider < kPollsPerClockReading) return false;
  source.poll_divider = 0;
  const bool tells_time = rows_[row].ReadsModuleClock();
  const std::optional<qxadc::DeviceInfoBlock> block = tells_time ? source.link->ReadClock() : std::nullopt;
  source.state.answered = block.has_value();
  if (!block) {
    source.failed = tells_time;
    if (clock_.Now() - source.reference.taken >= kOldestReference) ForgetClock(row);
    return false;
  }
  NoteAnswer(source);

  const platform::Clock::WallTime now = clock_.WallNow();
  const std::int64_t time_s = block->device_clock_s;
  source.state.role = block->ptp_role;
  source.synchronised = block->clock_synchronised != 0;
  if (source.state.role == qxadc::PtpRole::kMaster && !source.synchronised) {
    source.link->SetDeviceTime(std::chrono::system_clock::to_time_t(now));
  }
  source.state.texts.time = LocalTimeText(time_s);
  source.reference = {source.state.texts.time.isEmpty() ? 0 : time_s, clock_.Now()};
  // With a receiver, the status display and the number of satellites are that one's.
  const bool has_receiver = rows_[row].has_gps;
  if (!has_receiver) {
    source.clock_offset_us = static_cast<double>(block->clock_offset_ns) / 1000;
    source.state.texts.status = ClockOffsetText(source.clock_offset_us);
  }

  if (!IsRecorded(row) || !source.synchronised || source.reference.time_s == 0) return false;
  if (!has_receiver) port_.satGPS(kSatellitesOfPtp);
  CorrectComputerClock(time_s, ShiftOf(now, time_s));
  return true;
}

void Engine::ForgetClock(int row) {
  Source& source = sources_[row];
  source.state.texts.time.clear();
  if (rows_[row].has_gps) return;
  source.state.texts.status.clear();
  source.clock_offset_us = 0;
}

void Engine::ShowLargestOffset() {
  const auto distance = [](const Source& source) { return std::abs(source.clock_offset_us); };
  const double largest_us = std::ranges::max_element(sources_, {}, distance)->clock_offset_us;
  for (int row = 0; row < std::ssize(rows_); ++row) {
    if (!rows_[row].has_ptp || rows_[row].has_gps) continue;
    DisplayTexts& texts = sources_[row].state.texts;
    const bool is_silent = rows_[row].ReadsModuleClock() && texts.status.isEmpty();
    texts.position = is_silent ? QString() : LargestOffsetText(largest_us);
  }
}

void Engine::NoteAnswer(Source& source) {
  // A module that has been away has started by itself, and no longer lines up with the others.
  if (std::exchange(source.failed, false)) timed_start_.Repeat();
}

void Engine::ArmIfReady(Await await) {
  const Source& recorded = sources_[settings_.record_source_row];
  if (!timed_start_.IsPending() || !recorded.synchronised || recorded.failed) return;
  if (port_.IsFileGPS()) return;  // The server would look at it after the record, when it has long passed.
  const auto age = std::chrono::floor<std::chrono::seconds>(clock_.Now() - recorded.reference.taken);
  if (recorded.reference.time_s == 0 || age >= kOldestReference) return;
  const auto is_behind = [](const Source& source) {
    return HasPtpRole(source.state.role) && !source.failed && !source.synchronised;
  };
  if (await == Await::kAllPtpClocks && std::ranges::any_of(sources_, is_behind)) return;
  timed_start_.Arm(recorded.reference.time_s + age.count());
}

float Engine::ShiftOf(platform::Clock::WallTime computer_time, std::int64_t source_time_s) {
  if (source_time_s == 0) return 0;
  const auto since_1970 = std::chrono::floor<std::chrono::milliseconds>(computer_time.time_since_epoch());
  return static_cast<float>(static_cast<double>(since_1970.count() - 1000 * source_time_s) / 1000);
}

void Engine::CorrectComputerClock(std::int64_t time_s, float shift_s) {
  if (std::abs(shift_s) > kLeastCorrectedShiftS && std::abs(shift_s) < kLargestCorrectedShiftS) {
    platform::SetComputerClock(time_s);
  }
}

}  // namespace qelora::synchronization
