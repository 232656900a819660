// What a session does with a recorder's configuration and sensors.

#include <algorithm>

#include "platform/bytes.h"
#include "qxadc/device_type.h"
#include "registration/autolog/card/names.h"
#include "registration/autolog/conversion/data_file.h"
#include "registration/autolog/session.h"

namespace qelora::autolog {
namespace {

qxadc::SensorSelection PlaceOfSlot(int slot) {
  return {static_cast<std::int16_t>(slot / qxadc::kSlotsInGroup),
          static_cast<std::int16_t>(slot % qxadc::kSlotsInGroup)};
}

/// An outside amplifier counts as part of the sensor where the recordings do not name it.
ChannelCalibration CalibrationAt(const dataport::CDataportCtrl& port, int channel) {
  const float factor = HasAmplification(port.TypeAdc(channel)) ? 1 : port.GetAmplify(channel);
  return {port.Commentary(channel), port.Conversion(channel), port.Sense(channel) * (factor != 0 ? factor : 1),
          port.ShifLevel(channel), port.Reference(channel)};
}

}  // namespace

std::vector<int> Session::ServerChannels() const {
  std::vector<int> channels;
  for (int channel = 0; channel < port_.QuanChan(); ++channel) {
    if (port_.TypeAdc(channel) == held_.type && port_.NumDSP(channel) == held_.number) channels.push_back(channel);
  }
  // In the order of a recording. The server lists an input last that was switched on while it ran.
  std::ranges::sort(channels, {}, [this](int channel) { return port_.NumPhChan(channel); });
  return channels;
}

std::optional<RecorderSetup> Session::ReadSetup() {
  const Card::SmallFile parameters = card_.DownloadCardFile(kParametersName);
  if (parameters.is_failed) return std::nullopt;
  RecorderSetup setup{.type = held_.type,
                      .free_kb = listing_.FreeKilobytes(),
                      .digital_lines = device_.GetDigitalLines(),
                      .dac = device_.GetDac(),
                      .parameters = ParseRecordingParameters(held_.type, parameters.bytes)};
  if (held_.type == qxadc::kTypeNerva) setup.block = card_.ReadConfigBlock();
  return port_.ReadList([&] { return WithChannels(setup); });
}

RecorderSetup Session::WithChannels(RecorderSetup setup) const {
  const std::vector<int> channels = ServerChannels();
  for (const int channel : channels) {
    setup.channels.push_back({CalibrationAt(port_, channel), port_.NumPhChan(channel), port_.MaxLevel(channel)});
  }
  if (!channels.empty()) {
    setup.rate_hz = port_.Frequency(channels[0]);
    if (setup.digital_lines > 0)
      setup.output_enable_mask = std::max(port_.GetDigOutEnable(port_.NumModule(channels[0])), 0);
  }
  return setup;
}

void Session::WritePlan(const RecordingPlan& plan, const RecorderSetup& setup) {
  if (!MayReplaceCalibration()) return;
  if (held_.type == qxadc::kTypeNerva) {
    const auto block = card_.ReadConfigBlock();
    if (!block || !card_.WriteConfigBlock(BlockFor(plan, setup, *block))) {
      events_.report("Не удалось записать параметры регистрации в регистратор");
      return;
    }
  }
  std::optional<QByteArray> generator;
  if (plan.generates) {
    generator = GeneratorSignal(plan.sine, setup.dac);
    if (port_.IsOutputInUse(held_.type, held_.number, 0)) {
      events_.report(
          "Аттенюатор генератора не установлен: выход занят другой программой.\n"
          "Сохраните параметры еще раз, когда он освободится, иначе уровень сигнала будет другим.");
    } else {
      device_.SetDacAttenuator(0, 1);
    }
  }
  if (WriteCardConfiguration(platform::BytesOf(ParametersFor(plan, setup)).toByteArray(), generator)) ListCard();
}

void Session::FormatCard() {
  const Card::SmallFile parameters = card_.DownloadCardFile(kParametersName);
  const Card::SmallFile generator = card_.DownloadCardFile(kGeneratorName);
  const bool is_lost =
      (!parameters.bytes && listing_.Has(kParametersName)) || (!generator.bytes && listing_.Has(kGeneratorName));
  if (is_lost &&
      !events_.ask("Не удалось прочитать с карты памяти параметры регистрации. После форматирования их придется "
                   "задать заново. Форматировать?")) {
    return;
  }
  const bool has_configuration = parameters.bytes || held_.type == qxadc::kTypeNerva;
  if (card_.FormatCard() && has_configuration) {
    WriteCardConfiguration(parameters.bytes.value_or(QByteArray()), generator.bytes);
  }
  RelistCard();
}

bool Session::WriteCardConfiguration(const QByteArray& parameters, const std::optional<QByteArray>& generator) {
  constexpr std::chrono::milliseconds kRefreshTime{500};
  const bool has_file = held_.type != qxadc::kTypeNerva;
  const bool is_written = (!has_file || MakeWay(kParametersName)) && MakeWay(kInfoName) &&
                          (!has_file || card_.UploadCardFile(parameters, kParametersName)) && WriteCalibration() &&
                          (generator ? card_.UploadCardFile(*generator, kGeneratorName) : MakeWay(kGeneratorName));
  // Also after a failure: without an info.adc the user could not reach the recordings.
  const Card::Answer refreshed = card_.SendCardRefresh();
  if (is_written && refreshed == Card::Answer::kRefused) {
    events_.report("Регистратор не создал на карте памяти файл info.adc");
  }
  platform::SystemClock().SleepFor(kRefreshTime);
  return refreshed != Card::Answer::kNone;
}

bool Session::MakeWay(const QString& name) {
  return card_.DeleteCardFile(name) != Card::Answer::kNone;
}

QByteArray Session::Calibration() const {
  return FormatCalibration(port_.ReadList([this] {
    std::vector<ChannelCalibration> channels;
    for (const int channel : ServerChannels()) channels.push_back(CalibrationAt(port_, channel));
    return channels;
  }));
}

bool Session::MayReplaceCalibration() {
  const auto is_recording = [](QString name) {
    TakePartNumber(name);
    return IsDataFile(name);
  };
  const QByteArray calibration = Calibration();
  if (held_.type == qxadc::kTypeNerva || calibration.isEmpty() ||
      std::ranges::none_of(listing_.Names(), is_recording)) {
    return true;
  }
  const Card::SmallFile present = card_.DownloadCardFile(kCalibrationName);
  if (present.is_failed) return false;
  // Both in the same form, since it need not be ours.
  return FormatCalibration(ParseCalibration(present.bytes.value_or(QByteArray()))) == calibration ||
         events_.ask(
             "На карте памяти есть записи, а описания каналов с тех пор изменились. Если сохранить параметры сейчас, "
             "эти записи будут копироваться на ПК с новыми именами, единицами и чувствительностями. Сохранить?");
}

bool Session::WriteCalibration() {
  if (held_.type == qxadc::kTypeNerva) return MakeWay(kCalibrationName);
  const QByteArray calibration = Calibration();
  if (calibration.isEmpty()) {
    events_.report(
        "Не удалось сохранить имена и параметры каналов\nДля названия записей будут использованы предыдущие.");
    return true;
  }
  return MakeWay(kCalibrationName) && card_.UploadCardFile(calibration, kCalibrationName);
}

SensorProfiles Session::ReadSensors() {
  SensorProfiles profiles;
  for (int slot = 0; slot < kSensorSlots; ++slot) profiles.records[slot] = card_.ReadSensorRecord(PlaceOfSlot(slot));
  profiles.active = ReadActiveSensor();
  return profiles;
}

void Session::WriteSensors(const SensorProfiles& profiles) {
  constexpr std::chrono::milliseconds kPause{10};
  for (int slot = 0; slot < kSensorSlots; ++slot) {
    if (!profiles.records[slot]) continue;
    platform::SystemClock().SleepFor(kPause);
    if (!card_.WriteSensorRecord(PlaceOfSlot(slot), *profiles.records[slot])) {
      events_.report("Function SetSensor() return Error = 0xFFFFFFFF");
    }
  }
  platform::SystemClock().SleepFor(kPause);
}

std::optional<int> Session::ActivateSensor(int slot) {
  auto block = card_.ReadConfigBlock();
  if (!block) return std::nullopt;
  block->chosen.Select(PlaceOfSlot(slot));
  return card_.WriteConfigBlock(*block) ? ReadActiveSensor() : std::nullopt;
}

std::optional<int> Session::ReadActiveSensor() {
  const auto block = card_.ReadConfigBlock();
  if (!block) return std::nullopt;
  const auto [group, slot] = block->chosen.Selection();
  const bool exists = group >= 0 && group < qxadc::kSensorGroups && slot >= 0 && slot < qxadc::kSlotsInGroup;
  return exists ? std::optional(group * qxadc::kSlotsInGroup + slot) : std::nullopt;
}

}  // namespace qelora::autolog
