// The Bluetooth wizard, on the rig's radio.

#include <QFile>
#include <csignal>

#include "devices/btsetup/connector.h"
#include "devices/common/list_files.h"
#include "platform/window.h"
#include "qxadc/qxadc.h"
#include "server/pathctl/suite_files.h"
#include "support/client/measuring.h"
#include "support/instrument/hosted_program.h"
#include "support/remote/remote_window.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using testing::ElementsAre;

RigModule WaitingOltra(int serial, const QString& wire_keys = {}) {
  return OnBluetooth({.type = 10, .serial = serial, .rate_hz = 5'000, .inputs = {Sine(kToneHz, 1)}},
                     R"("open": false)" + (wire_keys.isEmpty() ? "" : ", " + wire_keys));
}

/// A busy machine may hold an emulated module up for longer than the default time-outs allow.
devices::BtSettings PatientTimeouts() {
  devices::BtSettings timeouts;
  timeouts.fill({.open_ms = 20'000, .command_ms = 15'000});
  return timeouts;
}

QString WritePatientSettings() {
  const QString path = pathctl::ConfigPath(devices::kBtSettingsName);
  EXPECT_TRUE(devices::WriteBtSettings(path, PatientTimeouts()));
  return path;
}

int SerialOf(int type, int dsp) {
  int serial = 0;
  qxadc::QxGetSerialNumberDSP(type, dsp, &serial);
  return serial;
}

TEST(BluetoothWizard, ConnectsAModuleAndStaysUntilItIsDeactivated) {
  const Rig rig(WaitingOltra(101));
  const QString settings = WritePatientSettings();
  Client client;
  RemoteWindow wizard("btsetup");
  wizard.Press("check0");
  ASSERT_TRUE(wizard.WaitForText("number0", "101"));
  wizard.Press("Активировать");
  ASSERT_TRUE(wizard.WaitForText("status0", "Подключено"));
  ExpectTone(client, client.WaitForChannel("Sig_1_1"));

  ASSERT_TRUE(QFile::remove(settings));
  wizard.CloseWindowOf("exit");
  EXPECT_EQ(Process("btsetup").WaitForExit(), 0);
  EXPECT_FALSE(QFile::exists(settings)) << "neither copy has saved";
  rig.Rewrite(WaitingOltra(101, R"("down": true)"));
  ASSERT_TRUE(wizard.WaitForText("status0", "Связь потеряна. Восстановление..."));
  rig.Rewrite(WaitingOltra(101));
  ASSERT_TRUE(wizard.WaitForText("status0", "Подключено"));
  for (const qint64 host : ProcessesInHome("qxhost")) ::kill(static_cast<pid_t>(host), SIGKILL);
  ASSERT_TRUE(wizard.WaitForText("status0", "Связь потеряна. Восстановление..."));
  ASSERT_TRUE(wizard.WaitForText("status0", "Подключено"));
  ExpectTone(client, client.WaitForChannel("Sig_1_1"));

  wizard.Press("Деактивировать");
  client.WaitForNoChannel("Sig_1_1");
  EXPECT_TRUE(wizard.WaitForText("status0", "Устройство найдено"));
  wizard.Press("Выход");
  EXPECT_EQ(wizard.process().WaitForExit(), 0);
  EXPECT_EQ(devices::ReadBtSettings(settings), PatientTimeouts());
}

TEST(BluetoothWizard, AHostChoosesAModuleBeyondAnUnlistedOneAndBesideOneOnUsb) {
  const RigModule on_usb{.type = 10, .serial = 7, .rate_hz = 5'000, .inputs = {Dc(0)}};
  const Rig rig({on_usb, WaitingOltra(101), WaitingOltra(40'000), WaitingOltra(102)});
  WritePatientSettings();
  Client client;
  HostedProgram wizard("btsetup");
  for (const int command : {3, 4}) wizard.SetParam(command);
  EXPECT_THAT(wizard.NextResult(257), ElementsAre(2));
  EXPECT_THAT(wizard.NextResult(259), ElementsAre(2));
  wizard.SetParam(0, 13);
  wizard.SetParam(1);
  EXPECT_THAT(wizard.NextResult(258), ElementsAre(0));

  wizard.SetParam(0, 10);
  wizard.SetParam(1);
  EXPECT_THAT(wizard.NextResult(0), ElementsAre(101, 102, 0, 0, 0, 0, 0, 0, 0, 0));
  wizard.SetParam(2, 5);
  wizard.SetParam(3);
  EXPECT_THAT(wizard.NextResult(257), ElementsAre(1));
  wizard.SetParam(2, 0.9);
  wizard.SetParam(3);
  EXPECT_THAT(wizard.NextResult(257), ElementsAre(0));
  EXPECT_EQ(SerialOf(10, 0), 7);
  EXPECT_EQ(SerialOf(10, 1), 102);
  const int channel = client.WaitForChannel("Sig_2_1");
  EXPECT_EQ(client.GroupName(channel), "Oltra № 102");

  // Hidden and connected, it must not take this for its end.
  platform::SendMessage(platform::FindWindow("Подключение устройств по Bluetooth"), {platform::WM_CLOSE});
  wizard.SetParam(4);
  EXPECT_THAT(wizard.NextResult(259), ElementsAre(0));
  EXPECT_TRUE(WaitFor([&] { return client.GroupName(channel) == "Отключенное устройство"; }));

  rig.Rewrite(on_usb);
  EXPECT_THAT(wizard.NextResult(256), ElementsAre(0));
  EXPECT_TRUE(WaitFor([&] { return !wizard.IsRunning(); }));
}

TEST(BluetoothWizard, SeveralRowsConnectOneModuleOfEachType) {
  const Rig rig({WaitingOltra(101), WaitingOltra(102),
                 OnBluetooth({.type = 13, .serial = 103, .rate_hz = 40'000, .inputs = {Dc(0)}}, R"("open": false)")});
  btsetup::Connector connector(PatientTimeouts());
  const auto comes_to_rest = [&] {
    return WaitFor([&] { return connector.CurrentPhase() == btsetup::Connector::Phase::kIdle; });
  };
  ASSERT_TRUE(comes_to_rest());
  connector.ApplyRows(3);
  connector.SetType(2, 13);
  for (const int row : {2, 0}) {
    connector.StartSearch(row);
    ASSERT_TRUE(comes_to_rest());
  }
  connector.Choose(1, 1);
  connector.Activate();
  ASSERT_TRUE(comes_to_rest());
  EXPECT_EQ(connector.RowAt(0).status.text, "Подключено");
  EXPECT_EQ(connector.RowAt(1).status.text, "Ошибка подключения");
  EXPECT_EQ(connector.RowAt(2).status.text, "Подключено");
  EXPECT_EQ(SerialOf(10, 0), 101);
  EXPECT_EQ(SerialOf(13, 0), 103);
}

TEST(BluetoothWizard, WithoutARadioItSaysSoOnceAndEnds) {
  const Rig rig{std::vector<RigModule>()};
  if (int radios = 0; qxadc::QxbthCountRadios(&radios) == qxadc::kOk && radios > 0) GTEST_SKIP() << "there is a radio";
  RemoteWindow wizard("btsetup");
  ASSERT_TRUE(wizard.WaitForText("qt_msgbox_label", "Bluetooth адаптеров не обнаружено"));
  EXPECT_EQ(wizard.Text("status9"), "Нет адаптера!");
  wizard.CloseWindowOf("qt_msgbox_label");
  EXPECT_EQ(wizard.process().WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora::test
