#include "server/acqserver/devices/device_commands.h"

#include <ctime>

#include "qxadc/device_type.h"
#include "server/acqserver/journal.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

constexpr std::uint32_t kNoClockEventId = 0x80020058;

/// The reply, if the device understood the command and carried it out.
std::optional<CardCommand> Exchange(DeviceAddress device, const CardCommand& command) {
  int size = sizeof command;
  CardCommand reply;
  const bool answered = QxSendCommand(device.type, device.dsp, &command, &size) == kOk &&
                        QxReceiveCommand(device.type, device.dsp, &reply, &size) == kOk;
  return answered && reply.code == command.code && reply.status == 0 ? std::optional(reply) : std::nullopt;
}

QString ToText(const std::tm& time) {
  return QString::asprintf("%02d.%02d.%04d %02d:%02d:%02d", time.tm_mday, time.tm_mon + 1, time.tm_year + 1900,
                           time.tm_hour, time.tm_min, time.tm_sec);
}

void JournalClock(DeviceAddress device, std::tm computer) {
  DeviceInfoBlock info;
  if (QxGetInfo(device.type, device.dsp, &info) != kOk || QxGetDataExt(device.type, device.dsp, &info) != kOk) return;
  const QString both = "Computer Time " + ToText(computer) + ", Device Time ";
  if (const std::time_t device_s = info.device_clock_s; device_s != 0) {
    std::tm time{};
    gmtime_r(&device_s, &time);
    JournalInformation(both + ToText(time) + QString(", Delta %1 seconds").arg(timegm(&computer) - device_s));
  } else if (const auto reply = Exchange(device, MakeGetClockCommand())) {
    JournalInformation(both + ToText(ReadGetClockReply(*reply)));
  } else {
    JournalInformation("Device not support time reading.", kNoClockEventId);
  }
}

}  // namespace

bool ClockCheck(DeviceAddress device) {
  const std::time_t now = std::time(nullptr);
  std::tm computer{};
  (device.type == kTypeNerva ? localtime_r : gmtime_r)(&now, &computer);
  JournalClock(device, computer);
  return Exchange(device, MakeSetClockCommand(computer)).has_value();
}

std::optional<SensorChannel> ReadSensor(DeviceAddress device) {
  if (QxExclusive1Open(device.type, device.dsp) != kOk) return std::nullopt;
  auto reply = Exchange(device, MakeDescribeDeviceCommand());
  if (reply) reply = Exchange(device, MakeDescribeChannelCommand(ReadDescribeDeviceReply(*reply)));
  QxExclusive1Close(device.type, device.dsp);
  return reply ? std::optional(ReadDescribeChannelReply(*reply)) : std::nullopt;
}

}  // namespace qelora::acqserver
