#include <gmock/gmock.h>

#include <QDir>
#include <QScopeGuard>
#include <cfloat>

#include "platform/file_lock.h"
#include "platform/text.h"
#include "recording/reader/levels.h"
#include "recording/reader/record_list.h"
#include "records.h"

namespace qelora::reader {
namespace {

using testing::ElementsAre;

QStringList Rows(const Record& record) {
  RecordList list;
  list.Show(record);
  QStringList rows;
  for (int row = 0; row < list.topLevelItemCount(); ++row) {
    QStringList cells;
    for (int column = 0; column < list.columnCount(); ++column) cells << list.topLevelItem(row)->text(column);
    rows << cells.join('|');
  }
  return rows;
}

TEST(Record, ListsEveryKindOfChannelAndDeletesOnlyEmptyPairs) {
  const QString folder = MakeRecord("record", R"(
channel(1, 'Шум\nFRQ  2000.0\nFORMAT f2\nDATE  03-03-2013\nSTART   7:05:09.000', np.zeros(300000, '<f4'))
channel(3, 'empty\nFRQ 10', np.zeros(0))
channel(5, 'counts\nfrq 20000\nformat i2', np.zeros(120000, '<i4'))
channel(6, 'wave\nFRQ 1', np.zeros(60, '<i2'), 'wav', b'R' * 44)
channel(7, 'no rate', np.zeros(8))
channel(1001, 'beyond\nFRQ 1', np.zeros(0))
)");
  test::WriteFile(folder + "SIG0008.ANP", "; " + platform::ToOem(u"Шаг") + "\r\nFRQ 5000\r\n");
  test::WriteFile(folder + "sig0009.ana", {});
  test::WriteFile(folder + "other.ana", {});
  QFile running(test::WriteFile(folder + "sig0010.ana", {}));
  ASSERT_TRUE(running.open(QIODevice::ReadWrite));
  ASSERT_TRUE(platform::LockByte(running.handle(), platform::kWholeFile, platform::LockKind::kExclusive,
                                 platform::LockWait::kTry));

  EXPECT_THAT(Rows(ListRecord(folder)),
              ElementsAre("Шум| 2000.0 Гц|2.5 мин|03-03-2013 7:05:09.000", "counts|   20.0 кГц|0.1 мин| ",
                          "wave|    1.0 Гц|1.0 мин| ", "no rate|    0.0 Гц|0.0 мин| ", "Шаг|    5.0 кГц|0.0 мин| "));
  for (const char* name : {"sig0003.ana", "sig0003.anp", "sig0009.ana"}) EXPECT_FALSE(QFile::exists(folder + name));
  for (const char* name : {"sig1001.ana", "other.ana", "sig0010.ana"}) EXPECT_TRUE(QFile::exists(folder + name));
}

TEST(Record, ADurationIsShownInTheLargestUnitOfWhichItHoldsTwo) {
  const std::pair<double, const char*> cases[] = {{119.9, "119.9 сек"}, {120, "2.0 мин"},      {7200, "2.0 час"},
                                                  {259'200, "3.0 дн"},  {1.2096e6, "2.0 нед"}, {2.592e8, "100.0 мес"}};
  for (const auto& [duration_s, text] : cases) {
    RecordedChannel channel;
    channel.duration_s = duration_s;
    EXPECT_EQ(Rows({channel}).front().section('|', 2, 2), text);
  }
}

TEST(Record, TheNextRecordIsChosenByStartTimeWithUndatedOnesLast) {
  QString folder = MakeDatedRecord("day/z", " 0:59:00.000");
  MakeDatedRecord("day/y", " 1:30:00.000");
  MakeDatedRecord("day/y_twin", " 1:30:00.500");
  MakeDatedRecord("day/x", " 2:00:00.000");
  MakeDatedRecord("day/a", "10:00:00.000");
  MakeDatedRecord("day/b", "soon");
  test::ScratchPath("day/empty/");

  QStringList order;
  while (const auto next = NextRecord(folder, RecordStartTime(folder))) order << QDir(folder = *next).dirName();
  EXPECT_THAT(order, ElementsAre("y", "x", "a", "b"));
}

TEST(Record, TheRepeatedHourAfterSummerTimeIsPlayedInItsOrder) {
  const QByteArray zone = qgetenv("TZ");
  const auto restore = qScopeGuard([&] { zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone); });
  qputenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
  ::tzset();
  const auto make = [](const QString& name, const QByteArray& start, QTime utc) {
    const QString folder = test::ScratchPath("autumn/" + name + '/');
    QFile header(
        test::WriteFile(folder + "sig0001.anp", "x\r\nFRQ 100\r\nDATE  27-10-2024\r\nSTART   " + start + "\r\n"));
    EXPECT_TRUE(header.open(QIODevice::ReadWrite));
    EXPECT_TRUE(header.setFileTime(QDateTime(QDate(2024, 10, 27), utc, Qt::UTC), QFileDevice::FileModificationTime));
    return folder;
  };
  QString folder = make("a", "2:10:00.000", {0, 10});
  make("b", "2:50:00.000", {0, 50});
  make("c", "2:20:00.000", {1, 20});
  make("d", "3:00:00.000", {2, 0});
  QStringList order;
  while (const auto next = NextRecord(folder, RecordStartTime(folder))) order << QDir(folder = *next).dirName();
  EXPECT_THAT(order, ElementsAre("b", "c", "d"));
}

TEST(Levels, EqualNumpysExtremesInEachFilesOwnFormat) {
  const QString folder = MakeRecord("record", R"(
random = np.random.default_rng(3)
def add(number, header, rate, samples, step=1, dc=0, **file):
    channel(number, 'name\nFRQ %g\n' % rate + header, samples, **file)
    edges = (np.arange(10) * rate).astype(int)
    seconds = [samples[a:b].astype('<f4') * np.float32(step) + np.float32(dc) for a, b in zip(edges, edges[1:])]
    np.array([[f(s) for s in seconds] for f in (np.nanmax, np.nanmin)], '<f4').tofile('%s%d' % (sys.argv[1], number))
noise = random.standard_normal(970000).astype('<f4')
noise[::1000] = np.nan
add(1, 'FORMAT f2\nABSVOLT 3', 100000, noise)
add(2, 'FORMAT i2\nABSVOLT 0.5', 1000, random.integers(-2**23, 2**23, 9700, '<i4'), 0.5)
add(3, 'ABSVOLT 1\nSENSE 4\nDC 5', 12.5, random.integers(-2**15, 2**15, 121, '<i2'), 0.25, 5)
add(4, 'FORMAT i', 50, random.integers(-99, 99, 485, '<i2'), extension='wav', prefix=b'R' * 44)
)");
  const Record record = ListRecord(folder);
  ASSERT_EQ(record.size(), 4);
  for (int number = 1; const RecordedChannel& channel : record) {
    const QByteArray bytes = test::ReadFile(folder + QString::number(number++));
    const std::span expected(reinterpret_cast<const float*>(bytes.constData()), 18);
    const Levels levels = MeasureLevels(channel).value();
    EXPECT_THAT(levels.maxima, testing::ElementsAreArray(expected.first(9)));
    EXPECT_THAT(levels.minima, testing::ElementsAreArray(expected.last(9)));
  }
}

TEST(Levels, GapsShortChannelsAndVeryLongOnes) {
  const Record record = ListRecord(MakeRecord("record", R"(
channel(1, 'gap\nFRQ 2\nFORMAT f2', np.array([np.nan, -1, np.nan, np.nan], '<f4'))
channel(2, 'short\nFRQ 10\nFORMAT f2', np.ones(9, '<f4'))
channel(3, 'weeks\nFRQ 1\nFORMAT f2', np.arange(1200000, dtype='<f4'))
)"));
  EXPECT_THAT(MeasureLevels(record[0])->maxima, ElementsAre(-1, testing::IsNan()));
  EXPECT_THAT(MeasureLevels(record[0])->minima, ElementsAre(-1, testing::IsNan()));
  EXPECT_FALSE(MeasureLevels(record[1]));

  const Levels weeks = MeasureLevels(record[2]).value();
  EXPECT_EQ(weeks.seconds_per_point, 3);
  EXPECT_EQ(weeks.minima.back(), 1'199'997);
  EXPECT_EQ(weeks.maxima.back(), 1'199'999);
}

}  // namespace
}  // namespace qelora::reader
