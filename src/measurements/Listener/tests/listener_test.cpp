#include <QFileInfo>
#include <QTest>
#include <cmath>

#include "measurements/Listener/main_dialog.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/desktop.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/sound.h"

namespace qelora::listener {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(
    Listener, .settings_file = nullptr, .block_size = 0, .copy_data_code = 0, .family = frame::Family::kOlder,
    .probe = {}, .panel_switch = nullptr,
    .set_up = []() -> std::shared_ptr<void> { return std::make_shared<FileSound>(); });

TEST(Audio, FollowsTheGainLaw) {
  const struct {
    float of_max_level;
    int volume, gain;
    bool muted;
    int played;
  } cases[] = {
      {0.25, 32767, 0, false, 8192},  {0.25, 16384, 0, false, 4096},  {0.25, 36000, 0, false, 8192},
      {2, 32767, 0, false, 32767},    {-2, 32768, 0, false, -32767},  {2, 8192, 0, false, 8192},
      {1e-5, 65535, 0, false, 327},   {1e-3, 65535, 0, false, 32767}, {1e-3, 49151, 0, false, 2048},
      {1e-3, 32768, 20, false, 3276}, {1, 32768, -10, false, 3276},   {1, 65535, 100, true, 0},
      {NAN, 65535, 0, false, 0},
  };
  for (const auto& [of_max_level, volume, gain, muted, played] : cases) {
    const float sample = of_max_level * 8;
    std::int16_t sound = 1;
    ToSound({&sample, 1}, 1, 8, LoudnessOf(volume, gain, muted), {&sound, 1});
    EXPECT_EQ(sound, played) << of_max_level << " at volume " << volume << ", gain " << gain;
  }
}

TEST(Audio, ThinsChannelsAbove40kHzAndStretchesThoseBelow4kHz) {
  for (const auto [channel_hz, step, sound_hz] : {std::array{40'000, 1, 40'000},
                                                  {48'000, 1, 48'000},
                                                  {62'500, 2, 31'250},
                                                  {100'000, 4, 25'000},
                                                  {4000, 1, 4000},
                                                  {2500, 1, 5000},
                                                  {3, 1, 4002}}) {
    EXPECT_EQ(FormatFor(channel_hz).step, step);
    EXPECT_EQ(FormatFor(channel_hz).rate_hz, sound_hz);
  }
  EXPECT_EQ(FormatFor(1e10).step, 40'000) << "a block would hold no sample of this";
}

class Listener : public testing::Test {
 protected:
  static constexpr int kBytesPerSecond = 2 * 25'000;

  /// The peak, of full scale 1, that sox finds in the last second played after these effects.
  double Peak(const QString& effects) const {
    const QString second = WriteFile(ScratchPath("second.raw"), ReadFile(sound_.PlayedPath()).right(kBytesPerSecond));
    QProcess sox;
    sox.startCommand("sox -t raw -r 25000 -e signed -b 16 -c 1 " + second + " -n " + effects + " stat");
    sox.waitForFinished(-1);
    const auto match = QRegularExpression(R"(Maximum amplitude: *(\S+))").match(sox.readAllStandardError());
    return match.hasMatch() ? match.captured(1).toDouble() : NAN;
  }

  /// Waits for a whole second that holds this tone, and not a click beside it.
  bool WaitForTone(int hz, double peak) const {
    return WaitFor([&] {
      RunEventsFor(std::chrono::milliseconds(100));
      return QFileInfo(sound_.PlayedPath()).size() >= kBytesPerSecond && std::abs(Peak("") - peak) < 0.02 * peak &&
             Peak(QString("bandreject %1 200h trim 0.05").arg(hz)) < 0.005 * peak;
    });
  }

  FileSound sound_;
  Rig rig_{RigModule{.inputs = {Sine(1000, 1)}}};
  Client client_;
};

TEST_F(Listener, PlaysTheChannelWithoutGapsAsLoudAsTheControlsSay) {
  RunningDialog<MainDialog> dialog("card");
  EXPECT_EQ(dialog.windowTitle(), "Прослушивание каналов - " + client_.Commentary(0));
  const double peak = std::sqrt(2) * Rms(client_.ReadNext(0, 2500)) / client_.MaxLevel(0);
  EXPECT_TRUE(WaitForTone(1000, peak));

  Control<QSlider>(dialog, "volume").setValue(8192);
  Control<QSlider>(dialog, "gain").setValue(3);
  EXPECT_TRUE(WaitForTone(1000, peak / 2));
  Click(Control(dialog, "mute"));
  EXPECT_TRUE(WaitFor([&] { return ReadFile(sound_.PlayedPath()).endsWith(QByteArray(kBytesPerSecond / 5, 0)); }));
}

TEST_F(Listener, PlaysAFasterChannelAtItsOwnRateAndOutlivesIt) {
  RunningDialog<MainDialog> dialog("card");
  {
    // No block holds whole periods of this tone, so a lost or repeated one would click.
    std::vector<float> block(10'000);
    Publisher source("Fast", 100'000, "mV", 4);
    QTimer clock;
    clock.callOnTimeout([&, k = 0]() mutable {
      for (float& sample : block) sample = std::sin(2 * std::numbers::pi * 997 * k++ / 100'000);
      source.Append(block);
    });
    clock.start(100);
    Choose(Control<QComboBox>(dialog, "channel"), client_.WaitForChannel("Fast"));
    EXPECT_TRUE(WaitForTone(997, 0.25));
  }
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Fast (отключен)"));
  const Publisher returned("Fast", 100'000, "mV", 4);
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Fast"));
}

TEST_F(Listener, StaysWithAChannelThatMovesInTheList) {
  auto first = std::make_unique<Publisher>("First", 25'000);
  Publisher chosen("Chosen", 25'000, "mV", 32'768);
  const Publisher last("Last", 25'000);
  client_.WaitForChannel("Last");
  RunningDialog<MainDialog> dialog("card");
  Choose(Control<QComboBox>(dialog, "channel"), client_.WaitForChannel("Chosen"));
  const auto plays = [&](std::int16_t sample) {
    return WaitFor([&] {
      client_.WaitUntil(client_.WaitForChannel("Chosen"), chosen.Append(std::vector<float>(2500, sample)));
      return ReadFile(sound_.PlayedPath()).contains(static_cast<char>(sample));
    });
  };
  ASSERT_TRUE(plays(0x0101) && plays(0x0202) && plays(0x0303));
  const int count = dialog.channels().Count();
  first.reset();
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().Count() == count - 1; }));
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Chosen"));
  const float range = std::nextafter(32'768.f, 0.f);
  chosen.VrtChnInfo(0, "Chosen", "mV", 25'000, range, 1, 0.001f);
  ASSERT_TRUE(WaitFor([&] { return dialog.channels()[client_.WaitForChannel("Chosen")].max_level == range; }));
  EXPECT_TRUE(plays(0x0404));
  EXPECT_TRUE(ReadFile(sound_.PlayedPath()).contains('\x01')) << "the output was not opened anew";
}

TEST_F(Listener, IsBackOnItsChannelAfterARecordWhoseChannelWasPicked) {
  RunningDialog<MainDialog> dialog("card");
  const QString title = dialog.windowTitle();
  const LaggingRecord record(client_);
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Tone1"));
  Choose(Control<QComboBox>(dialog, "channel"), "Tone2");
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Tone2"));
  client_.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(WaitForText(dialog, title));
}

TEST_F(Listener, PlaysTheModulesWhenTheyComeAfterTheDemonstrationOrAResult) {
  rig_.UnplugAll();
  client_.WaitForChannel("Demo 1");
  const RunningDialog<MainDialog> dialog("card");
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Demo 1"));
  const Publisher result("Result", 25'000);
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Result"));
  rig_.Rewrite({.inputs = {Dc(0)}, .channels = {{"Late"}}});
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов - Late"));
}

TEST_F(Listener, JoinsTheSamplesOfASlowChannelByStraightLines) {
  Publisher source("Slow", 1000, "mV", 32'768);
  const int channel = client_.WaitForChannel("Slow");
  RunningDialog<MainDialog> dialog("card");
  Choose(Control<QComboBox>(dialog, "channel"), channel);

  // Two blocks of a triangle wave. At a quarter of its slope, it must go on unbroken from one to the next.
  const auto triangle = [](int i, int period) { return 4 * std::abs(i % period - period / 2) * (800 / period); };
  std::vector<float> samples(200);
  for (int i = 0; i < std::ssize(samples); ++i) samples[i] = triangle(i, 200);
  std::array<std::int16_t, 800> expected;
  for (int i = 0; i < std::ssize(expected); ++i) expected[i] = triangle(i, 800);
  EXPECT_TRUE(WaitFor([&] {
    client_.WaitUntil(channel, source.Append(samples));
    RunEventsFor(std::chrono::milliseconds(200));
    return ReadFile(sound_.PlayedPath()).contains(frame::ToBytes(expected));
  }));
}

TEST_F(Listener, SkipsAheadWhenItHasFallenBehind) {
  Publisher source("Source", 25'000, "mV", 32'768);
  const int channel = client_.WaitForChannel("Source");
  client_.WaitUntil(channel, source.Append(std::vector<float>(25'000, 0)));
  RunningDialog<MainDialog> dialog("card");
  Choose(Control<QComboBox>(dialog, "channel"), channel);
  source.Append(std::vector<float>(100'000, 0x0101));
  ASSERT_TRUE(WaitFor([&] {
    client_.WaitUntil(channel, source.Append(std::vector<float>(500, 0x0202)));
    return ReadFile(sound_.PlayedPath()).contains('\x02');
  }));
  EXPECT_LT(ReadFile(sound_.PlayedPath()).count('\x01'), kBytesPerSecond / 2);
}

TEST_F(Listener, RunsOnlyOnceAndHasNoSettingsForThePanel) {
  Process first("Listener");
  Panel panel;
  ASSERT_TRUE(panel.Attach(first.Id()));
  EXPECT_EQ(Process("Listener").WaitForExit(), 0);
  EXPECT_EQ(panel.Send({frame::WM_PANEL_GETSETTINGS}), 0);
  EXPECT_TRUE(panel.Received(platform::WM_COPYDATA).empty());
  panel.Send({platform::WM_CLOSE});
  EXPECT_EQ(first.WaitForExit(), 0);
  EXPECT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW));
}

TEST_F(Listener, SaysThatThereIsNoOutputAndEndsAndSaysWhenItCannotOpenOne) {
  qputenv("ALSA_CONFIG_PATH", WriteFile(ScratchPath("no-sound.conf"), "").toUtf8());
  {
    const Desktop desktop;
    Process program("Listener");
    desktop.Focus(program.Id());
    desktop.Press("Return");
    EXPECT_EQ(program.WaitForExit(), 0);
  }
  HostedProgram hosted("Listener");
  EXPECT_TRUE(WaitFor([&] { return !hosted.IsRunning(); }));
  EXPECT_EQ(CountInJournal("Устройство воспроизведения звука не найдено"), 1);
  EXPECT_FALSE(platform::SoundOutputName());
  // ALSA reads its configuration again only for another path, or for a file of another second.
  qputenv("ALSA_CONFIG_PATH",
          WriteFile(ScratchPath("broken-sound.conf"), "pcm.!default { type null unknown 1 }").toUtf8());
  EXPECT_EQ(platform::SoundOutputName(), "default") << "it is there, though it cannot be opened now";

  RunningDialog<MainDialog> dialog("card");
  EXPECT_TRUE(WaitForText(dialog, "Прослушивание каналов (card)"));
  auto* box = dialog.findChild<QMessageBox*>();
  EXPECT_TRUE(box->isVisible());
  box->close();
  QTest::keyClick(&dialog, Qt::Key_Escape);
  EXPECT_TRUE(dialog.IsClosing());
}

}  // namespace
}  // namespace qelora::listener
