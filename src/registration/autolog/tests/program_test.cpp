#include <QFileDialog>
#include <QMessageBox>
#include <QTableWidget>
#include <csignal>

#include "formats/folder_list.h"
#include "formats/sensors_config.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "qxadc/qxadc.h"
#include "recording/reader/settings.h"
#include "registration/autolog/tests/fixtures.h"
#include "registration/autolog/windows/main_dialog.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/channel_kind.h"
#include "support/client/client.h"
#include "support/desktop.h"
#include "support/devices/devices.h"
#include "support/input.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/remote/remote_window.h"
#include "support/wire.h"

namespace qelora::autolog {
namespace {

using test::Control;
using test::ReadFile;
using test::WaitFor;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr char kToneCard[] = R"(
configure(2, 0.01)
tone = np.round(4096 * np.sin(2 * np.pi * 1001 * np.arange(50000) / 25000)).astype('<i2')
put('A.DAT', header(2, code=2), np.column_stack([tone, tone // 2]))
)";
/// No test lets this copy end. The file takes no room.
constexpr char kLongCard[] = "configure(2, 1); put('A.DAT', header(2, code=2)); os.truncate('A.DAT', 4 * 10**9)";

/// The real server, and the main window either in this process or in one of its own.
class Autolog : public CardFixture {
 protected:
  Autolog() {
    platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\autolog")
        .Write("LastWriteDirectory", output_ + "chosen/");
  }

  test::RigModule WithCard(test::RigModule module, const QString& card_keys = {}) const {
    module.more_keys = QString(R"("card": {"folder": "%1"%2})").arg(card_, card_keys);
    return module;
  }
  test::RigModule Kalda(const QString& card_keys = {}) const {
    return WithCard({.type = 14, .serial = 14, .rate_hz = 5000, .inputs = {test::Dc(1), test::Dc(2)}}, card_keys);
  }

  void Start() { dialog_.emplace().show(); }
  /// The window in front.
  QWidget& Front() { return QApplication::activeModalWidget() ? *QApplication::activeModalWidget() : *dialog_; }
  /// Waits until the window in front has that control, by name or text, and lets the user reach it.
  template <typename Widget = QAbstractButton>
  Widget& Reach(const QString& name) {
    Widget* found = nullptr;
    const bool is_found = WaitFor([&] {
      for (Widget* each : Front().findChildren<Widget*>()) {
        const bool is_named = each->objectName() == name || each->property("text") == name;
        if (is_named && each->isVisible() && each->isEnabled()) found = each;
      }
      return found != nullptr;
    });
    if (!is_found)
      throw std::runtime_error((name + " is out of reach behind " + Front().property("text").toString()).toStdString());
    return *found;
  }
  void Press(const QString& name) { Reach(name).click(); }
  void Enter(const QString& name, const QString& text) {
    Reach<QLineEdit>(name).setText(text);
    emit Reach<QLineEdit>(name).editingFinished();
  }
  void Select(const QString& list_name, const QString& part) {
    auto& list = Reach<QListWidget>(list_name);
    ASSERT_TRUE(WaitFor([&] { return !list.findItems(part, Qt::MatchContains).isEmpty(); }));
    list.clearSelection();
    for (QListWidgetItem* item : list.findItems(part, Qt::MatchContains)) item->setSelected(true);
  }
  /// Presses a button, and waits until what it starts is over.
  void Run(const QString& name) {
    Press(name);
    Reach("refresh");
  }
  QString TakeMessage() {
    EXPECT_TRUE(WaitFor([&] { return Front().objectName() == "message"; }));
    const QString text = Front().property("text").toString();
    Front().close();
    return text;
  }
  /// Of the file that the only download is writing.
  qint64 CopiedBytes(const QString& pattern = "*.DAT") const {
    const QStringList copies = Outputs(pattern);
    return copies.isEmpty() ? 0 : QFileInfo(output_ + copies[0]).size();
  }

  void ExpectTheTone() {
    const QStringList headers = Outputs("*.anp");
    ASSERT_THAT(headers, SizeIs(2));
    EXPECT_THAT(Lines(headers[0]), testing::IsSupersetOf({"Ось 1", "FRQ 25000.", "MAXLEVEL 800.000000",
                                                          "START  1:13:20", "DATE 15-11-2023"}));
    EXPECT_NEAR(test::Rms(Samples(Outputs("*.ana")[0])), 70.71, 0.01);
    ASSERT_THAT(Outputs("*_231115_011320.DAT"), SizeIs(1));
    EXPECT_TRUE(ReadFile(output_ + Outputs("*.DAT")[0]) == ReadFile(card_ + "A.DAT"));
    const QString folder = formats::RealFolder(QFileInfo(output_ + headers[0]).path());
    EXPECT_EQ(formats::ReadFolderList(pathctl::ConfigPath(formats::kFolderListName)),
              (formats::FolderList{{folder, true}}));
  }

  std::optional<test::Rig> rig_;
  std::optional<CAutologDlg> dialog_;
};

TEST_F(Autolog, ARecordingComesFromTheCardAndReaderPlaysIt) {
  MakeFiles(kToneCard);
  rig_.emplace(test::OnUsb(Kalda()));
  Start();
  Select("card_files", "15.11.2023 01:13:20   A.DAT   (196кБ)");
  Run("download");
  ExpectTheTone();
  const QString folder = Control<recording::FolderEdit>(*dialog_, "folder").Folder();
  EXPECT_EQ(Control<QListWidget>(*dialog_, "pc_files").count(), 5);
  test::Client client;
  dialog_.reset();

  reader::ReaderSettings settings;
  std::strcpy(settings.header.identity, "READER.EXE");
  ASSERT_TRUE(platform::WritePathField(settings.folder, folder));
  test::WriteFile(pathctl::ConfigPath("reader.cfg"), platform::BytesOf(settings).toByteArray());
  const test::Desktop desktop;
  test::Process player("Reader");
  desktop.Focus(player.Id());
  const int channel = client.WaitForChannel("Ось 1");
  client.NumFileUsed(channel);
  desktop.Press("Tab Tab Tab Tab space");
  EXPECT_NEAR(test::Rms(client.ReadAt(channel, 1, 25'000)), 70.71, 0.01);
}

TEST_F(Autolog, ASaveAsksBeforeItGivesRecordingsAnotherScaleAndTheseReadAsTheLiveChannelDoes) {
  MakeFiles("configure(1, 1); put('A.DAT', header(1, code=2), np.full(5000, 4096, '<i2'))");
  test::RigModule recorder = Kalda();
  recorder.inputs = {test::Dc(1)};
  rig_.emplace(test::OnUsb(recorder));
  formats::DeviceConfig device = test::DeviceAsItIs(1, 14, 14);
  device.channels = {{.id = 0, .name = "Давление", .units = "бар", .Sense = 0.1, .Shift = 5}};
  test::SaveDevicesConfig(device);
  test::Client client;
  const std::vector<float> live = client.ReadNext(client.WaitForChannel("Давление"), 100);
  EXPECT_THAT(live, testing::Each(testing::FloatNear(5, 0.01)));

  Start();
  const auto save = [&] {
    Press("parameters");
    Press("Сохранить");
  };
  const QByteArray before = ReadFile(card_ + "calibr.cfg");
  save();
  Reach("refusal");
  QTest::keyClick(&Front(), Qt::Key_Return);  // The second of two, as the first has saved the parameters.
  Reach("refresh");
  EXPECT_EQ(ReadFile(card_ + "calibr.cfg"), before);
  EXPECT_EQ(ReadFile(card_ + "config.par"), "");
  save();
  Run("consent");
  EXPECT_EQ(ReadFile(card_ + "config.par").size(), 80);
  save();
  Reach("refresh");  // Nothing would change now, so nothing is asked.

  Select("card_files", "A.DAT");
  Run("download");
  EXPECT_THAT(Samples(Outputs("*.ana").value(0)), testing::AllOf(SizeIs(5000), testing::Each(testing::FloatEq(5))));
  EXPECT_THAT(Lines(Outputs("*.anp").value(0)), testing::IsSupersetOf({"Давление", "CONVERT бар", "DC 5.000000"}));
}

TEST_F(Autolog, ARecordingFromBehindAnAmplifierReadsAsTheLiveChannelDoes) {
  rig_.emplace(test::OnUsb(WithCard({.type = 17, .bits = 32, .inputs = {test::Dc(1)}})));
  formats::DeviceConfig device = test::DeviceAsItIs(1, 4242, 17);
  device.channels = {{.id = 0, .name = "Удар", .units = "g", .Sense = 0.01, .Amplify = 10}};
  test::SaveDevicesConfig(device);
  test::Client client;
  EXPECT_THAT(client.ReadNext(client.WaitForChannel("Удар"), 100), testing::Each(testing::FloatNear(10, 0.01)));

  Start();
  Press("parameters");
  Run("Сохранить");
  MakeFiles("put('A.DAT', header(1, divider=100), np.full(5000, 4096, '<i4'))");
  Run("refresh");
  Select("card_files", "A.DAT");
  Run("download");
  EXPECT_THAT(Samples(Outputs("*.ana").value(0)), testing::AllOf(SizeIs(5000), testing::Each(testing::FloatEq(10))));
}

TEST_F(Autolog, ASaveDescribesTheInputsInTheOrderInWhichTheyAreRecorded) {
  rig_.emplace(test::OnUsb(Kalda()));
  formats::DeviceConfig device = test::DeviceAsItIs(2, 14, 14);
  device.channels = {{.id = 0, .name = "A", .units = "g"}, {.id = 1, .name = "B", .units = "g"}};
  device.settings.Channel = 0b10;
  test::SaveDevicesConfig(device);
  test::Client client;
  client.WaitForChannel("B");
  device.settings.Channel = 0b11;
  test::SaveDevicesConfig(device);
  EXPECT_GT(client.WaitForChannel("A"), client.WaitForChannel("B"));

  Start();
  Press("parameters");
  Run("Сохранить");
  const QStringList lines = platform::ReadTextLines(card_ + "calibr.cfg").value();
  EXPECT_THAT((QStringList{lines.value(0), lines.value(5)}), ElementsAre("A", "B"));
}

TEST_F(Autolog, AnEthernetRecorderWorksBesideAnother) {
  MakeFiles(kToneCard);
  test::RigModule remote = Kalda();
  remote.serial = 67;
  remote = test::OnEthernet(remote, test::OwnAddress());
  const test::CommandTrace near_trace;
  const test::RigModule near = test::OnUsb(Kalda(R"(, "copy": true)"), near_trace.Key());
  rig_.emplace(std::vector{near, remote});
  Start();
  auto& devices = Reach<QComboBox>("devices");
  ASSERT_TRUE(WaitFor([&] { return devices.count() == 2 && devices.isEnabled(); }));
  devices.setCurrentIndex(1);
  Select("card_files", "A.DAT");
  Run("download");
  ExpectTheTone();
  EXPECT_TRUE(Lines(Outputs("*.anp").value(0)).value(11).endsWith("Serial 67"));
  qxadc::DeviceInfoBlock block;
  ASSERT_EQ(qxadc::QxGetData(14, 67, &block), 0);
  EXPECT_TRUE(block.exclusive);

  const auto clock_settings = [&] {
    return std::ranges::count(near_trace.Commands(), 265,
                              [](const QByteArray& command) { return test::WordAt(command, 0); });
  };
  const auto before = clock_settings();
  Press("set_clock");
  EXPECT_TRUE(WaitFor([&] { return clock_settings() > before; }));

  test::Client client;
  const auto is_gone = [&] { return client.GetStatus(0) == static_cast<int>(server::ChannelKind::kGone); };
  rig_->Rewrite(remote);
  EXPECT_TRUE(WaitFor([&] { return devices.count() == 1 && is_gone(); }));
  rig_->Rewrite({near, remote});
  EXPECT_TRUE(WaitFor([&] { return devices.count() == 2; }));
}

TEST_F(Autolog, PavlaIsSetUpFormattedAndKeepsFiles) {
  rig_.emplace(test::OnUsb(WithCard({.type = 16,
                                     .rate_hz = 4000,
                                     .bits = 32,
                                     .inputs = {test::Dc(1), test::Dc(2)},
                                     .dac_outputs = 1,
                                     .dac_rate_hz = 200'000},
                                    R"(, "megabytes": 4096)")));
  QDir().mkpath(output_ + "chosen");
  for (const int size : {0, 504, 1009})
    test::WriteFile(output_ + QString("chosen/F%1.BIN").arg(size), QByteArray(size, size));
  Start();
  Press("parameters");
  Enter("duration", "40000");
  Press("Включать генератор синуса");
  Enter("generator_hz", "1000");
  Enter("generator_level", "1000");
  Press("Настройка работы с данными");
  Press("по Ethernet");
  Press("OK");
  Press("Запуск по событию");
  Press("По таймеру");
  Press("Сохранить");
  Press("refusal");
  Press("Сохранить");
  Run("consent");

  const QByteArray parameters = ReadFile(card_ + "config.par");
  ASSERT_EQ(parameters.size(), 80);
  EXPECT_EQ(test::WordAt(parameters, 2), 32'767);
  EXPECT_EQ(test::WordAt(parameters, 16), 2);
  EXPECT_EQ(test::WordAt(parameters, 38), 40'000);
  EXPECT_EQ(test::WordAt(parameters, 74), 2);
  const auto sine = platform::VectorFromBytes<std::int16_t>(ReadFile(card_ + "dac.dat"));
  ASSERT_THAT(sine, SizeIs(200));
  EXPECT_EQ(std::ranges::max(sine), 4634);
  EXPECT_EQ(ReadFile(card_ + "calibr.cfg").count("\r\n"), 10);

  Select("pc_files", ".BIN");
  Run("upload");
  Select("card_files", ".BIN");
  Run("download");
  ASSERT_THAT(Outputs("*.BIN"), SizeIs(6));
  for (const QString& path : Outputs("*.BIN")) {
    EXPECT_EQ(ReadFile(output_ + path), ReadFile(output_ + "chosen/" + QFileInfo(path).fileName()));
  }

  const auto expect_the_configuration_alone = [&] {
    EXPECT_THAT(QDir(card_).entryList(QDir::Files), ElementsAre("calibr.cfg", "config.par", "dac.dat", "info.adc"));
    EXPECT_EQ(ReadFile(card_ + "config.par"), parameters);
    EXPECT_EQ(ReadFile(card_ + "dac.dat"), platform::BytesOf(sine).toByteArray());
  };
  Select("card_files", ".");
  Press("card_delete");
  Run("consent");
  expect_the_configuration_alone();
  Press("format");
  Run("consent");
  expect_the_configuration_alone();

  const QString folder = Control<recording::FolderEdit>(*dialog_, "folder").Folder();
  for (const char* name : {"measured_1.txt", "measured_2.txt"}) test::WriteFile(folder + name, name);
  Press("refresh");
  Select("pc_files", "measured");
  Run("upload");
  EXPECT_EQ(ReadFile(card_ + "measure~.txt"), "measured_1.txt");
  EXPECT_EQ(ReadFile(card_ + "measur~1.txt"), "measured_2.txt");

  // It is read as far as a configuration may go.
  test::WriteFile(card_ + "config.par", QByteArray(2 << 20, 0));
  Run("refresh");
  Press("format");
  Press("consent");
  Press("refusal");
  EXPECT_TRUE(TakeMessage().endsWith("слишком велик"));
  Reach("refresh");
  EXPECT_TRUE(QFile::exists(card_ + "config.par"));
}

TEST_F(Autolog, TheComputersFolderIsChosenByAFileInItAndItsFilesAreDeletedUpToAFailure) {
  rig_.emplace(test::OnUsb(Kalda()));
  const QString folder = output_ + "other/";
  QDir().mkpath(folder);
  for (const char* name : {"1.txt", "2.txt", "3.txt", "4.txt"}) test::WriteFile(folder + name, name);
  Start();
  Press("browse");
  auto& browser = dynamic_cast<QFileDialog&>(Front());
  browser.selectFile(folder + "2.txt");
  static_cast<QDialog&>(browser).accept();
  Reach("refresh");
  EXPECT_EQ(Control<recording::FolderEdit>(*dialog_, "folder").Folder(), folder);
  EXPECT_TRUE(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal).startsWith(folder));

  Select("pc_files", ".txt");
  Press("pc_delete");
  QFile::remove(folder + "3.txt");
  Press("consent");
  EXPECT_THAT(TakeMessage().toStdString(), testing::HasSubstr("3.txt"));
  EXPECT_THAT(QDir(folder).entryList(QDir::Files), ElementsAre("4.txt"));
}

TEST_F(Autolog, ASaveThatFailsLeavesTheRecordingsWithinReach) {
  MakeFiles("configure(2, 1); put('A.DAT', header(2, code=2)); os.mkdir('dac.dat')");
  rig_.emplace(test::OnUsb(WithCard({.type = 16,
                                     .rate_hz = 4000,
                                     .bits = 32,
                                     .inputs = {test::Dc(1), test::Dc(2)},
                                     .dac_outputs = 1,
                                     .dac_rate_hz = 200'000})));
  Start();
  Press("parameters");
  Press("Включать генератор синуса");
  Press("Сохранить");
  Press("consent");
  EXPECT_EQ(TakeMessage(), "Не удалось создать на карте памяти файл dac.dat");
  Run("refresh");
  Select("card_files", "A.DAT");
}

TEST_F(Autolog, NervaTakesASensorAndADuration) {
  rig_.emplace(test::OnUsb(WithCard({.type = 12, .inputs = {test::Dc(1)}}, R"(, "megabytes": 4096)")));
  ASSERT_EQ(qxadc::QxOpen(12, 0), 0);  // The module keeps its memory for as long as its host runs.
  ASSERT_TRUE(formats::WriteSensors(pathctl::ConfigPath(formats::kSensorsConfigName),
                                    std::vector{formats::SensorRecord{"Микрофон", "кПа", 50, 1, 2, 2e-8f, 0.04f}}));
  Start();
  Press("parameters");
  Enter("duration", "40000");
  Run("Сохранить");

  Press("Датчики");
  auto& grid = Reach<QTableWidget>("sensors");
  emit grid.customContextMenuRequested(grid.visualItemRect(grid.item(9, 1)).center());
  ASSERT_TRUE(test::ChooseMenuEntry(0));
  for (int time = 0; time < 2; ++time) {
    Press("Сохранить");
    Reach<QTableWidget>("sensors");
  }
  EXPECT_EQ(grid.item(9, 5)->text(), "0.00000002");
  emit grid.cellDoubleClicked(9, 1);
  EXPECT_TRUE(WaitFor([&] { return grid.item(9, 8)->background().color() == QColor(0xC0, 0xFF, 0xC0); }));
  dialog_.reset();
  ASSERT_TRUE(WaitFor([] { return test::ProcessesInHome("acqserver").isEmpty(); }));

  {
    CRecorderDevice device;
    ASSERT_EQ(device.Open(12, 0), 0);
    Card card(device, {});
    const QByteArray block = platform::BytesOf(card.ReadConfigBlock().value()).toByteArray();
    EXPECT_EQ(block.left(8).toHex(), "0000020000000100");
    EXPECT_EQ(test::WordAt(block, 22), 32'767);
    EXPECT_EQ(test::WordAt(block, 66), 40'000);
    EXPECT_EQ(card.ReadSensorRecord({1, 2}).value().shift, 0.04f);
  }
  EXPECT_THAT(QDir(card_).entryList(QDir::Files), ElementsAre("info.adc"));
  test::Client client;
  EXPECT_EQ(client.Conversion(client.WaitForChannel("Микрофон")), "кПа");
}

TEST_F(Autolog, ADownloadOutlastsANewModuleButNotItsOwn) {
  MakeFiles("configure(2, 1); put('A.BIN', *[np.random.bytes(1 << 20)] * 200)");
  const test::RigModule recorder = test::OnUsb(Kalda());
  const test::RigModule other{.inputs = {test::Dc(3)}, .channels = {{"Новый"}}};
  rig_.emplace(recorder);
  test::Client client;
  const QString name = client.Commentary(0);
  Start();
  Select("card_files", "A.BIN");
  Press("download");
  ASSERT_TRUE(WaitFor([&] { return CopiedBytes("A.BIN") > 0; }));
  rig_->Rewrite({recorder, other});
  client.WaitForChannel("Новый");
  EXPECT_THAT(client.ReadNext(client.WaitForChannel(name), 500), testing::Each(testing::FloatNear(1000, 1)));
  EXPECT_LT(CopiedBytes("A.BIN"), 200 << 20);
  // 15 s, and on a busy computer a multiple of it.
  ASSERT_TRUE(WaitFor([&] { return CopiedBytes("A.BIN") == 200 << 20; }, 3 * test::kPatience));
  Reach("refresh");
  EXPECT_TRUE(ReadFile(output_ + Outputs("A.BIN").value(0)) == ReadFile(card_ + "A.BIN"));

  QDir(output_).removeRecursively();
  MakeFiles(kLongCard);
  Run("refresh");
  Select("card_files", "A.DAT");
  Press("download");
  ASSERT_TRUE(WaitFor([&] { return CopiedBytes() > 0; }));
  rig_->Rewrite(other);
  QStringList messages;
  EXPECT_TRUE(WaitFor([&] {
    messages.clear();
    for (const auto* box : dialog_->findChildren<QMessageBox*>()) messages << box->text();
    return messages.size() >= 2;
  }));
  EXPECT_TRUE(messages.value(0).startsWith("Function QxReceiveCommand(). Error = "));
  EXPECT_EQ(messages.mid(1), QStringList{"Поддерживаемое устройство не найдено\n"});
  EXPECT_THAT(Outputs(), IsEmpty());
}

TEST_F(Autolog, ACloseAsksFirstAndLeavesNoPartOfAFile) {
  MakeFiles(kLongCard);
  rig_.emplace(test::OnUsb(Kalda()));
  for (const bool is_signalled : {false, true}) {
    test::RemoteWindow program("autolog");
    program.Press("download");
    ASSERT_TRUE(WaitFor([&] { return CopiedBytes() > 0; }));
    program.Press("Выход");
    is_signalled ? program.process().Signal(SIGTERM) : program.Press("consent");
    EXPECT_EQ(program.process().WaitForExit(), 0);
    EXPECT_THAT(Outputs(), IsEmpty());
  }
}

TEST_F(Autolog, AnInterruptedCopyLeavesWhatWasThereAndGoesThroughWhenRepeated) {
  MakeFiles(R"(
configure(2, 1)
put('B.DAT', header(2, code=2), np.ones(5000, '<i2'))
put('A.DAT', header(2, code=2), np.tile(np.arange(30000, dtype='<i2'), 1000))
)");
  const test::RigModule recorder = test::OnUsb(Kalda());
  rig_.emplace(recorder);
  Start();
  Select("card_files", "B.DAT");
  Run("download");
  dialog_.reset();
  const auto bytes_of = [this](const QStringList& paths) {
    QList<QByteArray> bytes;
    for (const QString& path : paths) bytes << ReadFile(output_ + path);
    return bytes;
  };
  const QStringList old_paths = Outputs();
  const QList<QByteArray> old_bytes = bytes_of(old_paths);
  ASSERT_THAT(old_paths, SizeIs(5));

  const auto begin_copy = [&](test::RemoteWindow& program, int copies) {
    program.Press("download");
    ASSERT_TRUE(WaitFor([&] { return Outputs("*.DAT").size() == copies; }));
  };
  {
    test::RemoteWindow program("autolog");
    begin_copy(program, 2);
    rig_->Rewrite(test::RigModule{.inputs = {test::Dc(3)}});
    EXPECT_TRUE(WaitFor([&] { return Outputs() == old_paths; }));
  }
  rig_->Rewrite(recorder);
  {
    test::RemoteWindow program("autolog");
    begin_copy(program, 2);
    program.process().Kill();
    EXPECT_THAT(Outputs("*.anp"), SizeIs(2));
  }
  test::RemoteWindow program("autolog");
  begin_copy(program, 3);
  EXPECT_TRUE(program.WaitForText("pc_files", "sig0002.ana"));
  EXPECT_EQ(bytes_of(old_paths), old_bytes);
  const QStringList samples = Outputs("*.ana");
  ASSERT_THAT(samples, SizeIs(4));
  EXPECT_TRUE(std::ranges::any_of(samples, [&](const QString& path) { return Samples(path).size() == 15'000'000; }));
}

TEST_F(Autolog, AMissingAndAnUnformattedCardAreTold) {
  rig_.emplace(test::OnUsb(Kalda(R"(, "state": "absent")")));
  Start();
  EXPECT_EQ(TakeMessage(), "Карта памяти в регистраторе отсуствует или повреждена");
  EXPECT_EQ(Control<recording::CProgressCtrlEx>(*dialog_, "usage").Caption(), "Диск пуст");
  EXPECT_FALSE(Control(*dialog_, "format").isEnabled());
  dialog_.reset();
  ASSERT_TRUE(WaitFor([] { return test::ProcessesInHome("acqserver").isEmpty(); }));

  test::RigModule unformatted = Kalda(R"(, "state": "unformatted")");
  unformatted.serial = 15;
  rig_->Rewrite(test::OnUsb(unformatted));
  ASSERT_TRUE(WaitFor([] {
    int serial = 0;
    return qxadc::QxGetSerialNumberDSP(14, 0, &serial) == 0 && serial == 15;
  }));
  Start();
  EXPECT_TRUE(TakeMessage().startsWith("Формат карты памяти не поддерживается"));
  Press("format");
  Run("consent");
  EXPECT_EQ(Control<recording::CProgressCtrlEx>(*dialog_, "usage").Caption(), "Разм. 1024, Исп. 1, Своб. 1023 (МБ)");
}

TEST_F(Autolog, ALostServerEndsIt) {
  rig_.emplace(test::OnUsb(Kalda()));
  Start();
  Reach("refresh");
  ::kill(test::ProcessesInHome("acqserver").at(0), SIGKILL);
  EXPECT_EQ(TakeMessage(), "Поддерживаемое устройство не найдено\n");
  EXPECT_TRUE(WaitFor([&] { return !dialog_->isVisible(); }));
}

TEST_F(Autolog, ARecorderThatComesBackIsMeasuredThoughNobodyHasReadOfItsLoss) {
  MakeFiles("configure(1, 1)");
  const test::CommandTrace trace;
  const auto recorder = [&](const QString& fault) {
    test::RigModule module = Kalda();
    module.inputs.resize(1);
    const test::RigModule other{.inputs = {test::Dc(0)}};
    return std::vector{other, test::OnEthernet(module, test::OwnAddress(), trace.Key() + fault)};
  };
  const auto starts = [&] {
    return std::ranges::count_if(trace.Commands(), [](const QByteArray& command) {
      return test::WordAt(command, 0) == 18 && test::WordAt(command, 4) == 1;
    });
  };
  rig_.emplace(recorder(""));
  test::RemoteWindow program("autolog");
  ASSERT_TRUE(program.WaitForText("card_files", "INFO.ADC"));
  for (const int outage_ms : {100, 4000}) {
    rig_->Rewrite(recorder(R"(, "down": true)"));
    test::RunEventsFor(std::chrono::milliseconds(outage_ms));
    const auto before = starts();
    rig_->Rewrite(recorder(""));
    EXPECT_TRUE(WaitFor([&] { return starts() > before; })) << outage_ms;
  }
}

TEST_F(Autolog, AHostListsSetsTheClockConvertsAndUploads) {
  MakeFiles(kToneCard);
  rig_.emplace(test::OnUsb(Kalda()));
  test::HostedProgram host("autolog");
  host.SetParam(0, 0);
  host.SetParam(1);
  host.SetParam(2, 0);
  host.SetParam(4);
  const QDateTime asked = QDateTime::currentDateTime();
  host.SetParam(3);
  EXPECT_THAT(host.NextResult(1), ElementsAre(4));
  const std::vector<float> line = host.NextResult(2);
  EXPECT_EQ(QString(reinterpret_cast<const QChar*>(line.data()), 2 * line.size()),
            "15.11.2023 01:13:20   A.DAT   (196кБ");
  const std::vector<float> clock = host.NextResult(3);
  ASSERT_THAT(clock, SizeIs(7));
  const QDateTime read(QDate(clock[2], clock[1], clock[0]), QTime(clock[3], clock[4], clock[5]));
  EXPECT_TRUE(read >= asked.addSecs(-4) && read <= QDateTime::currentDateTime()) << qPrintable(read.toString());

  host.SetParam(5, 0);
  const QList<qint64> module_hosts = test::ProcessesInHome("qxhost");
  ASSERT_THAT(module_hosts, SizeIs(1));
  ::kill(module_hosts[0], SIGSTOP);  // The copy cannot end before the next command comes.
  host.SetText(6, output_ + "hosted");
  host.SetParam(1);
  EXPECT_THAT(host.NextResult(0), ElementsAre(-1));
  ::kill(module_hosts[0], SIGCONT);
  const QString note = test::WriteFile(test::ScratchPath("a long name.text"), "note");
  ASSERT_TRUE(WaitFor([] { return !ReadFile(pathctl::ConfigPath(formats::kFolderListName)).isEmpty(); }));
  ExpectTheTone();
  EXPECT_TRUE(WaitFor([&] { return host.SetText(7, note) && ReadFile(card_ + "a long ~.te~") == "note"; }));
  EXPECT_TRUE(WaitFor([&] { return !host.SetParam(8) || !host.IsRunning(); }));
}

}  // namespace
}  // namespace qelora::autolog
