#include <gmock/gmock.h>
#include <sys/stat.h>
#include <utime.h>

#include <QDirIterator>
#include <QFile>
#include <QScopeGuard>
#include <deque>
#include <set>

#include "recording/writer/disk_cleaner.h"
#include "recording/writer/output_file.h"
#include "recording/writer/record_order.h"
#include "support/home.h"

namespace qelora::writer {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// It runs on by itself, as fast as it is asked to.
class HurriedClock : public platform::Clock {
 public:
  SteadyTime Now() const override { return now_; }
  WallTime WallNow() const override { return {}; }
  bool SleepUntil(SteadyTime moment, const std::stop_token& stop) const override {
    now_ = std::max(now_, moment);
    return !stop.stop_requested();
  }

 private:
  mutable SteadyTime now_{1h};
};

/// A disk that holds the test's own files, and tells of a deletion only after a while.
class Cleaner : public testing::Test {
 protected:
  static constexpr double kRecordBytes = 1'000'000;
  static constexpr double kDiskBytes = 1e9;

  void AddRecord(const QString& name, const QString& file = "sig0001.ana") {
    test::WriteFile(test::ScratchPath("signals/" + name + '/' + file), QByteArray(kRecordBytes, 'x'));
  }

  QString Running() const { return base_ + "s250101_000000/"; }

  /// Every file once, however many names it has.
  double UsedBytes() const {
    std::set<ino_t> counted;
    double bytes = 0;
    for (QDirIterator files(base_, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); files.hasNext();) {
      struct stat status;
      if (::lstat(QFile::encodeName(files.next()), &status) == 0 && counted.insert(status.st_ino).second) {
        bytes += status.st_size;
      }
    }
    return bytes;
  }

  std::optional<DiskSpace> Measure() {
    const auto now = clock_.Now();
    seen_.emplace_back(now, snapshot_bytes_.value_or(UsedBytes()));
    while (seen_.size() > 1 && seen_[1].first <= now - lag_) seen_.pop_front();
    const double written = write_rate_ * std::chrono::duration<double>(now - begin_).count();
    return DiskSpace{kDiskBytes - seen_.front().second - written, kDiskBytes};
  }

  /// Asks for so much more than is free.
  void FreeUp(double missing_bytes, platform::Clock::Duration patience = 1h, const std::stop_token& stop = {}) {
    const double free_bytes = Measure()->free_bytes;
    cleaner_.FreeUp(Running(), {free_bytes, free_bytes + missing_bytes}, patience, stop);
  }

  const QString base_ = test::ScratchPath("signals/");
  HurriedClock clock_;
  const platform::Clock::SteadyTime begin_ = clock_.Now();
  platform::Clock::Duration lag_{0};
  double write_rate_ = 0;                 ///< Of the running record, in bytes a second.
  std::optional<double> snapshot_bytes_;  ///< While set, nothing is ever freed.
  std::deque<std::pair<platform::Clock::SteadyTime, double>> seen_;
  RecordOrder order_;
  RecordOrder single_;
  QStringList deleted_;
  QStringList warnings_;
  DiskCleaner cleaner_{order_,
                       single_,
                       {.deleted = [this](const QString& folder) { deleted_ << QFileInfo(folder).fileName(); },
                        .warn = [this](const QString& text) { warnings_ << text; },
                        .measure = [this](const QString&) { return Measure(); },
                        .clock = clock_}};
};

TEST_F(Cleaner, DeletesAsManyRecordsAsAreNeededHoweverLateTheirSpaceShows) {
  for (const auto lag : {0s, 30s}) {
    for (const double rate : {0.0, 20'000.0}) {
      for (int day = 1; day <= 8; ++day) AddRecord(QString("s24010%1_000000").arg(day));
      lag_ = lag;
      write_rate_ = rate;
      seen_.clear();
      deleted_.clear();
      FreeUp(4.5 * kRecordBytes);
      EXPECT_THAT(deleted_,
                  ElementsAre("s240101_000000", "s240102_000000", "s240103_000000", "s240104_000000", "s240105_000000"))
          << lag.count() << " s, " << rate;
    }
  }
  EXPECT_THAT(warnings_, IsEmpty());
}

TEST_F(Cleaner, TheNextRecordCountsWhatIsStillToShow) {
  for (int day = 1; day <= 4; ++day) AddRecord(QString("s24010%1_000000").arg(day));
  lag_ = 30s;
  FreeUp(0.5 * kRecordBytes, 0s);
  FreeUp(0.9 * kRecordBytes, 0s);
  FreeUp(0.9 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240101_000000"));

  // What nobody has watched, and is used up again since, proves nothing.
  FreeUp(0.5 * kRecordBytes, 0s);
  clock_.SleepFor(1h);
  AddRecord("s260101_000000");
  AddRecord("s260102_000000");
  seen_.clear();
  FreeUp(0.5 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240101_000000", "s240102_000000", "s240103_000000"));
  EXPECT_THAT(warnings_, IsEmpty());
}

TEST_F(Cleaner, DeletesNothingMoreWhileASnapshotHoldsTheSpace) {
  for (int day = 1; day <= 4; ++day) AddRecord(QString("s24010%1_000000").arg(day));
  snapshot_bytes_ = UsedBytes();
  write_rate_ = 20'000;
  for (int record = 0; record < 5; ++record) FreeUp(3 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240101_000000"));
  EXPECT_EQ(warnings_.size(), 1);
  snapshot_bytes_.reset();
  FreeUp(0.5 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240101_000000", "s240102_000000"));
}

TEST_F(Cleaner, ABackupsHardLinksKeepARecordThatWouldFreeNothing) {
  AddRecord("s240101_000000");
  AddRecord("s240102_000000");
  AddRecord("s240103_000000");
  const QString linked = base_ + "s240102_000000/sig0001.ana";
  ASSERT_EQ(::link(QFile::encodeName(linked), QFile::encodeName(base_ + "backup")), 0);
  for (int record = 0; record < 3; ++record) FreeUp(3 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240101_000000"));
  EXPECT_EQ(warnings_.size(), 1);
}

TEST_F(Cleaner, AStopEndsItAtOnce) {
  AddRecord("s240101_000000");
  std::stop_source stop;
  stop.request_stop();
  FreeUp(kRecordBytes, 1h, stop.get_token());
  EXPECT_THAT(deleted_, IsEmpty());
}

TEST_F(Cleaner, DeletesOnlyOlderDatedRecordsAndStopsWhenNoneIsLeft) {
  const QStringList kept = {"results_old/a.ana",          "s1_2/a.ana",           "s200101_000000 copy/a.ana",
                            "xs200101_000000/a.ana",      "s250101_000000/a.ana", "s260101_000000/a.ana",
                            "s200101_000001/inner/a.ana", "elsewhere/a.ana",      "s220101_000000/inf1.txt"};
  for (const QString& file :
       kept + QStringList{"s210101_000000/a.ana", "s200101_000001/a.ana", "s191231_235959/.a.ana"}) {
    test::WriteFile(test::ScratchPath("signals/" + file), QByteArray(kRecordBytes, 'x'));
  }
  ASSERT_TRUE(QFile::link(base_ + "elsewhere", base_ + "s100101_000000"));
  ASSERT_TRUE(QFile::link(base_ + "elsewhere/a.ana", base_ + "s210101_000000/link"));
  EXPECT_THAT(order_.OlderThan(base_ + "results_old/"), IsEmpty());

  FreeUp(kDiskBytes);
  EXPECT_THAT(deleted_, ElementsAre("s191231_235959", "s200101_000001", "s210101_000000"));
  EXPECT_FALSE(QFile::exists(base_ + "s210101_000000"));
  for (const QString& file : kept) EXPECT_TRUE(QFile::exists(base_ + file)) << file.toStdString();
}

TEST_F(Cleaner, SparesARecordInWhichAnyProgramHasAFileOpen) {
  AddRecord("s240101_000000");
  AddRecord("s240102_000000");
  AddRecord("s240102_000000", "gps.log");
  auto recorder = std::make_unique<OutputFile>(base_ + "s240101_000000/sig0002.ana", OutputFile::Mode::kNew);
  QFile log(base_ + "s240102_000000/gps.log");
  ASSERT_TRUE(log.open(QIODevice::ReadWrite | QIODevice::Append));
  for (int attempt = 0; attempt < 2; ++attempt) FreeUp(kDiskBytes);
  EXPECT_THAT(deleted_, IsEmpty());
  EXPECT_THAT(warnings_, ElementsAre("Старые записи не удаляются: их файлы открыты в других программах."));
  recorder.reset();
  log.close();
  FreeUp(kDiskBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240101_000000", "s240102_000000"));
}

TEST_F(Cleaner, SparesSingleRecordsAndTellsWhenOnlyTheyAreLeft) {
  for (int day = 1; day <= 4; ++day) AddRecord(QString("s24010%1_000000").arg(day));
  single_.Note(base_ + "s240101_000000/");
  single_.Note("/media/before_the_disk_was_moved/s240103_000000/");
  FreeUp(0.5 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240102_000000"));
  EXPECT_THAT(warnings_, IsEmpty());
  for (int record = 0; record < 3; ++record) FreeUp(3 * kRecordBytes);
  EXPECT_THAT(deleted_, ElementsAre("s240102_000000", "s240104_000000"));
  EXPECT_EQ(warnings_.size(), 1);
}

QStringList NamesOlderThan(const RecordOrder& order, const QString& folder) {
  QStringList names;
  for (const QString& path : order.OlderThan(folder)) names << QFileInfo(path).fileName();
  return names;
}

TEST(RecordOrder, KnowsWhichRecordIsOlderWhenLocalTimeRepeats) {
  const QByteArray zone = qgetenv("TZ");
  const auto restore = qScopeGuard([&] { zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone); });
  qputenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
  ::tzset();
  const auto make = [](const QString& name, QTime utc) {
    const QString folder = test::ScratchPath("signals/" + name + '/');
    test::WriteFile(folder + "a", "data");
    const ::time_t made_s = QDateTime(QDate(2024, 10, 27), utc, Qt::UTC).toSecsSinceEpoch();
    const ::utimbuf times{made_s, made_s};
    EXPECT_EQ(::utime(QFile::encodeName(folder), &times), 0);
    return folder;
  };
  make("s241027_024000", {0, 40});
  make("s241027_025900", {0, 59});
  make("s241027_020100", {1, 1});
  make("s241027_023000", {1, 30});
  EXPECT_THAT(NamesOlderThan(RecordOrder(), make("s241027_021000", {1, 10})),
              ElementsAre("s241027_024000", "s241027_025900", "s241027_020100"));
}

TEST(RecordOrder, ASeriesKeepsItsOrderWhenTheClockIsSetBackAlsoAfterARestart) {
  const QString stored = test::ScratchPath("order");
  const auto make = [](const QString& name) {
    const QString folder = test::ScratchPath("signals/" + name + '/');
    test::WriteFile(folder + "a", "data");
    return folder;
  };
  make("s250101_115000");  // By another program.
  for (const QString name : {"s250101_113000", "s250101_120000", "s250101_110010"})
    RecordOrder(stored).Note(make(name));
  RecordOrder order(stored);
  const QString running = make("s250101_110020");
  order.Note(running);
  order.Note(make("s250101_100030"));
  EXPECT_THAT(NamesOlderThan(order, running), ElementsAre("s250101_113000", "s250101_120000", "s250101_110010"));
}

}  // namespace
}  // namespace qelora::writer
