#include "devices/common/list_files.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/saturated.h"

namespace qelora::devices {
namespace {

using platform::TextEncoding;

/// Takes numbers and words from a text, across its line ends. What is not there leaves the value as it was.
class FieldScanner {
 public:
  explicit FieldScanner(const QStringList& lines) : text_(lines.join('\n')) {}

  void SkipLines(int count) {
    for (; count > 0; --count) {
      Take([](QChar c) { return c != '\n'; });
      if (at_ < text_.size()) ++at_;
    }
  }

  void Scan(int& value) {
    SkipBlanks();
    const auto number = platform::LeadingInteger(QStringView(text_).mid(at_, kLongestNumber));
    if (!number) return;
    value = platform::Saturated<int>(*number);
    ++at_;  // Its sign or first digit.
    Take([](QChar c) { return c.isDigit(); });
  }

  void Scan(NetDeviceEntry& entry) {
    for (int* field : {&entry.type, &entry.dsp, &entry.open_timeout_ms, &entry.command_timeout_ms}) Scan(*field);
    SkipBlanks();
    entry.address = EntryAddress(Take([](QChar c) { return !c.isSpace(); }).toString());
    Scan(entry.port);
  }

 private:
  static constexpr int kLongestNumber = 18;

  void SkipBlanks() {
    Take([](QChar c) { return c.isSpace(); });
  }

  QStringView Take(bool (*belongs)(QChar)) {
    const qsizetype first = at_;
    while (at_ < text_.size() && belongs(text_[at_])) ++at_;
    return QStringView(text_).sliced(first, at_ - first);
  }

  const QString text_;
  qsizetype at_ = 0;
};

FieldScanner ScanSettings(const QString& path) {
  return FieldScanner(platform::ReadTextLines(path, TextEncoding::kUtf8).value_or(QStringList()));
}

QString RecordLines(std::span<const NetDeviceEntry> entries) {
  QString text;
  for (const auto& [type, dsp, open_ms, command_ms, address, port] : entries) {
    text += QString::asprintf("%d %d %d %d %s %d\n", type, dsp, open_ms, command_ms, qPrintable(address), port);
  }
  return text;
}

}  // namespace

std::optional<std::vector<NetDeviceEntry>> ReadBrokerList(const QString& path) {
  constexpr int kLongestBlankLine = 2;
  const std::optional<QStringList> lines = platform::ReadTextLines(path);
  if (!lines) return std::nullopt;
  const auto count = std::ranges::count_if(*lines, [](const QString& line) { return line.size() > kLongestBlankLine; });
  FieldScanner scanner(*lines);
  std::vector<NetDeviceEntry> entries;
  for (int index = 0; index < count && index < kMostNetDevices; ++index) {
    entries.push_back({.type = 0, .dsp = index, .open_timeout_ms = 0, .command_timeout_ms = 0});
    scanner.Scan(entries.back());
  }
  return entries;
}

bool WriteBrokerList(const QString& path, std::span<const NetDeviceEntry> entries) {
  return platform::WriteTextFile(path, RecordLines(entries), TextEncoding::kAnsi);
}

WizardSettings ReadWizardSettings(const QString& path) {
  WizardSettings settings;
  FieldScanner scanner = ScanSettings(path);
  scanner.SkipLines(1);
  scanner.Scan(settings.count);
  settings.count = std::clamp(settings.count, 0, kMostNetDevices);
  scanner.SkipLines(2);
  int only_checked = settings.only_checked;
  scanner.Scan(only_checked);
  settings.only_checked = only_checked != 0;
  scanner.SkipLines(2);
  for (NetDeviceEntry& entry : settings.entries) scanner.Scan(entry);
  return settings;
}

bool WriteWizardSettings(const QString& path, const WizardSettings& settings) {
  const QString head = QString(
                           "Количество подключаемых устройств:\n%1\n"
                           "Подключать устройства только прошедшие проверку (0 - нет, 1 - да):\n%2\n"
                           "тип, порядковый номер, таймаут подключения (мc), таймаут команд (мc), IP-адрес, порт:\n")
                           .arg(settings.count)
                           .arg(int{settings.only_checked});
  return platform::WriteTextFile(path, head + RecordLines(settings.entries), TextEncoding::kUtf8);
}

BtSettings ReadBtSettings(const QString& path) {
  BtSettings settings;
  FieldScanner scanner = ScanSettings(path);
  scanner.SkipLines(1);
  for (SlotTimeouts& slot : settings) {
    scanner.Scan(slot.open_ms);
    scanner.Scan(slot.command_ms);
  }
  return settings;
}

bool WriteBtSettings(const QString& path, const BtSettings& settings) {
  QString text = "Таймаут подключения (мc), таймаут команд (мc)\n";
  for (const SlotTimeouts& slot : settings) text += QString::asprintf("%d %d \n", slot.open_ms, slot.command_ms);
  return platform::WriteTextFile(path, text, TextEncoding::kUtf8);
}

}  // namespace qelora::devices
