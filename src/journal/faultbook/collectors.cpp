#include "journal/faultbook/collectors.h"

#include <QFileInfo>
#include <QLibraryInfo>
#include <QRegularExpression>
#include <QVersionNumber>

#include "platform/files.h"
#include "platform/folders.h"
#include "platform/numbers.h"
#include "qxadc/usb_ids.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"

namespace qelora::faultbook {
namespace {

using pathctl::CPathctlCtrl;

constexpr char kMissingFile[] = "-.-";

constexpr std::array kSettingNames = {
    "InstallLocation",   "DirConfig",       "DirResult",        "DirSignal", "DirCorrect",
    "Dirscada",          "DirScadaAppData", "dirwatchdogtimer", "DirSuffix", "Show_advice_in_panel",
    "Curr_advice_number"};

/// A copy of one of these among the system's libraries could be loaded in place of ours, so both places are listed.
constexpr std::array kDeviceLibraries = {"qxadc", "drivers_common", "drivers_usb", "drivers_link", "ethlink", "btlink"};

QString KernelText(const QString& path) {
  return QString::fromUtf8(platform::ReadWholeFile(path).value_or(QByteArray())).trimmed();
}

/// The value of the first line "name : value" or "name=value".
QString Field(const QString& text, const QString& name) {
  return QRegularExpression("(?m)^" + name + "\\h*[:=]\\h*(.*)$").match(text).captured(1);
}

double Number(const QString& text) {
  return platform::LeadingNumber(text).value_or(0);
}

/// The rated clock where the kernel knows it, else the present one.
double CpuFrequencyHz(const QString& root, const QString& cpu_info) {
  for (const char* file : {"base_frequency", "cpuinfo_max_freq"}) {
    const double kilohertz = Number(KernelText(root + "sys/devices/system/cpu/cpu0/cpufreq/" + file));
    if (kilohertz > 0) return kilohertz * 1e3;
  }
  return Number(Field(cpu_info, "cpu MHz")) * 1e6;
}

/// The driver and the PCI identifier of the first graphics card.
QString VideoAdapter(const QString& root) {
  const QDir cards(root + "sys/class/drm", "card?");
  if (cards.count() == 0) return {};
  const QString device = KernelText(cards.filePath(cards[0]) + "/device/uevent");
  return (Field(device, "DRIVER") + ' ' + Field(device, "PCI_ID")).trimmed();
}

QString FourPartVersion(const QString& text) {
  QList<int> parts = QVersionNumber::fromString(text).segments();
  parts.resize(4);
  return QVersionNumber(parts).toString();
}

QString LibraryFile(const QString& name) {
  return "libqelora_" + name + ".so";
}

/// The modules need no kernel driver: the device host talks to them.
QString DriverText() {
  const QFileInfo host(pathctl::InstalledProgram("qxhost"));
  return QString("\nДата разработки: %1 \nВерсия драйвера %2")
      .arg(host.exists() ? host.lastModified().toString("d.M.yyyy") : "0.0.0",
           FourPartVersion(host.exists() ? platform::SuiteVersion() : QString()));
}

}  // namespace

ReportRows CollectComputerRows(const Display& display, const QString& root) {
  const QString cpu_info = KernelText(root + "proc/cpuinfo");
  const double memory_kb = Number(Field(KernelText(root + "proc/meminfo"), "MemTotal"));
  return {
      {"Частота процессора", platform::FormatNumber(u"%0.2f GHz", CpuFrequencyHz(root, cpu_info) / 1e9)},
      {"Название и тип процессора", Field(cpu_info, "model name")},
      {"Всего физ. памяти", platform::FormatNumber(u"%0.2f Gb", memory_kb / (1024 * 1024))},
      {"Название и тип видеоадаптера", VideoAdapter(root)},
      {"Текущее разрешение экрана", QString("%1 x %2").arg(display.pixels.width()).arg(display.pixels.height())},
      {"Палитра (бит)", QString::number(display.bits_per_pixel)},
  };
}

ReportRows CollectDeviceRows(const QString& root) {
  ReportRows rows;
  for (const QFileInfo& device : QDir(root + "sys/bus/usb/devices").entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
    if (KernelText(device.filePath() + "/idVendor").toUInt(nullptr, 16) != qxadc::kUsbVendor) continue;
    rows.push_back({KernelText(device.filePath() + "/product"), DriverText()});
  }
  return rows;
}

ReportRows CollectSettingRows() {
  ReportRows rows;
  for (const char* name : kSettingNames) rows.push_back({name, CPathctlCtrl::PathctlW(name)});
  return rows;
}

ReportRows CollectFileRows() {
  const QString libraries = platform::LibraryFolder();
  ReportRows rows;
  for (const QString& path : {pathctl::InstalledProgram("qelora"), pathctl::InstalledProgram("acqserver"),
                              libraries + LibraryFile("dataport"), pathctl::InstalledProgram("devhub"),
                              pathctl::InstalledProgram("mbbridge")}) {
    rows.push_back({path, DescribeInstalledFile(path)});
  }
  const QDir system_libraries(QLibraryInfo::path(QLibraryInfo::LibrariesPath));
  for (const char* name : kDeviceLibraries) {
    // The version of a stray copy is not known.
    const QString stray = system_libraries.filePath(LibraryFile(name));
    rows.push_back({stray, QFileInfo::exists(stray) ? "" : kMissingFile});
    const QString own = libraries + LibraryFile(name);
    rows.push_back({.label = own, .value = DescribeInstalledFile(own), .bold = true});
  }
  return rows;
}

QString DescribeInstalledFile(const QString& path) {
  QFile file(path);
  if (!file.exists()) return kMissingFile;
  if (!file.open(QIODevice::ReadOnly) || file.read(4) != "\177ELF") return {};
  return QString("Версия файла %1 \n Размер файла %2 Кb")
      .arg(FourPartVersion(platform::SuiteVersion()))
      .arg(file.size() / 1024);
}

}  // namespace qelora::faultbook
