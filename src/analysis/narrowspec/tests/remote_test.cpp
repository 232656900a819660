#include "analysis/common/readout_texts.h"
#include "analysis/narrowspec/settings.h"
#include "analysis/narrowspec/tests/fixture.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/wait.h"

namespace qelora::narrowspec {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(narrowspec, .settings_file = "narrowspec01.cfg", .block_size = 55'648, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {332, 3});

/// The real process, hidden under a unit host. The codes are the host's, so they stand as numbers.
class HostedNarrowspec : public OnTheRig {
 protected:
  void Send(std::initializer_list<std::pair<int, double>> commands) {
    for (const auto& [code, value] : commands) ASSERT_TRUE(host_.SetParam(code, value));
  }

  /// Saves, and so also waits until all earlier commands have been obeyed.
  SavedTable Save() {
    const QString path = ScratchPath(QString("saved%1.dtu").arg(++saves_));
    host_.SetText(23, path);
    EXPECT_TRUE(WaitFor([&] { return QFile::exists(path); }));
    return SavedTable(path);
  }

  /// The same before the first spectrum.
  void ExpectNothingToSave() {
    host_.SetText(23, ScratchPath("refused.dtu"));
    EXPECT_TRUE(WaitFor([] { return CountInJournal(analysis::kNothingToSaveText) == 1; }));
    EXPECT_FALSE(QFile::exists(ScratchPath("refused.dtu")));
  }

  HostedProgram host_{"narrowspec"};
  int saves_ = 0;
};

TEST_F(HostedNarrowspec, SendsWhatTheHostAsksFor) {
  Send({{3, 0.1}, {0, kTone300Hz}, {1, 1}, {8, 500}, {7, 0}});
  EXPECT_TRUE(host_.WaitForValue(60, 0.005, 7, 60));
  Send({{5, 0}});
  EXPECT_THAT(host_.NextResult(5), testing::ElementsAre(500));
  Send({{6, 0}});
  const std::vector<float> frequencies = host_.NextResult(6);
  ASSERT_EQ(frequencies.size(), 250);
  EXPECT_EQ(frequencies.front(), 5);
  EXPECT_EQ(frequencies.back(), 1250);

  Send({{17, 0}, {1, 0}, {8, 2000}, {4, 0}, {7, 0}});
  EXPECT_TRUE(host_.WaitForValue(47.27, 0.005, 7, 80)) << "the density";

  Send({{8, 500}, {4, 3}, {14, 0}, {20, 1}, {21, 1}, {19, 0}});
  EXPECT_EQ(host_.NextResult(0).at(19), 1000);
  for (const int kind : {1, 2, 3}) EXPECT_TRUE(host_.WaitForValue(std::numbers::sqrt2, 0.001, kind, 20)) << kind;
}

TEST_F(HostedNarrowspec, HoldsNothingFromBeforeItsChannelGotAnotherSensitivity) {
  Send({{8, 500}, {4, 3}, {14, 0}, {20, 1}, {21, 1}, {19, 0}});
  for (const int kind : {1, 2, 3}) ASSERT_TRUE(host_.WaitForValue(std::numbers::sqrt2, 0.001, kind, 20)) << kind;
  SaveSensors(4, "mV", 0.1);
  for (const int kind : {1, 2, 3}) EXPECT_TRUE(host_.WaitForValue(std::numbers::sqrt2 / 100, 1e-5, kind, 20)) << kind;
}

TEST(HostedNarrowspecOnAnAccelerometer, IntegratesToMillimetres) {
  // An RMS of 1 g at 100 Hz, which is line 8.
  const Rig rig({.type = 12,
                 .bits = 32,
                 .inputs = {Sine(100, std::numbers::sqrt2)},
                 .more_keys = R"("sensor": {"unit": "g", "sensitivity": 1})"});
  HostedProgram host("narrowspec");
  for (const auto& [code, value] : {std::pair{3, 0.1}, {14, 0}, {13, 3}, {7, 0}}) host.SetParam(code, value);
  EXPECT_TRUE(host.WaitForValue(15.61, 0.005, 7, 8));
  host.SetParam(13, 4);
  EXPECT_TRUE(host.WaitForValue(0.02484, 0.00001, 7, 8));
}

TEST_F(HostedNarrowspec, ClampsEveryValue) {
  Send({{0, 99}, {1, -3}, {3, 1e9}, {4, 9}, {8, 1e12}, {9, 5}, {10, -1}, {11, 6}, {13, 7}, {14, NAN}, {20, -1}});
  Send({{22, 1}, {24, 0.5}, {25, 2}, {25, -1}, {18, 700}, {1000, 1}});
  ExpectNothingToSave();

  Panel panel;
  ASSERT_TRUE(panel.Attach(host_.ProcessId()));
  const auto settings = panel.Get<Settings>();
  EXPECT_THAT(
      (std::vector<double>{1.0 * settings.channel, 1.0 * settings.decade, settings.averaging_s, 1.0 * settings.length,
                           1.0 * settings.median_filter, 1.0 * settings.maximum_curve, settings.interval_s,
                           settings.graph.Mathly, settings.graph.Mathdy, 1.0 * settings.graph.Px}),
      Reads({3, 0, 100, 65'536, 1, 0, 10, 0.5, 2, 700}));
  EXPECT_EQ(settings.representation, Representation::kPeak);
  EXPECT_EQ(settings.transform, analysis::Transform::kFast);
  EXPECT_EQ(settings.window, dsp::WindowKind::kBlackmanStandard);
  EXPECT_EQ(settings.integration, analysis::Integration::kDoubleIntegral);
  EXPECT_EQ(settings.y_scale, analysis::YScale::kLinear);
}

TEST_F(HostedNarrowspec, StopsStartsTakesANormAndJournalsAFailedSave) {
  Send({{3, 0.1}, {127, 0}, {8, 1000}, {5, 0}});
  host_.SetArray(15, std::vector{1.0f, 2.0f, 3.0f});
  Client().WaitSeconds(0, 0.3);
  ExpectNothingToSave();

  Send({{255, 0}});
  EXPECT_THAT(host_.NextResult(5), testing::ElementsAre(1000));
  const SavedTable table = Save();
  EXPECT_EQ(table.rows.at(1).at(2), 2);
  EXPECT_THAT(table.rows.at(40), Reads({1000, 60, 3}));
  Send({{16, 0}});
  EXPECT_THAT(Save().rows.at(40), Reads({1000, 60}));

  host_.SetText(23, ScratchPath("here") + "/missing/a.dtu");
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Не удалось записать файл") == 1; }));
}

}  // namespace
}  // namespace qelora::narrowspec
