#include "recording/writer/recorder.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <algorithm>
#include <cmath>
#include <future>
#include <utility>

#include "formats/folder_list.h"
#include "platform/folders.h"
#include "platform/thread_priority.h"
#include "recording/writer/clocks.h"
#include "recording/writer/disk_space.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"

namespace qelora::writer {
namespace {

using pathctl::CPathctlCtrl;

constexpr std::chrono::milliseconds kTick{30};
constexpr int kMostLagTicks = kMostLagSeconds / std::chrono::duration<double>(kTick).count();
constexpr int kMostGpsCharacters = 3000;

/// What a record needs at once, before the cleaner's thread has had its turn.
constexpr double kHeadStartSeconds = 3;
constexpr double kBytesPerNewPair = 16 << 10;

constexpr std::chrono::milliseconds kFolderPatience{200};
/// For the space of old records, before the first block is written. The rings hold what comes meanwhile.
constexpr std::chrono::milliseconds kHeadStartPatience{200};

}  // namespace

QString NextRecordFolder(const QDateTime& start) {
  const QString folder = CPathctlCtrl::GetNextSignalsByDate(start.toSecsSinceEpoch());
  return folder.startsWith('/') ? folder : platform::InstallFolder() + "signals/";
}

Recorder::Recorder(dataport::CDataportCtrl& port, const platform::Clock& clock_through_sleep)
    : port_(port),
      clock_through_sleep_(clock_through_sleep),
      cleaner_(age_order_, single_records_,
               {.deleted = [this](const QString& folder) { ForgetDeletedRecord(folder); },
                .warn = [this](const QString& text) { emit Warning(text); }}) {
  SetPollInterval(kTick);
  Post(platform::RaiseThreadPriority);
}

Recorder::~Recorder() {
  Finish();
}

void Recorder::SetOrder(const Order& order) {
  Post([this, order] {
    order_ = order;
    if (!order.continuous) cleaning_stop_.request_stop();
    if (records_.empty()) TouchRings(port_, order.channels);
  });
}

void Recorder::StartRecordFiles(const QString& folder, std::chrono::steady_clock::time_point pressed) {
  Post([=, this] {
    CatchUp();
    CloseAll();
    port_.GetDataGPS(kMostGpsCharacters);  // Text from before the record is not part of it.
    const std::chrono::duration<double> since_press = std::chrono::steady_clock::now() - pressed;
    Begin(folder, BeginBefore(PresentTime() - since_press.count()));
  });
}

void Recorder::StopRecordFiles(const QString& shown_folder) {
  Post([this, shown_folder] {
    if (records_.empty()) {
      AppendFolderToScannerList(shown_folder);
      emit Stopped();
    }
    StopAll();
    emit Idle(false);
  });
}

void Recorder::Restart() {
  Post([this] {
    if (records_.empty()) return;
    Record& running = records_.back();
    emit Warning(
        QString("Список каналов изменился: запись из %1 продолжается в новой директории.").arg(running.Folder()));
    for (Record& record : records_) record.HandOver(order_.channels);
    if (running.IsOfPresentTimeZero()) return;
    StopAll();
    BeginNow();
  });
}

void Recorder::CutShort() {
  Post([this] {
    if (records_.empty()) return;
    StopAll();
    if (order_.continuous) return BeginNow();
    emit Idle(false);
  });
}

void Recorder::Finish() {
  Stop();
  RunCommands();
  Guarded([this] { StopAll(); });
  for (platform::JobThread* thread : {&naming_, &cleaning_, &scanner_notices_, &syncing_}) thread->WaitUntilDone();
}

Recorder::Next Recorder::RunPass() {
  RunCommands();
  if (records_.empty()) return Next::kPause;
  Guarded([this] { Tick(); });
  return Next::kAfterPollInterval;
}

void Recorder::Post(std::function<void()> command) {
  {
    const std::lock_guard lock(commands_mutex_);
    commands_.push_back(std::move(command));
  }
  Resume();
}

void Recorder::Guarded(const std::function<void()>& work) {
  try {
    work();
  } catch (const FileError& error) {
    Fail(error.Text() + " Запись остановлена, записанные данные сохранены.");
  }
}

void Recorder::Fail(const QString& text) {
  cleaning_stop_.request_stop();
  try {
    CatchUp();
  } catch (const FileError&) {
    // The first failure is the one to tell.
  }
  disk_.Finish();
  disk_.ForgetFailure();
  CloseAll();
  emit Failed(text);
  emit Stopped();
  emit Idle(true);
}

void Recorder::RunCommands() {
  std::unique_lock lock(commands_mutex_);
  const std::vector<std::function<void()>> commands = std::exchange(commands_, {});
  lock.unlock();
  for (const auto& command : commands) Guarded(command);
}

double Recorder::SleptSeconds() const {
  return std::chrono::duration<double>(clock_through_sleep_.Now() - platform::SystemClock().Now()).count();
}

double Recorder::PresentTime() {
  FollowPlaces(port_, order_.channels);
  return writer::PresentTime(port_, order_.channels);
}

double Recorder::BeginBefore(double press_s) {
  MeasureLags(port_, order_.channels);
  next_clock_look_s_ = press_s;
  // The whole second of channel time that falls into the same second of the clock, which the header will name.
  const double zero_s = port_.StartTimeByClock();
  double second_s = std::floor(zero_s + press_s) - std::floor(zero_s);
  double earliest_s = 0;
  // The ring of a fast channel may be too short to reach back to the whole second.
  for (const Channel& channel : order_.channels) {
    if (!(channel.rate_hz > 0) || channel.from_program) continue;
    earliest_s = std::max(earliest_s, channel.lag_s);
    const double half_ring_s = 0.5 * port_.BufferSize() / channel.rate_hz;
    second_s = std::max(second_s, std::ceil(port_.CurrentTime(channel.index) + channel.lag_s - half_ring_s));
  }
  const double begin_s = std::max(earliest_s, second_s - order_.preamble_s);
  // That may be before a pause, with which the clocks began to drift apart anew.
  MeasureLags(port_, order_.channels, begin_s);
  return begin_s;
}

void Recorder::Begin(const QString& folder, double begin_s) {
  slept_before_s_ = SleptSeconds();
  if (!(order_.duration_s > 0)) return Fail(kZeroDurationText);
  if (order_.channels.empty()) return Fail("Не выбран ни один канал для записи");
  age_order_.Note(folder);
  if (order_.continuous) {
    MakeRoom(folder);
  } else {
    single_records_.Note(folder);
  }
  if (records_.empty()) disk_.ForgetFailure();
  records_.emplace_back(port_, disk_, folder, order_.channels, TimeSpan{begin_s, begin_s + order_.duration_s},
                        [this](const QString& text) { emit Warning(text); });
  if (records_.back().Files().isEmpty()) {
    records_.pop_back();
    return Fail("Выбранные каналы недоступны");
  }
  last_folder_ = folder;
  shown_progress_ = {};
  emit Started(folder);
}

void Recorder::BeginNow() {
  Begin(SuccessorFolder(), BeginBefore(PresentTime()));
}

void Recorder::MakeRoom(const QString& folder) {
  std::exchange(cleaning_stop_, {}).request_stop();
  const std::optional<DiskSpace> disk = MeasureDiskSpace(folder);
  if (!disk) return;
  const QString oldest_open = records_.empty() ? folder : records_.front().Folder();

  const double head_start_bytes = RecordBytes(order_.channels, std::min(kHeadStartSeconds, order_.duration_s)) +
                                  kBytesPerNewPair * order_.channels.size();
  if (disk->free_bytes < head_start_bytes) {
    cleaner_.FreeUp(oldest_open, {disk->free_bytes, head_start_bytes}, kHeadStartPatience);
  }

  // Judged now: a moment later the record's own first blocks would count against it.
  const std::optional<DiskSpace> left = MeasureDiskSpace(folder);
  if (!left) return;
  const DiskCleaner::Room room{left->free_bytes,
                               SpaceForRecord(*left, RecordBytes(order_.channels, order_.duration_s))};
  cleaning_.Add([=, this, stop = cleaning_stop_.get_token()] {
    if (!stop.stop_requested()) cleaner_.FreeUp(oldest_open, room, std::chrono::hours(24), stop);
  });
}

void Recorder::ForgetDeletedRecord(const QString& folder) {
  emit OldRecordDeleted(folder);
  scanner_notices_.Add([folder] {
    const QFileInfo record(folder);
    const QString listed = formats::RealFolder(record.path()) + record.fileName() + '/';
    // A line that stays names a folder that is not there, which the scanner passes over.
    std::ignore =
        formats::UpdateFolderList(pathctl::ConfigPath(formats::kFolderListName), [&](formats::FolderList& list) {
          std::erase_if(list, [&](const auto& entry) { return entry.path == listed; });
        });
    // Removes it only when it is empty.
    QDir().rmdir(QDir::cleanPath(CPathctlCtrl::Pathctl(pathctl::kDirResult) + "../" + record.fileName()));
  });
}

void Recorder::Tick() {
  Record& running = records_.back();
  if (const double present_s = PresentTime(); present_s > next_clock_look_s_) {
    running.FollowClocks();
    next_clock_look_s_ = present_s + 1;
  }
  for (Record& record : records_) record.Tick(kMostLagTicks);
  running.LogGps(port_.GetDataGPS(kMostGpsCharacters));
  ReportProgress(running);

  const std::optional<double> next_begin_s =
      IsSuccessorDue(running) ? std::optional(SuccessorBegin(running)) : std::nullopt;
  records_.remove_if([this](Record& record) {
    if (record.IsOpen()) return false;
    Close(record);
    emit Stopped();
    return true;
  });
  if (next_begin_s) {
    Begin(SuccessorFolder(), *next_begin_s);
  } else if (records_.empty()) {
    emit Idle(false);
  }
}

void Recorder::ReportProgress(const Record& record) {
  const double duration_s = record.Span().end_s - record.Span().begin_s;
  const double recorded_s = std::min(record.RecordedSeconds(), duration_s);
  const std::pair<int, int> progress(recorded_s, duration_s > 0 ? 100 * recorded_s / duration_s : 0);
  if (std::exchange(shown_progress_, progress) != progress) emit Progress(progress.first, progress.second);
}

bool Recorder::IsSuccessorDue(const Record& record) {
  if (!order_.continuous && !record.IsHandedOver()) return false;
  // Waiting for a channel that is late would let the rings of the others be overwritten.
  return !record.IsOpen() || (record.HasCompleteTrack() && PresentTime() > record.Span().end_s);
}

double Recorder::SuccessorBegin(const Record& record) {
  const auto [begin_s, end_s] = record.Span();
  // The records of a night asleep would be empty, and the present lost while they are made.
  const bool has_overslept =
      SleptSeconds() - slept_before_s_ > kMostLagSeconds && PresentTime() - end_s > kMostLagSeconds;
  if (!record.HasCompleteTrack() || has_overslept) return BeginBefore(PresentTime());
  // A series whose overlap is a whole record would never advance.
  const double next_s = end_s - order_.preamble_s > begin_s ? end_s - order_.preamble_s : end_s;
  // That may be before a pause, with which the clocks began to drift apart anew.
  MeasureLags(port_, order_.channels, next_s);
  if (next_s == end_s) record.HandOnLags(order_.channels);
  return next_s;
}

QString Recorder::SuccessorFolder() {
  // The folder service writes the registry, which on a busy disk may take longer than the rings last.
  const QDateTime now = QDateTime::currentDateTime();
  const auto request = std::make_shared<std::packaged_task<QString()>>([now] { return NextRecordFolder(now); });
  std::future<QString> answer = request->get_future();
  naming_.Add([request] { (*request)(); });
  if (answer.wait_for(kFolderPatience) == std::future_status::ready) return answer.get();
  return QDir::cleanPath(last_folder_ + "../" + pathctl::SessionName(now)) + '/';
}

void Recorder::CatchUp() {
  for (Record& record : records_) record.CatchUp();
}

void Recorder::CloseAll() {
  for (Record& record : records_) Close(record);
  records_.clear();
}

void Recorder::StopAll() {
  cleaning_stop_.request_stop();
  CatchUp();
  const std::size_t count = records_.size();
  CloseAll();
  for (std::size_t i = 0; i < count; ++i) emit Stopped();
}

void Recorder::Close(Record& record) {
  record.Close();
  AppendFolderToScannerList(record.Folder());
  syncing_.Add([this, folder = record.Folder(), files = record.Files()] {
    // What is written to a deleted file fails nowhere.
    if (!QFile::exists(files.front()))
      emit Warning(QString("Записанные файлы удалены или перемещены из %1.").arg(folder));
    try {
      for (const QString& file : files) SyncFile(file);
    } catch (const FileError& error) {
      emit Failed(error.Text());
    }
  });
}

void Recorder::AppendFolderToScannerList(const QString& folder) {
  scanner_notices_.Add([this, folder] {
    const QString list = pathctl::ConfigPath(formats::kFolderListName);
    if (!formats::AppendToFolderList(list, folder)) {
      emit Warning(QString("Не удалось добавить директорию %1 в %2.").arg(folder, list));
    }
  });
}

}  // namespace qelora::writer
