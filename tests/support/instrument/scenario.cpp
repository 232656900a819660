#include "support/instrument/scenario.h"

#include <QElapsedTimer>
#include <QScopeGuard>
#include <QtEndian>
#include <csignal>
#include <functional>
#include <random>

#include "server/dataport/dataport.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/journal.h"
#include "support/mutator/mutator.h"
#include "support/process.h"
#include "support/rig.h"

namespace qelora::test {
namespace {

using frame::Family;

constexpr int kSettingsMutants = 4;

/// A rig, a server that outlasts the program's runs, and a panel.
class Stage {
 public:
  explicit Stage(const InstrumentRow& row) : row_(row), extras_(row.set_up ? row.set_up() : nullptr) {
    if (row.uses_server && client_.Connect() != 0) throw std::runtime_error("no server");
  }

  /// Starts the program and attaches the panel.
  Process& Start(const QStringList& arguments = {}) {
    process_.emplace(row_.program, arguments);
    if (!panel.Attach(process_->Id())) throw std::runtime_error("the program does not answer the panel");
    return *process_;
  }

  std::optional<int> Terminate() {
    process_->Signal(SIGTERM);
    return process_->WaitForExit();
  }

  std::optional<std::int32_t> Probe() { return Int32At(panel.RequestSettings().data, row_.probe.offset); }

  /// Sends the program its own block with the probe's value, and waits until it has taken that.
  [[nodiscard]] bool SetProbe() {
    QByteArray block = panel.RequestSettings().data;
    if (block.size() != row_.block_size) return false;
    qToLittleEndian(row_.probe.value, block.data() + row_.probe.offset);
    return panel.SendSettings(block) == 1 && WaitFor([&] { return Probe() == row_.probe.value; });
  }

  /// Lets the program work on this much signal.
  [[nodiscard]] bool RunFor(double seconds) {
    const double end_s = client_.CurrentTime(0) + seconds;
    return !row_.uses_server || WaitFor([&] { return client_.CurrentTime(0) >= end_s; });
  }

  QString SettingsPath() const { return pathctl::ConfigPath(row_.settings_file); }

  /// What the program has stored once it has been started and closed.
  QByteArray SettingsAfterARun() {
    Start();
    EXPECT_EQ(Terminate(), 0);
    return ReadFile(SettingsPath());
  }

  dataport::CDataportCtrl& client() { return client_; }

  static std::optional<std::int32_t> Int32At(const QByteArray& block, int offset) {
    if (block.size() < offset + 4) return std::nullopt;
    return qFromLittleEndian<std::int32_t>(block.constData() + offset);
  }

  Panel panel;

 private:
  const InstrumentRow& row_;
  Rig rig_{RigModule{.inputs = {Sine(100, 1), Sine(100, 0.5, -30), Square(50, 1), Noise(0.1, 7)}, .dac_outputs = 1}};
  std::shared_ptr<void> extras_;
  dataport::CDataportCtrl client_;
  std::optional<Process> process_;
};

/// The identity and the word after it.
int HeaderSize(const QByteArray& block) {
  return block.at(1) == 0 ? sizeof(frame::Utf16Header) : sizeof(frame::AnsiHeader);
}

void ExchangesSavesAndRestoresItsSettings(const InstrumentRow& row) {
  Stage stage(row);
  stage.Start();

  constexpr std::int32_t kPanelWord = 0x5157;
  const platform::Message sent = stage.panel.RequestSettings(kPanelWord);
  ASSERT_EQ(sent.data.size(), row.block_size);
  EXPECT_EQ(sent.lparam, row.copy_data_code);
  EXPECT_EQ(sent.wparam, stage.panel.Program());
  EXPECT_EQ(Stage::Int32At(sent.data, HeaderSize(sent.data) - 4) == kPanelWord, row.family == Family::kOlder);
  ASSERT_NE(stage.Probe(), row.probe.value) << "the probe must differ from the default";

  ASSERT_TRUE(stage.SetProbe());
  ASSERT_EQ(stage.Terminate(), 0);
  if (!row.settings_file) return;
  EXPECT_EQ(ReadFile(stage.SettingsPath()).size(), row.block_size);

  stage.Start();
  EXPECT_EQ(stage.Probe(), row.probe.value);
  EXPECT_EQ(stage.Terminate(), 0);
}

/// Each input has a twin, as of a channel that is fetched back from another computer.
void IsOnItsChannelAfterARecord(const InstrumentRow& row) {
  Stage stage(row);
  dataport::CDataportCtrl& client = stage.client();
  const QByteArray before = stage.SettingsAfterARun();
  dataport::CDataportCtrl twins;
  const int inputs = client.QuanChan();
  ASSERT_EQ(twins.ConnectVrtCh(inputs), 0);
  for (int input = 0; input < inputs; ++input) twins.SetID(input, client.ChannelId(input).value());

  const LaggingRecord record(client);
  ASSERT_TRUE(WaitFor([&] { return client.Commentary(0) == "Tone1"; }));
  stage.SettingsAfterARun();
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return client.IsFileGPS() == 0; }));
  // What a chart keeps at the end goes with the signal.
  constexpr qsizetype kChartSize = 54'032;
  const QByteArray after = stage.SettingsAfterARun();
  const auto length = before.size() > kChartSize ? before.size() - kChartSize : before.size();
  const auto chosen = [&](QByteArray block) {
    return block.replace(row.fitted.offset, row.fitted.size, QByteArray(row.fitted.size, '\0')).first(length);
  };
  EXPECT_EQ(chosen(after), chosen(before));
}

/// Most fields stay valid, so that the damaged ones meet a channel that is measured and a chart that takes its block.
QByteArray DamageSomeWords(QByteArray block, std::mt19937& random) {
  // As floats the last three are tiny, huge and infinite.
  constexpr std::int32_t kWords[] = {-1, 0, 1, 2, 3, 100, INT32_MIN, INT32_MAX, 0x0080'0000, 0x7F7F'FFFF, 0x7F80'0000};
  constexpr int kOneWordIn = 4;
  for (int offset = HeaderSize(block); offset + 4 <= block.size(); offset += 4) {
    if (random() % kOneWordIn == 0) qToLittleEndian(kWords[random() % std::size(kWords)], block.data() + offset);
  }
  return block;
}

void TakesNoHarmFromBadBlocks(const InstrumentRow& row) {
  Stage stage(row);
  stage.Start();
  const QByteArray own = stage.panel.RequestSettings().data;
  ASSERT_EQ(own.size(), row.block_size);

  QByteArray longer = own + '\0';
  qToLittleEndian(row.probe.value, longer.data() + row.probe.offset);
  EXPECT_EQ(stage.panel.SendSettings(longer), row.family == Family::kOlder ? 1 : 0);
  EXPECT_NE(stage.Probe(), row.probe.value);

  // Noise; then NaN and -1, the largest numbers, the most negative integers, and zeros. The identity stays, so that
  // the fields are looked at.
  std::mt19937 random(7);
  std::vector<QByteArray> blocks;
  for (const int fill : {-1, -1, -1, 0xFF, 0x7F, 0x80, 0x00}) {
    QByteArray& block = blocks.emplace_back(own);
    for (int i = HeaderSize(own); i < block.size(); ++i) block[i] = static_cast<char>(fill < 0 ? random() : fill);
  }
  for (int count = MutantCount(kSettingsMutants); count > 0; --count) blocks.push_back(DamageSomeWords(own, random));

  for (int number = 0; const QByteArray& block : blocks) {
    SCOPED_TRACE(testing::Message() << "block " << number++);
    ASSERT_EQ(stage.panel.SendSettings(block), 1);
    ASSERT_TRUE(stage.RunFor(0.2));
    ASSERT_EQ(stage.panel.RequestSettings().data.size(), row.block_size);
  }
  EXPECT_EQ(stage.Terminate(), 0);
}

void WritesNoFileWhenStartedByThePanelOrHosted(const InstrumentRow& row) {
  Stage stage(row);
  if (row.panel_switch) {
    Process& process = stage.Start({row.panel_switch});
    stage.panel.Send({platform::WM_CLOSE});
    EXPECT_EQ(process.WaitForExit(), 0);
    EXPECT_TRUE(stage.panel.WaitForMessage(row.family == Family::kOlder ? frame::WM_PANEL_WINDOW
                                                                        : frame::WM_PANEL_PROGRAM_CLOSED));
  }

  HostedProgram hosted(row.program);
  ASSERT_TRUE(stage.panel.Attach(hosted.ProcessId()));
  EXPECT_TRUE(WaitFor([&] { return hosted.IsResponding(); }));
  std::optional<bool> crashed;
  QObject::connect(&hosted, &unit::UnitHost::Ended, [&](bool by_crash) { crashed = by_crash; });
  stage.panel.Send({platform::WM_CLOSE});
  ASSERT_TRUE(WaitFor([&] { return crashed.has_value(); }));
  EXPECT_FALSE(*crashed);

  EXPECT_FALSE(row.settings_file && QFile::exists(stage.SettingsPath()));
}

void JournalsTheLossOfTheServerAndEnds(const InstrumentRow& row) {
  Stage stage(row);
  Process& process = stage.Start();

  const QList<qint64> servers = ProcessesInHome("acqserver");
  ASSERT_FALSE(servers.isEmpty());
  // A child that the server is just starting still bears its name.
  for (const qint64 server : servers) kill(static_cast<pid_t>(server), SIGKILL);

  EXPECT_EQ(process.WaitForExit(), 0);
  EXPECT_EQ(CountInJournal("Нет сервера данных. Программа будет закрыта"), 1);
  EXPECT_TRUE(stage.panel.WaitForMessage(frame::WM_PANEL_ERROR));
}

void EndsWithinASecondOfSigterm(const InstrumentRow& row) {
  // A loaded machine may hold up any one run; a program that waits for something is slow in all.
  constexpr int kAttempts = 10;
  Stage stage(row);
  // The address sanitizer's search for leaks takes longer than the program's own ending. The other cases keep it.
  const QByteArray options = qgetenv("LSAN_OPTIONS");
  const auto restore = qScopeGuard([&] { qputenv("LSAN_OPTIONS", options); });
  qputenv("LSAN_OPTIONS", options + ":detect_leaks=0");
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    stage.Start();
    ASSERT_TRUE(stage.RunFor(0.3));
    QElapsedTimer clock;
    clock.start();
    ASSERT_EQ(stage.Terminate(), 0);
    if (clock.elapsed() < 1000) return;
  }
  FAIL() << "every run took more than a second to end";
}

class Case : public testing::Test {
 public:
  explicit Case(std::function<void()> body) : body_(std::move(body)) {}

 private:
  void TestBody() override { body_(); }

  std::function<void()> body_;
};

}  // namespace

bool JoinInstrumentScenario(const InstrumentRow& row) {
  const std::string suite = std::string(row.program) + "_shell";
  const auto add = [&](const char* name, void (*run)(const InstrumentRow&)) {
    testing::RegisterTest(suite.c_str(), name, nullptr, nullptr, __FILE__, __LINE__,
                          [=] { return new Case([=] { run(row); }); });
  };
  if (row.block_size > 0) {
    add("ExchangesSavesAndRestoresItsSettings", ExchangesSavesAndRestoresItsSettings);
    add("TakesNoHarmFromBadBlocks", TakesNoHarmFromBadBlocks);
  }
  if (row.uses_server && row.settings_file) add("IsOnItsChannelAfterARecord", IsOnItsChannelAfterARecord);
  if (row.uses_server) add("JournalsTheLossOfTheServerAndEnds", JournalsTheLossOfTheServerAndEnds);
  add("WritesNoFileWhenStartedByThePanelOrHosted", WritesNoFileWhenStartedByThePanelOrHosted);
  add("EndsWithinASecondOfSigterm", EndsWithinASecondOfSigterm);
  return true;
}

}  // namespace qelora::test
