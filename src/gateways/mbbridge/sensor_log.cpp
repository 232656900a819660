#include "gateways/mbbridge/sensor_log.h"

#include <QDateTime>
#include <QFile>
#include <QLocale>
#include <cstdio>
#include <ctime>

#include "platform/files.h"
#include "server/logviewctl/logviewctl.h"
#include "server/pathctl/suite_files.h"

namespace qelora::mbbridge {
namespace {

constexpr char kSensorLogName[] = "modbus.log";
constexpr char kSerialLogName[] = "modbusSerNum.log";

void AppendToLog(const char* name, const QString& text) {
  QFile file(pathctl::ConfigPath(name));
  if (file.open(QIODevice::Append)) file.write(platform::EncodeTextFile(text, platform::TextEncoding::kAnsi));
}

bool IsExpectedSilence(const SensorTransfer& transfer) {
  return transfer.base_register == 0 ? transfer.register_count == 3 || transfer.register_count == 4
                                     : transfer.register_count == 2;
}

}  // namespace

void SensorLog::NewSensor(SensorAddress sensor) const {
  // The place of the name stays empty, since the line is written before the sensor has told it.
  const InterfaceEntry& entry = interfaces_[sensor.interface];
  AppendToLog(kSensorLogName, QString::asprintf("          %s                   Найден новый датчик: , адрес: %d, "
                                                "Название интерфейсной платы: %s, Сер.номер: %x\n",
                                                qUtf8Printable(TimeLine()), sensor.node,
                                                qUtf8Printable(entry.description), entry.serial));
}

void SensorLog::LostSensor(SensorAddress sensor, const QString& channel) const {
  Fault(sensor, "Потерян датчик: " + channel);
}

void SensorLog::LostLine(SensorAddress sensor, const QString& channel) const {
  AppendToLog(kSensorLogName, '\n' + Describe(sensor, "Потеряна линия с датчиком: " + channel) + " \n");
}

void SensorLog::Fault(SensorAddress sensor, const QString& what) const {
  AppendToLog(kSensorLogName, Describe(sensor, what) + '\n');
}

void SensorLog::SerialNumber(SensorAddress sensor, const QString& channel, const formats::SensorIdentity& identity,
                             bool is_new) const {
  const InterfaceEntry& entry = interfaces_[sensor.interface];
  const int width = is_new ? 16 : 0;
  AppendToLog(kSerialLogName,
              QString::asprintf("Channel name: %s, node: %d, Interface: %s, numFTDI: %x, serialNumber %*x%*x\n",
                                qUtf8Printable(channel), sensor.node, qUtf8Printable(entry.description), entry.serial,
                                width, identity.serial_high, width, identity.serial_low));
}

QString SensorLog::TimeLine() const {
  const std::time_t now = std::chrono::system_clock::to_time_t(clock_.WallNow());
  const QDateTime time = QDateTime::fromSecsSinceEpoch(now);
  return QLocale::c().toString(time, u"ddd MMM dd HH:mm:ss yyyy") + '\n';
}

QString SensorLog::Describe(SensorAddress sensor, const QString& what) const {
  const InterfaceEntry& entry = interfaces_[sensor.interface];
  return QString::asprintf("Время: %s    %s, Нода: %d, Интерфейсная плата: %s, Сер.номер: %x",
                           qUtf8Printable(TimeLine()), qUtf8Printable(what), sensor.node,
                           qUtf8Printable(entry.description), entry.serial);
}

void PrintTransferError(int interface, const SensorTransfer& transfer) {
  switch (transfer.status) {
    using enum formats::ModbusStatus;
    case kNoReply:
      if (IsExpectedSilence(transfer)) break;
      std::fprintf(stderr, "Байт не принят от ноды %d, контроллера %x\n", transfer.node, interface);
      break;
    case kBadCrc:
      std::fprintf(stderr, "Не совпадает контрольная сумма ноды %d, контроллера %x\n", transfer.node, interface);
      break;
    case kWrongFunction:
      std::fprintf(stderr, "Не совпадают коды команд запроса %d и ответа %d, контроллера %x\n",
                   static_cast<int>(transfer.function), transfer.reply_function, interface);
      break;
    case kWrongNode:
      std::fprintf(stderr, "Не совпадают ноды запроса %d и ответа %d, контроллера %x\n", transfer.node,
                   transfer.reply_node, interface);
      break;
    default:
      break;
  }
}

void JournalError(const QString& text) {
  logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, logviewctl::kErrorEventId, text);
}

}  // namespace qelora::mbbridge
