#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>

#include "generators/common/control/profile_file.h"
#include "generators/common/control/shaker_info.h"
#include "generators/common/control/test_log.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"
#include "support/shaker/stand.h"

namespace qelora::shaker {
namespace {

const QByteArray kByteOrderMark = "\xEF\xBB\xBF";

QString FileWith(const QByteArray& bytes) {
  return test::WriteFile(test::ScratchPath("file"), bytes);
}

TEST(ShakerFile, HasNineLinesAndKeepsOneWordOfAName) {
  SHAKERINFO shaker = test::ShippedShaker();
  shaker.name = "Большой стенд";
  const QString path = test::ScratchPath("shaker.cfg");
  ASSERT_TRUE(WriteCurrentShaker(path, shaker));
  EXPECT_EQ(test::ReadFile(path), kByteOrderMark +
                                      "   12.5\r\n   12.5\r\n    1.5\r\n  100.0\r\n    5.0\r\n 5000.0\r\n"
                                      "    5.0\r\nВерт.\r\nБольшой стенд\r\n");
  shaker.name = "Большой";
  EXPECT_EQ(ReadShakerFile(path), shaker);

  for (const char* orientation : {"Гориз. ось", ""}) {
    shaker.orientation = orientation;
    ASSERT_TRUE(WriteCurrentShaker(path, shaker));
    shaker.orientation = shaker.orientation.section(' ', 0, 0);
    EXPECT_EQ(ReadShakerFile(path), shaker);
  }
}

TEST(ShakerFile, KeepsASmallLimitWhereOneDecimalWouldRaiseIt) {
  SHAKERINFO shaker = test::ShippedShaker();
  shaker.voltage_v = 0.04f;
  shaker.velocity_m_s = 1.76f;
  const QString path = test::ScratchPath("shaker.cfg");
  ASSERT_TRUE(WriteCurrentShaker(path, shaker));
  EXPECT_EQ(ReadShakerFile(path), shaker);
  EXPECT_EQ(ShakerJournalText(shaker).toStdString(),
            "Вибростенд Пример : 12.5-12.5 мм; 1.76 м/с; 100.0 g; 5.0-5000.0 Гц; 0.04 В");
}

TEST(ShakerFile, IsValidOnlyWhenWholeAndWithRoomToMove) {
  const std::pair<const char*, bool> cases[] = {
      {"1 1 1 1 0 5 1 a b", true},    {"1\n1\n1\n1\n5\n5\n1\n\n\n", true}, {"1 1 1 1 10 5 1 a b", false},
      {"1 0 1 1 0 5 1 a b", false},   {"1 1 1 1 0 5 0 a b", false},        {"1 1 1 1 -1 5 1 a b", false},
      {"1\n1\n1\n1\n0\n5\n1", false}, {"1 1 1 1e99 0 5 1 a b", false},     {"", false}};
  for (const auto& [text, is_valid] : cases) EXPECT_EQ(ReadShakerFile(FileWith(text)).has_value(), is_valid) << text;
}

TEST(ShakerFile, TheTemplateStandsInOnlyOnTheExampleRigAndOnlyForNoFile) {
  EXPECT_FALSE(ReadShakerInUse());
  qputenv("QELORA_EXAMPLE", "1");
  EXPECT_EQ(ReadShakerInUse(), test::ShippedShaker());
  test::WriteFile(pathctl::ConfigPath(kShakerFile), "12.5");
  EXPECT_FALSE(ReadShakerInUse());
  qunsetenv("QELORA_EXAMPLE");
}

TEST(ShakerFile, TheEditorClampsWhatItReadsAndTakesTheDefaultForANegativeLimit) {
  EXPECT_EQ(ReadCurrentShaker(FileWith("2000 1 1 1 800 500 12 a b")),
            (SHAKERINFO{1000, 1, 1, 1, 500, 500, 10, "a", "b"}));
  EXPECT_EQ(ReadCurrentShaker(FileWith("1 1 1 1 15000 12000 -1 a b")),
            (SHAKERINFO{1, 1, 1, 1, 10'000, 12'000, 0, "a", "b"}));
  EXPECT_EQ(ReadCurrentShaker(FileWith("1 1 1 1 15000 0 1 a b")), (SHAKERINFO{1, 1, 1, 1, 10'000, 0, 1, "a", "b"}));
  EXPECT_EQ(ReadCurrentShaker(FileWith("1 -1 1 1 1 1 1 a b")),
            (SHAKERINFO{.orientation = "Верти", .name = "новый стенд"}));
}

TEST(ShakerCatalogue, KeepsNamesWithBlanksAndAtMostTwoHundredSoundRows) {
  std::vector<SHAKERINFO> shakers(250, test::ShippedShaker());
  shakers[0].name = "новый стенд";
  shakers[1].velocity_m_s = -1;
  const QString path = test::ScratchPath("shakers.cfg");
  ASSERT_TRUE(WriteShakerCatalogue(path, shakers));
  EXPECT_TRUE(test::ReadFile(path).endsWith(
      "\r\nПример\t   12.5\t   12.5\t    1.5\t  100.0\t    5.0\t 5000.0\t    5.0\tВерт."));
  shakers.erase(shakers.begin() + 1);
  shakers.resize(200);
  EXPECT_EQ(ReadShakerCatalogue(path), shakers);
}

TEST(ProfileFile, GivesTheLinesOfItsSectionsOrSaysWhyNot) {
  using Read = std::variant<ProfileSections, ProfileError>;
  const auto read = [](const QByteArray& text, bool needs_version) {
    return ReadProfileSections(FileWith(text), {"demo", 3, {"A", "B"}, needs_version});
  };
  const QByteArray body = "outside\n[A START]\n1\n\n2\n[A STOP]\noutside\n x [B START]\r\n3\r\n[B STOP]";
  const Read sections = ProfileSections{{"A", {"1", "2"}}, {"B", {"3"}}};
  EXPECT_EQ(read("demo profile version 3\n" + body, true), sections);
  EXPECT_EQ(read(body, false), sections);
  EXPECT_EQ(read(body, true), Read(ProfileError::kOutdated));
  EXPECT_EQ(read("demo profile version 2\n" + body, false), Read(ProfileError::kOutdated));
  for (const QByteArray& foreign :
       {QByteArray(), QByteArray("demo profile version 3\n"), "other profile version 3\n" + body,
        QByteArray("[C START]\n1\n[C STOP]\n"), body.chopped(9),
        QByteArray("\x7f"
                   "ELF\0\1",
                   6)}) {
    EXPECT_EQ(read(foreign, false), Read(ProfileError::kUnreadable)) << foreign.toStdString();
  }
  EXPECT_EQ(ReadProfileSections(test::ScratchPath("none"), {"demo", 3, {"A"}}), Read(ProfileError::kUnreadable));
}

TEST(TestLog, IsOnDiskAtOnceAndBeginsAnewAboveFourMegabytesBesideTheOldOne) {
  const QByteArray row = "2024/03/05 23:59:59\t00:00:07\t100%\r\n";
  const QString path = test::ScratchPath("Shock.log"), retired = test::ScratchPath("Shock.old.log");
  test::WriteFile(retired, "older");
  for (const qsizetype size : {4 << 20, (4 << 20) + 1}) {
    const QByteArray old(size, 'x');
    test::WriteFile(path, old);
    TestLog log;
    ASSERT_TRUE(log.Open(path));
    log.AddRow({2024, 3, 5}, "23:59:59", "00:00:07", "100%");
    log.AddLines({"строка"});
    const bool is_full = size > 4 << 20;
    EXPECT_TRUE(test::ReadFile(path) == (is_full ? kByteOrderMark : old) + row + "строка\r\n") << size;
    EXPECT_TRUE(test::ReadFile(retired) == (is_full ? old : "older")) << size;
  }
}

TEST(TestLog, GetsTheLinesOfAFullDiskOnceThereIsRoom) {
  rlimit usual{};
  ::getrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, SIG_IGN);
  const QString path = test::ScratchPath("full.log");
  {
    TestLog log;
    ASSERT_TRUE(log.Open(path));
    const rlimit full{6, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    log.AddLines({"alarm"});
    EXPECT_FALSE(log.IsWhole());
    log.AddLines({"end"});
    ::setrlimit(RLIMIT_FSIZE, &usual);
  }
  EXPECT_EQ(test::ReadFile(path), kByteOrderMark + "alarm\r\nend\r\n");
}

}  // namespace
}  // namespace qelora::shaker
