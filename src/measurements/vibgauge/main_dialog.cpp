// The vibration meter's measurement, outputs and alarm. Its window is in main_dialog_controls.cpp.

#include "measurements/vibgauge/main_dialog.h"

#include <algorithm>
#include <limits>

#include "dsp/convert.h"
#include "measurements/vibgauge/channels.h"
#include "measurements/vibgauge/remote.h"
#include "measurements/vibgauge/watch.h"
#include "platform/keys/key_sender.h"

namespace qelora::vibgauge {
namespace {

using namespace std::chrono_literals;
using measurements::Change;

constexpr measurements::MultiMeterTraits kTraits{
    .settling_time = 500ms, .command_pause = 200ms, .selected_text = "Текущий индекс канала = %1"};
constexpr std::size_t kContactOutput = kQuantities;

}  // namespace

MainDialog::MainDialog()
    : MultiMeter(kProgram, kTraits), contact_(port(), [this](int code) {
        ReportError("Не удалось переключить цифровой выход", frame::kServiceEventId, code);
      }) {
  LayOut();
  // While its channel is away its own ones stand for that, so they come before any settings.
  if (!IsHosted()) ConnectOutputs(kQuantities);
}

void MainDialog::Validate(Settings& settings) const {
  settings.header.word = InstanceNumber();
  std::vector<std::int32_t> modules;
  for (const Module& module : contact_.modules()) modules.push_back(module.serial);
  vibgauge::Validate(settings, {.channels = channels(), .working = record().settings, .modules = std::move(modules)});
}

void MainDialog::OnApplyParameters(const Settings& previous, frame::SettingsSource source) {
  const bool with_contact = settings().threshold_control && settings().dry_contact && settings().contact_channel;
  const int outputs = kQuantities + (with_contact ? 1 : 0);
  if (!IsHosted() && std::ssize(outputs_) != outputs) {
    ConnectOutputs(outputs);
    EditWithoutApply([](Settings&) {});  // The measured channel may now stand elsewhere in the list.
  }
  // Other changes leave the filters alone: until they have settled anew there are no values.
  ApplyToRecord(settings().averaging != previous.averaging ? Change::kRestart
                : settings().band != previous.band         ? Change::kEngine
                                                           : Change::kNothing,
                source);
  for (const QString& line : DescribeChanges(previous, settings())) ReportMessage(line);
  ConnectPin();
  DescribeOutputs();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = settings();
  SetField(wanted, command, IsMultiChannel()) ? RequestApply(wanted) : MultiMeter::OnUnitEvent(command);
}

void MainDialog::OnServerModify(int reason) {
  if (reason != server::kChannelDescribed && reason != server::kSignalChanged) contact_.ReadModules();
  MultiMeter::OnServerModify(reason);
}

bool MainDialog::CanMeasure(const frame::ChannelInfo& channel) const {
  return CarriesAcceleration(channel);
}

void MainDialog::CopyRecordSettings(const Settings& from, Settings& to) const {
  MultiMeter::CopyRecordSettings(from, to);
  to.band = from.band;
  to.value_kind = from.value_kind;
}

std::unique_ptr<VibrationChain> MainDialog::MakeEngine(const Settings& settings,
                                                       const frame::ChannelInfo& channel) const {
  return std::make_unique<VibrationChain>(channel.rate_hz, *AccelerationUnitOf(channel), kBands[settings.band],
                                          measurements::TenthsIn(settings.averaging));
}

frame::StartRule MainDialog::StartRule() const {
  using enum frame::StartRule;
  return std::array{kTenth, kSecond, kTenSeconds}[static_cast<int>(settings().averaging)];
}

std::optional<MainDialog::Reading> MainDialog::Measure(VibrationChain& engine, frame::ChannelRecord& block) {
  signal_.resize(block.buffer.size());
  dsp::Convert(block.buffer, signal_);
  if (outputs_.empty()) return engine.Take(signal_, block.result);

  if (outputs_.size() > kContactOutput) {
    outputs_[kContactOutput].PutConstant(block.block_time_s, block.buffer.size(), contact_.IsClosed());
  }
  return engine.Take(signal_, block.result, [this, &block](Quantity quantity, std::span<const double> signal) {
    if (signal.empty()) std::ranges::fill(block.buffer, std::numeric_limits<float>::quiet_NaN());
    dsp::Convert(signal, block.buffer);
    outputs_[quantity].Put(block.block_time_s, block.buffer);
  });
}

void MainDialog::MeasureAll(std::span<Job> jobs) {
  // Only a meter of one channel publishes its signals, and only a guard needs the upper parts of the bands.
  if (jobs.size() == 1 || settings().threshold_control) return MultiMeter::MeasureAll(jobs);
  for (Job& job : jobs) batch_.Add(job.engine, job.block.buffer, job.block.result, job.reading);
  batch_.Run();
}

std::vector<float> MainDialog::ValuesForHost(const Reading& reading, const Settings& settings) const {
  const PerQuantity<float> values = ValuesOf(reading, settings.value_kind);
  return {values.begin(), values.end()};
}

void MainDialog::ShowReading(const Reading& reading) {
  reading_ = reading;
  ShowValues();
  measurements::ShowReadResult(*this, reading.read_result);
  if (settings().threshold_control) CheckThresholds(reading);
}

void MainDialog::ClearReading() {
  reading_.reset();
  for (const Quantity quantity : {kAcceleration, kVelocity, kDisplacement}) {
    protection_->SetLamp(quantity, settings().threshold_control ? Verdict::kResting : Verdict::kOff);
  }
  ShowValues();
}

void MainDialog::ConnectPin() {
  const Settings& wanted = settings();
  const bool drives = wanted.dry_contact && wanted.digital_output && contact_.CanDrivePins();
  contact_.Connect(drives ? std::optional<Pin>({wanted.output_serial, wanted.output_bit}) : std::nullopt);
}

void MainDialog::ConnectOutputs(int count) {
  Reconnect({.virtual_channels = count});
  outputs_.clear();
  for (int i = 0; i < count; ++i) outputs_.emplace_back(port(), i);
}

void MainDialog::DescribeOutputs() {
  const frame::ChannelInfo& channel = record().channel;
  const auto kinds = vibgauge::DescribeOutputs(channel, kBands[settings().band].LimitedTo(channel.rate_hz));
  for (std::size_t i = 0; i < outputs_.size(); ++i) outputs_[i].DescribeAsResultOf(channel, kinds[i]);
}

void MainDialog::CheckThresholds(const Reading& reading) {
  bool alarm = false;
  for (const Quantity quantity : {kAcceleration, kVelocity, kDisplacement}) {
    const Verdict verdict = Judge(reading, quantity, settings());
    protection_->SetLamp(quantity, verdict);
    alarm |= verdict == Verdict::kExceeded;
  }
  // What a record shows is over, also in what other programs make of it.
  if (!alarm || contact_.IsClosed() || channels().IsRecord()) return;
  PressEmergencyKey();
  contact_.Close(std::chrono::seconds(settings().hold_seconds));
}

/// On a thread of its own, as the X server may be slow to answer.
void MainDialog::PressEmergencyKey() {
  const bool is_pressing = key_press_.valid() && key_press_.wait_for(0s) != std::future_status::ready;
  if (!is_pressing) key_press_ = std::async(std::launch::async, platform::SendControlSpace);
}

}  // namespace qelora::vibgauge
