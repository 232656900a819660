#include "sync/Synchronization/navigation.h"

#include <gmock/gmock.h>

#include "nmea.h"
#include "support/full_disk.h"
#include "support/home.h"
#include "support/journal.h"
#include "sync/Synchronization/gps_log.h"
#include "sync/Synchronization/nmea_text.h"
#include "sync/Synchronization/source.h"
#include "sync/Synchronization/texts.h"

namespace qelora::synchronization {
namespace {

/// The kinds of the sentences that the stream holds.
std::vector<SentenceKind> MergeStream(const QByteArray& stream, NavigationState& state) {
  SentenceFramer framer;
  std::vector<SentenceKind> kinds;
  for (const char byte : stream) {
    if (const auto sentence = framer.Take(byte)) kinds.push_back(MergeSentence(*sentence, state));
  }
  return kinds;
}

TEST(Sentences, OnlyWholeAndSoundOnesCount) {
  const QByteArray gga = Nmea("GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,");
  const std::pair<QByteArray, std::vector<SentenceKind>> cases[] = {
      {"noise\r\n$GPRM" + gga, {kGga}},
      {QByteArray(gga).replace("545", "546") + gga, {kGga}},
      {gga.mid(1), {}},
      {Nmea("GPTXT," + QByteArray(1100, 'x')), {}},
      {Nmea("GPGGA,123519," + QByteArray(260, '0') + ",N,0,E,1,08,0.9,545.4,M,46.9,M,,"), {kOtherSentence}},
      {Nmea("GPGGA,12351,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,"), {kOtherSentence}},
      {Nmea("GAGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,"), {kOtherSentence}},
      {Nmea("GPRMC,123519,V,,,,,,,,,,N"), {kOtherSentence}},
      {Nmea("GPVTG,54.7,T,34.4,M,5.5,N,10.2,K") + Nmea("GPVTG,54.7,T,34.4,M,5.5,N,10.2,N"), {kVtg, kOtherSentence}},
      {Nmea("GPGSV,3,3,11,22,42,067,42,24,14,311,43,27,05,244,00") + Nmea("GPGSV,3,3,11,22,42,067,42,24,14,311,43"),
       {kGsv, kOtherSentence}},
  };
  for (const auto& [stream, kinds] : cases) {
    NavigationState state;
    EXPECT_EQ(MergeStream(stream, state), kinds) << stream.toStdString();
  }
}

TEST(Sentences, TheDateMovesOnAtMidnight) {
  NavigationState state;
  const QByteArray after_midnight = Nmea("GPGGA,000000.5,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,");
  MergeStream(after_midnight, state);
  EXPECT_EQ(state.Time(), 0) << "no date yet";
  EXPECT_EQ(PlayedTexts(state).time, "");
  MergeStream(Nmea("GPRMC,235959,A,4807.038,N,01131.000,E,10,84.4,311299,,"), state);
  EXPECT_EQ(state.Time(), 946'684'799);
  EXPECT_DOUBLE_EQ(state.speed_kmh, 18.52);
  MergeStream(after_midnight + after_midnight, state);
  EXPECT_EQ(state.Time(), 946'684'800);
  EXPECT_EQ(PlayedTexts(state).time, "01.01.2000 00:00:00");
}

TEST(Sentences, SatellitesInUseAreCountedWhenEachSystemHasToldItsOwn) {
  const auto use = [](const char* start) { return Nmea(start + QByteArray(12, ',') + "2.5,1.3,2.1"); };
  const QByteArray view = Nmea("GPGSV,1,1,01,5,1,1,35") + Nmea("GLGSV,1,1,01,66,1,1,35");
  const QByteArray gps = use("GPGSA,A,3,5"), glonass = use("GLGSA,A,3,66");
  NavigationState state;
  MergeStream(view + gps + glonass + view + gps, state);
  EXPECT_EQ(state.sat_in_use, 2);
  MergeStream(view + gps, state);
  EXPECT_EQ(state.sat_in_use, 1) << "GLONASS has gone silent";
}

TEST(Sentences, GlonassFollowsGpsInOneList) {
  NavigationState state;
  const QByteArray gps = Nmea("GPGSV,2,1,05,1,1,1,31,2,1,1,32,3,1,1,33,4,1,1,34") + Nmea("GPGSV,2,2,05,5,1,1,35");
  const QByteArray use = Nmea("GNGSA,A,3,2,66,99,,,,,,,,,,2.5,1.3,2.1");
  for (const char* numbering : {"1,1", "3,3"}) {
    state = {};
    MergeStream(gps + Nmea("GLGSV," + QByteArray(numbering) + ",02,65,10,200,41,66,11,201,42") + use, state);
    EXPECT_EQ(std::pair(state.sat_in_use, state.sat_in_view), std::pair(2, 7));
    EXPECT_THAT(state.satellites[6], testing::FieldsAre(66, 201, 11, 42, true));
  }
  MergeStream(Nmea("GLGSV,1,1,00") + use, state);
  EXPECT_EQ(std::pair(state.sat_in_use, state.satellites[6].snr_db), std::pair(1, 0)) << "those that have set are gone";
}

TEST(GpsLog, ASentenceAfterABreakBeginsALine) {
  const QString path = test::WriteFile(test::ScratchPath("gps.log"), "$GPGGA,10");
  GpsLog log(path);
  log.Append("$GPRMC,11*00\r\n$GPG");
  log.Append("GA,12*00\r\n");
  log.NoteBreak();
  log.Append("$GPRMC,13");
  log.NoteBreak();
  log.Append("$GPGGA,14*00\r\n");
  EXPECT_EQ(test::ReadFile(path), "$GPGGA,10\r\n$GPRMC,11*00\r\n$GPGGA,12*00\r\n$GPRMC,13\r\n$GPGGA,14*00\r\n");
}

TEST(GpsLog, AFullDiskIsJournalledAndCostsNoLaterSentence) {
  const QByteArray head = QByteArray(9998, 'x') + "\r\n";
  const QString path = test::WriteFile(test::ScratchPath("full.log"), head);
  GpsLog log(path);
  {
    const auto full_disk = test::LimitFileSize(head.size() + 4);
    log.Append("$GPGGA,10*00\r\n");
    log.Append("$GPGGA,11*00\r\n");
  }
  log.Append("$GPGGA,12*00\r\n");
  EXPECT_EQ(test::ReadFile(path), head + "$GPG\r\n$GPGGA,12*00\r\n");
  EXPECT_EQ(test::CountInJournal(path), 1);
}

TEST(Texts, AnAngleHasOneSignAndNeverSixtyMinutes) {
  const std::pair<double, const char*> cases[] = {
      {55.5, "55°30.00'"}, {54.99999, "55°00.00'"}, {-0.5, "-0°30.00'"}, {-33.1, "-33°06.00'"}, {-1e-9, "0°00.00'"}};
  for (const auto& [degrees, text] : cases) EXPECT_EQ(AngleText(degrees, 5, 2), text);
  EXPECT_EQ((SyncSourceRow{.name = "../a\\b", .serial = 7}).LogName(), "GPSData_.._a_b_7.log");
}

}  // namespace
}  // namespace qelora::synchronization
