#include <gtest/gtest.h>

#include <QDateTime>
#include <cmath>

#include "graphs/multiscope/result_table.h"
#include "graphs/multiscope/screen.h"
#include "graphs/multiscope/time_texts.h"
#include "graphs/multiscope/trigger.h"

namespace qelora::multiscope {
namespace {

TEST(Trigger, FindsTheFirstCrossing) {
  const struct {
    std::vector<float> block;
    std::optional<std::size_t> rising;
  } cases[] = {{{-1, 0, 1}, 2},
               {{1, 0, 1, -1, 1}, 4},
               {{0, 1, -1, 1}, 1},
               {{1, 1}, 0},
               {{1, -1, 0}, {}},
               {{}, {}},
               // A gap parts what is before it from what follows.
               {{-1, NAN, 1, 1}, {}},
               {{-1, NAN, 1, -1, 1}, 4},
               {{1, NAN, 1}, 0},
               {{NAN, -1, 1}, 2}};
  for (auto [block, rising] : cases) {
    EXPECT_EQ(FindCrossing(block, 0, Slope::kRising), rising);
    for (float& sample : block) sample = 5 - sample;
    EXPECT_EQ(FindCrossing(block, 5, Slope::kFalling), rising);
  }
}

TEST(ResultTable, ReadsBackWithAnyUnitsAndItsDuration) {
  graphs::Sweep sweep{.rate_hz = 48'000};
  for (const char* unit : {"мм рт. ст.", "%", ""}) {
    sweep.traces.push_back({{.name = "Давление 1", .unit = unit}, QList<float>(125'000, -1.5e-7f)});
  }
  const QByteArray bytes = graphs::SweepTable(sweep, kTableStyle, "a.dtu", QDateTime({2025, 3, 4}, {5, 6, 7}));
  EXPECT_TRUE(bytes.startsWith(
      "\xEF\xBB\xBFВременная реализация сигнала\r\nДавление 1\r\n\r\nЧастотный диапазон - от 0Гц до 24000.000000Гц\r\n"
      "Дата:   04-03-2025\r\nВремя:   5:06:07\r\nВремя\tДавление 1\tДавление 1\tДавление 1\r\nс\tмм рт. ст.\t%\t\r\n"
      "0\t-1.5e-07\t-1.5e-07\t-1.5e-07\r\n2.08333e-05\t"));
  const graphs::Sweep read = ParseTable(bytes, 8).value();
  EXPECT_NEAR(read.Length() / read.rate_hz, 2.60417, 1e-5);
  ASSERT_EQ(read.traces.size(), 3);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(read.traces[i].channel.unit, sweep.traces[i].channel.unit);
    EXPECT_TRUE(read.traces[i].samples == sweep.traces[i].samples);
  }
}

TEST(ResultTable, RowsWithSixDecimalsHaveNoMoreForSmallValues) {
  graphs::TableStyle style = kTableStyle;
  style.numbers = std::chars_format::fixed;
  const graphs::Sweep sweep{.rate_hz = 10, .traces = {{.samples = {0.00123456f}}}};
  EXPECT_TRUE(graphs::SweepTable(sweep, style, "a.dtu", {}).endsWith("\r\n0.000000\t0.001235\r\n"));
}

TEST(ResultTable, ReadsOnPastGapsAndInfinities) {
  const graphs::Sweep sweep{.rate_hz = 10, .traces = {{.samples = {1, NAN, -NAN, -INFINITY, 5}}}};
  const graphs::Sweep read = ParseTable(graphs::SweepTable(sweep, kTableStyle, "a.dtu", {}), 8).value();
  ASSERT_EQ(read.Length(), 5);
  const QList<float>& samples = read.traces[0].samples;
  EXPECT_TRUE(std::isnan(samples[1]) && std::isnan(samples[2]));
  EXPECT_EQ(samples.last(2), (QList<float>{-INFINITY, 5}));
}

TEST(ResultTable, KeepsTheGoodRowsAndTheColumnsThatFit) {
  const QByteArray header = "\n\n\n\n\n\nt\ta\tb\tc\ns\tV\tV\tV\n";
  const std::pair<QByteArray, int> cases[] = {{header + "0 1 2 3\n1 1 2 3\n2 1 2 3\n3 1 2 3", 3},
                                              {header + "0 1 2 3\n1 1 2 3\n2 1 2\n3 1 2 3\n", 2},
                                              {header + "0 1 2 3\n1 1 2 3\nnan 1 2 3\n", 2},
                                              {header + "0 1 2 3\n", 0},
                                              {header + "1 1 2 3\n1 1 2 3\n", 0},
                                              {"\n\n\n\n\n\nt\ns\n0\n1\n", 0},
                                              {QByteArray(100, '\xFF'), 0}};
  for (const auto& [bytes, rows] : cases) {
    const graphs::Sweep read = ParseTable(bytes, 2).value_or(graphs::Sweep());
    EXPECT_EQ(read.Length(), rows) << bytes.constData();
    EXPECT_EQ(read.traces.size(), rows ? 2 : 0);
  }
}

TEST(TimeTexts, NameTheMomentUnderTheCursor) {
  const double start_s = QDateTime({2025, 1, 1}, {0, 0}).toSecsSinceEpoch();
  EXPECT_EQ(TimeTextsOf(90'123.48, start_s).relative, "1/1:02:03.4");
  const TimeTexts before = TimeTextsOf(-1.25, start_s);
  EXPECT_EQ(before.relative + ' ' + before.date + ' ' + before.time, "-0:00:01.2 31.12.2024 23:59:58.750");
}

TEST(CurveColour, GoesFromRedThroughGreenToBlue) {
  EXPECT_EQ(CurveColour(0), 0x0000E1);
  EXPECT_EQ(CurveColour(0.25), 0x007070);
  EXPECT_EQ(CurveColour(0.75), 0x707000);
}

}  // namespace
}  // namespace qelora::multiscope
