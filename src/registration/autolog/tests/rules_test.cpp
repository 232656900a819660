#include <gmock/gmock.h>

#include "formats/signal_header.h"
#include "platform/bytes.h"
#include "registration/autolog/card/listing.h"
#include "registration/autolog/card/names.h"
#include "registration/autolog/card/progress.h"
#include "registration/autolog/conversion/channel_header.h"
#include "registration/autolog/conversion/time_axis.h"
#include "registration/autolog/setup/recording_plan.h"
#include "registration/autolog/windows/option_boxes.h"
#include "registration/autolog/windows/start_box.h"
#include "support/typed_numbers.h"

namespace qelora::autolog {
namespace {

TEST(NumberEdit, TakesAWholeNumberOrNothingOfIt) {
  NumberEdit edit("level", [](double value) { return value; });
  test::ExpectTypedNumbers(-1e6, 1e6, [&](const QString& text) {
    edit.setText(text);
    edit.ApplyLimit();
    return edit.Value();
  });
}

TEST(RateLines, FollowTheTypesCodesAndDividers) {
  const struct {
    int type;
    double base_hz;
    std::uint16_t code, divider, channels;
    const char* lines;
  } cases[] = {{9, 8e6, 0, 320, 2, "25000.00|12500.00"},
               {9, 8e6, 0, 0, 2, ""},
               {10, 96e6, 0, 4800, 4, "5000.00|2500.00"},
               {12, 80e6, 48, 0, 1, "500000.|250000.00"},
               {12, 80e6, 0, 800, 1, "100000.00|50000.00"},
               {12, 80e6, 5, 1, 1, ""},
               {12, 80e6, 35, 1, 1, ""},
               {14, 0, 4, 0, 1, "2500.|1250.00"},
               {14, 0, 16, 0, 1, ""},
               {15, 0, 256, 20, 1, "25000.00|12500.00"},
               {16, 2e6, 0, 0, 1, "7812.50|3906.25"},
               {16, 1.86e6, 1, 1, 3, " 250.00| 125.00"},
               {16, 1e9, 0, 1, 1, " 500.00| 250.00"},
               {17, 0, 2, 2880, 1, "33.333333|  16.67"},
               {17, 0, 2, 96, 1, "1000.00| 500.00"},
               {18, 1e6, 0, 1, 1, ""},
               {19, 0, 0, 9, 1, "2500.00|1250.00"}};
  for (const auto& [type, base_hz, code, divider, channels, expected] : cases) {
    CardFileHeader header{};
    header.rate_code = code;
    header.divider = divider;
    header.channels = channels;
    const auto lines = WriteConfigScript(type, base_hz, header);
    EXPECT_EQ(lines ? lines->frq + '|' + lines->frh : "", expected) << type << ' ' << code;
  }
}

TEST(Texts, NamesAndTimesTakeTheirForms) {
  const QStringList card = {"MEASURE~.DAT", "measur~1.dat", "REC1.DAT", "CONFIG.PAR", "DAC.DAT"};
  EXPECT_EQ(CardNameOf("elevenchars.json", card), "elevenc~.js~");
  EXPECT_EQ(CardNameOf("sig0001.ana", card), "sig0001.ana");
  EXPECT_EQ(CardNameOf("measured_2.DAT", card), "measur~2.DAT");
  EXPECT_EQ(CardNameOf("rec1.DAT", card), "rec1~1.DAT");
  EXPECT_EQ(CardNameOf("测量.001.dat", {"___001.DAT"}), "___001~1.dat") << "what windows-1251 or a card's names lack";
  EXPECT_EQ(CardNameOf("rec1 .DAT", card), "rec1_.DAT") << "a card drops blanks and a point at the end";
  EXPECT_EQ(CardNameOf("note.", {"NOTE"}), "note~1");
  EXPECT_EQ(CardNameOf("config.par", card), "config.par");
  EXPECT_EQ(CardNameOf("dac.dat", card), "dac.dat");
  EXPECT_EQ(GetDeviceFolderCaption("QEL Kalda  8 №12"), " Kaldan8 12");
  EXPECT_EQ(GetDeviceFolderCaption("Quenta № 17"), "Quentan17");
  EXPECT_FALSE(IsDataFile("DAC.DAT"));
  EXPECT_EQ(FormatRemainingTime(90'061), "Осталось 1дн. 01ч., 01м.");
  EXPECT_EQ(FormatRemainingTime(3725), "Осталось 01ч., 02м.");
  EXPECT_EQ(FormatRemainingTime(125), "Осталось более 02 мин.");
  EXPECT_EQ(FormatRemainingTime(9.9), "Осталось 09 сек.");
}

TEST(RecorderTime, IsOneAlsoInTheHourThatSummerTimeSkips) {
  const QByteArray zone = qgetenv("TZ");
  const auto restore = qScopeGuard([&] { zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone); });
  qputenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
  ::tzset();
  std::tm time{};
  ::strptime("31.03.2024 02:30", "%d.%m.%Y %H:%M", &time);
  EXPECT_EQ(FromRecorderTime(12, time).toString("dd.MM.yyyy HH:mm"), "31.03.2024 03:30");
}

TEST(RecordingPlan, IsHeldToTheCardAndTheChannel) {
  RecorderSetup setup{.type = 14, .channels = {{.max_level = 100}}, .rate_hz = 1000, .free_kb = 10'000};
  RecordingPlan plan{.start_level = -100, .start_time = QDateTime::fromSecsSinceEpoch(5), .data_options = 0x401};
  const auto bytes = [&] { return platform::BytesOf(ParametersFor(plan, setup)).toByteArray().toHex(); };
  // 4999 s; -0.99 of 32768 counts.
  EXPECT_EQ(
      bytes(),
      QByteArray("5000 8713 0000 0100 0000 01000000 0000 0000 0000 0000 0000 0000 0000 0000 0000 0000 4881ffff "
                 "87130000 0000 00000000 00000000 00000000 00000000 00000000 0500000000000000 ffff 0104 0000 0000")
          .replace(" ", ""));
  setup.type = 19;
  setup.parameters = ParseRecordingParameters(19, {});
  EXPECT_EQ(+ParametersFor(plan, setup).duration_s, 2499u);
  EXPECT_EQ(+ParametersFor(plan, setup).short_duration_s, 0);
  plan.duration_s = 60;
  setup.free_kb = 0;
  EXPECT_EQ(+ParametersFor(plan, setup).duration_s, 60u);
  setup.channels.clear();
  EXPECT_EQ(+ParametersFor(plan, setup).duration_s, 60u);
}

TEST(RecordingPlan, AStartLevelIsThatOfTheReadingsWhateverTheSensorsOffset) {
  // 0.4 V/bar on an input of 10 V with 16 bits.
  RecorderSetup setup{.type = 14, .channels = {{.max_level = 25}}};
  setup.parameters.starts_by_event = 1;
  setup.parameters.start_kind = StartKind::kAnalog;
  const struct {
    float offset;
    const char* typed;
    double volts, shown;
  } cases[] = {{1.25f, "1", 0.9, 1}, {1.25f, "-1", 0.1, -1},   {-1.25f, "1", -0.1, 1},  {-1.25f, "4", 1.1, 4},
               {0, "1", 0.4, 1},     {1.25f, "24", 9.5, 22.5}, {-1.25f, "24", 9.1, 24}, {-1.25f, "-24", -9.5, -22.5}};
  for (const auto& [offset, typed, volts, shown] : cases) {
    setup.channels[0].calibration.shift = offset;
    RecordingPlan plan = PlanOf(setup);
    StartBox box(setup, plan);
    auto& level = *box.findChild<NumberEdit*>("start_level");
    level.setText(typed);
    level.ApplyLimit();
    box.Store(plan);
    setup.parameters = ParametersFor(plan, setup);
    EXPECT_NEAR(setup.parameters.start_threshold * 10.0 / 0x1p15, volts, 0.0004) << offset << ' ' << typed;
    EXPECT_NEAR(StartBox(setup, PlanOf(setup)).findChild<NumberEdit*>("start_level")->Value(), shown, 0.001);
  }
}

TEST(RecordingPlan, OfNervaIsKeptInItsBlock) {
  RecorderSetup setup{.type = 12, .channels = {{.max_level = 100}}, .rate_hz = 1000, .free_kb = 1'000'000};
  const RecordingPlan plan{.duration_s = 40'000,
                           .delay_s = 9,
                           .starts_by_event = true,
                           .start_edge = 1,
                           .start_level = 50,
                           .records_secondary = true};
  setup.block = BlockFor(plan, setup, {});
  const RecordingPlan read = PlanOf(setup);
  EXPECT_EQ(std::tuple(read.duration_s, read.delay_s, read.starts_by_event, read.start_edge, read.records_secondary),
            std::tuple(40'000, 9, true, 1, true));
  EXPECT_NEAR(read.start_level, 50, 0.01);
}

TEST(TimeAxis, IsThatOfMostCodesAndKeepsItsExactRate) {
  using namespace std::chrono;
  const double rate_hz = 14.88e6 / 256 / 12;
  const auto axis_by = [&](std::vector<TimeCode> codes) { return TimeAxis::ByCodes(codes, rate_hz); };
  // From second 30 on; the first one is false, and so is a later one.
  std::vector<TimeCode> codes;
  for (int second = 30; second < 3600; ++second)
    codes.push_back({std::llround(second * rate_hz), 1'700'000'000 + second});
  codes[0].time_s += 1;
  codes[200].time_s = 5;
  const TimeAxis axis = axis_by(codes).value();
  const Moment start{seconds(1'700'000'000)};
  EXPECT_LE(abs(axis.At(0) - start), 200us);
  EXPECT_LE(abs(axis.At(24 * 3600 * 4843.75) - start - 24h), 200us);
  EXPECT_EQ(axis.LastSecondBy(4843), 0);
  EXPECT_EQ(axis.LastSecondBy(4844), 4844);

  EXPECT_FALSE(axis_by({}));
  EXPECT_FALSE(axis_by({{0, 1'700'000'000}, {4844, 1'600'000'000}})) << "neither is most";
  EXPECT_FALSE(axis_by({{0, 1000}, {4844, 1001}})) << "before recorders have dates";
}

TEST(ChannelHeader, KeepsTheSmallReferencesOfLargeUnits) {
  const ChannelCalibration calibration{.unit = "кПа", .sense = 1, .reference = 2e-8f};
  const formats::SignalHeader header(FormatChannelHeader({.type = 9}, 0, calibration, {}, {}, Moment()));
  EXPECT_FLOAT_EQ(header.Number("REFER").value(), 2e-8f);
}

TEST(Generator, ClipsInPlaceOfWrapping) {
  const DacFacts dac{true, 48'000, 16, 10.0 / 32'768};
  const Sine sine = PlayableSine({1, 1e6, 1e6}, dac);
  EXPECT_EQ(sine.hz, 8);
  const auto samples = platform::VectorFromBytes<std::int16_t>(GeneratorSignal(sine, dac));
  ASSERT_EQ(samples.size(), 6000u);
  EXPECT_EQ(samples[1500], 32'767);
  EXPECT_EQ(std::ranges::min(samples), 30'000 - 28'285);
}

TEST(Generator, ShowsTheFrequencyAndLevelThatItsFilePlaysAlsoWhenItIsSavedAgain) {
  constexpr double kStepMv = 10'000 / 0x1p31;
  const DacFacts dac{true, 50'000, 32, kStepMv / 1000};
  const struct {
    const char *hz, *level;
  } cases[] = {{"10", "9000"}, {"9000", "1000"}, {"1234,5", "0,5"}, {"17", "10"}};
  for (const auto& [hz, level] : cases) {
    RecordingPlan plan;
    QByteArray first_file;
    for (int save = 0; save < 3; ++save) {
      GeneratorBox box(dac, plan);
      auto& hz_box = *box.findChild<QLineEdit*>("generator_hz");
      auto& level_box = *box.findChild<QLineEdit*>("generator_level");
      if (save == 0) {
        hz_box.setText(hz);
        level_box.setText(level);
      }
      for (QLineEdit* edit : {&hz_box, &level_box}) emit edit->editingFinished();
      box.Store(plan);
      const QByteArray file = GeneratorSignal(plan.sine, dac);
      if (save == 0) first_file = file;
      EXPECT_TRUE(file == first_file) << hz;

      const auto samples = platform::VectorFromBytes<std::int32_t>(file);
      double squares = 0;
      for (const double sample : samples) squares += sample * sample;
      EXPECT_NEAR(hz_box.text().toDouble() / (dac.rate_hz / samples.size()), 1, 1e-4) << hz;
      EXPECT_NEAR(level_box.text().toDouble() / (std::sqrt(squares / samples.size()) * kStepMv), 1, 1e-4) << level;
      // config.par keeps them as floats.
      plan.sine = {static_cast<float>(plan.sine.hz), static_cast<float>(plan.sine.rms_mv), 0};
    }
  }
}

}  // namespace
}  // namespace qelora::autolog
