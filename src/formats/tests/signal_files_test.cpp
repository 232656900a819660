#include <gmock/gmock.h>

#include <numeric>

#include "formats/signal_folder.h"
#include "formats/signal_header.h"
#include "platform/bytes.h"
#include "support/home.h"

namespace qelora::formats {
namespace {

using testing::ElementsAre;

template <typename Sample>
QByteArray BytesOf(const std::vector<Sample>& samples) {
  return platform::BytesOf(samples).toByteArray();
}

TEST(SignalHeader, IsWrittenLineForLineAndReadBack) {
  const QDateTime start(QDate(2013, 3, 3), QTime(7, 5, 9));
  const QByteArray bytes = FormatSignalHeader({.name = "Ось\nFRQ 1 Ω",
                                               .unit = "м/с 2",
                                               .rate_hz = 500,
                                               .start = start,
                                               .min_level = 0.25f,
                                               .max_level = 10000,
                                               .sense = 0,
                                               .reference = 2e-5f,
                                               .dc = -0.5f,
                                               .channel = 2,
                                               .device_type = 15,
                                               .device_number = 0,
                                               .serial = 4242,
                                               .group_name = "Kalda 1"});
  EXPECT_EQ(bytes.toStdString(),
            "\xCE\xF1\xFC FRQ 1 ?\r\nCOMMENT\r\nGAIN 1.0\r\nABSVOLT 0.25\r\nFRQ  500.000000\r\nTMI 0\r\nFRL 0.0\r\n"
            "FRH  250.00\r\nFORMAT f2\r\nSTART   7:05:09.000\r\nDATE  03-03-2013\r\n"
            "CHANNEL 2\tTypeAdc 15\tNumberAdc 0\tSerial 4242\tGroupName Kalda 1\r\nMAXLEVEL 10000\r\nSENSE 1\r\n"
            "CONVERT \xEC/\xF1 2\r\nAMPL 1.0\r\nREFER 2e-005\r\nAFCH 0\r\nDC -0.5\r\n");

  const SignalHeader header(bytes);
  EXPECT_EQ(header.Name(), "Ось FRQ 1 ?");
  EXPECT_EQ(header.Number("frq"), 500);
  EXPECT_EQ(header.Number("Serial"), 4242);
  EXPECT_EQ(header.Text("GroupName"), "Kalda 1");
  EXPECT_EQ(header.Text("CONVERT"), "м/с 2");
  EXPECT_EQ(header.Text("COMMENT"), "");
  EXPECT_EQ(header.Start(), start);
  EXPECT_EQ(header.Correction(), "");

  // Six decimals would shift an hourly channel by more than a minute a day.
  SignalDescription hourly;
  hourly.rate_hz = 1.0 / 3600;
  EXPECT_NEAR(*SignalHeader(FormatSignalHeader(hourly)).Number("FRQ") * 3600, 1, 1e-5);

  SignalDescription corrected;
  corrected.correction = "/поправки/Ось X.dtu";
  EXPECT_EQ(SignalHeader(FormatSignalHeader(corrected)).Correction(), corrected.correction);
}

TEST(SignalHeader, ItsTextsStayOneCellAndTurnNoNumberRound) {
  const SignalHeader header("\xEF\xBB\xBF" + QString("Ось\t\u202E1\nCONVERT м\u200F\n").toUtf8());
  EXPECT_EQ(header.Name(), "Ось  1");
  EXPECT_EQ(header.Text("CONVERT"), "м ");
}

TEST(SignalHeader, TakesKeysOnlyFromTheStartOfLaterLines) {
  const SignalHeader header("DC 5 V\nADC 1\nABSVOLT 6\nGAIN 0\nSENSE 3\nFRQ 1e99\nDATE 31-12-2020\nSTART 0:00:01.5");
  EXPECT_EQ(header.Coding()->dc, 0);
  EXPECT_EQ(header.Coding()->gain, 2);
  EXPECT_EQ(header.Number("FRQ"), std::nullopt);
  EXPECT_EQ(header.Start(), QDateTime(QDate(2020, 12, 31), QTime(0, 0, 1, 500)));
  EXPECT_EQ(SignalHeader("x\nDATE 31-02-2020\nSTART 1:00:00").Start(), std::nullopt);
  EXPECT_EQ(header.StartMicroseconds(), 500'000);
  EXPECT_EQ(SignalHeader("x\nSTART 10:00:00.1234567").StartMicroseconds(), 123'456);
  EXPECT_EQ(SignalHeader("x\nSTART 10:00:00").StartMicroseconds(), 0);
  EXPECT_EQ(SignalHeader("x\nDC -0,25e-1").Number("DC"), -0.025);
  EXPECT_EQ(SignalHeader(QByteArray()).Name(), "");
  EXPECT_EQ(SignalHeader("; \x98\xA0\xA3\r\nFRQ 5000\r\n").Name(), "Шаг") << "an old one, in code page 866";
}

TEST(SignalHeader, KnowsTheSampleFormats) {
  using enum SampleFormat;
  const std::pair<const char*, std::optional<SampleFormat>> cases[] = {
      {"", kInt16}, {"i", kInt16}, {"i1", kInt16}, {"i2", kInt32}, {"F2", kFloat32}, {"f", {}}, {"i4", {}}};
  for (const auto& [text, format] : cases) {
    const auto coding = SignalHeader(QByteArray("name\nFORMAT ") + text).Coding();
    EXPECT_EQ(coding ? std::optional(coding->format) : std::nullopt, format) << text;
  }
}

TEST(SampleFile, ScalesCountsAndStopsAtTheLastWholeSample) {
  std::vector<std::int16_t> shorts(20'000);
  std::iota(shorts.begin(), shorts.end(), -10'000);
  const std::vector<std::int32_t> ints(shorts.begin(), shorts.end());
  const std::vector<float> floats(shorts.begin(), shorts.end());
  const struct {
    const char* name;
    QByteArray bytes;
    SampleFormat format;
    float gain, dc;
  } cases[] = {{"a.ana", BytesOf(shorts), SampleFormat::kInt16, 2, 0.5},
               {"b.WAV", QByteArray(44, 'x') + BytesOf(shorts), SampleFormat::kInt16, 2, 0.5},
               {"c.ana", BytesOf(ints), SampleFormat::kInt32, 2, 0.5},
               {"d.ana", BytesOf(floats), SampleFormat::kFloat32, 1, 0}};
  for (const auto& [name, bytes, format, gain, dc] : cases) {
    auto file = SampleFile::Open(test::WriteFile(test::ScratchPath(name), bytes + 'x'), {format, 2, 0.5});
    ASSERT_TRUE(file) << name;
    EXPECT_EQ(file->Count(), 20'000) << name;
    std::vector<float> room(30'000);
    const auto values = file->Read(7, room);
    ASSERT_EQ(values.size(), 19'993u) << name;
    for (std::size_t i = 0; i < values.size(); ++i) ASSERT_EQ(values[i], floats[7 + i] * gain + dc) << name << i;
    EXPECT_TRUE(file->Read(20'000, room).empty());
  }
  EXPECT_FALSE(SampleFile::Open(test::ScratchPath("missing.ana"), {}));
}

TEST(SignalFolder, ListsHeadersAndExtendsARecordWithoutOverwriting) {
  const auto path = [](const char* name) { return test::ScratchPath(QString("record/") + name); };
  for (const char* name : {"sig0001.anp", "sig0001.ana", "sig0001.wav", "SIG0002.ANA", "SIG0003.ANP", "sig0003.wav",
                           "sig0004.ana", "sig0007.anp", "sig1001.anp"}) {
    test::WriteFile(path(name), {});
  }
  EXPECT_THAT(ListSignalPairs(path("")), ElementsAre(SignalPair{1, path("sig0001.anp"), path("sig0001.ana")},
                                                     SignalPair{3, path("SIG0003.ANP"), path("sig0003.wav")},
                                                     SignalPair{7, path("sig0007.anp"), {}}));
  EXPECT_EQ(FreeSignalPairs(path(""), 1).at(0), (SignalPair{3, path("sig0003.anp"), path("sig0003.ana")}));
  EXPECT_EQ(FreeSignalPairs(path(""), 1, 3).at(0).number, 5);
}

}  // namespace
}  // namespace qelora::formats
