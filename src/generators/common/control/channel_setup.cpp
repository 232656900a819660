#include "generators/common/control/channel_setup.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

#include "generators/common/control/motion.h"
#include "server/dataport/dataport.h"

namespace qelora::shaker {
namespace {

constexpr std::array<Color, kMostChannelRows> kRowColors{
    0x00009C, 0x008000, 0xFF0000, 0x8F0097, 0xAAA200, 0x5E5EFF, 0x32FA32, 0xFF8080, 0xFF80FF, 0x0084FB,
    0x62CE00, 0xCD9630, 0xF009CD, 0x45777C, 0xC4C4C4, 0x808080, 0x0000FF, 0x0020E0, 0x0040C0, 0x0060A0,
    0x206080, 0x208080, 0x40A060, 0x40C060, 0x40E040, 0x40E020, 0x20FF00, 0x40E000, 0x60C000, 0x60C020,
    0x80A020, 0xA0A020, 0xA0A040, 0xC08040, 0xE06040, 0xE06020, 0xFF4020, 0xFF2020, 0xFF2000, 0xFF0000};

template <typename Code>
Code CodeOrZero(int number, Code last) {
  return Code{number >= 0 && number <= static_cast<int>(last) ? number : 0};
}

void KeepFirstControl(std::vector<CHANNELINFO>& rows) {
  bool has_control = false;
  for (CHANNELINFO& row : rows) {
    if (row.role == Role::kControl && std::exchange(has_control, true)) row.role = Role::kMeasuring;
  }
}

}  // namespace

JournalEntry OverloadOf(const CHANNELINFO& sensor) {
  return {"Перегрузка измерительного канала " + sensor.name, kRefusalColor};
}

ProbedSensors ProbeSensors(Port& port, const std::vector<CHANNELINFO>& rows, double end_s) {
  ProbedSensors probed;
  for (const CHANNELINFO& row : rows) {
    if (!row.IsSensor()) continue;
    const ReadResult result = port.Probe(row.id, end_s);
    probed.read = std::min(probed.read, result);
    if (result == ReadResult::kClipped && row.GuardsShaker() && !probed.overload) probed.overload = OverloadOf(row);
  }
  return probed;
}

Color RowColor(std::size_t row) {
  return kRowColors[row % kRowColors.size()];
}

int ModuleType(ChannelId id) {
  return id >> 8 & 0xFF;
}

int ModuleSerial(ChannelId id) {
  return id >> 16 & 0xFFFF;
}

bool IsSupportedModule(int type) {
  constexpr std::array kTypes{1, 14, 15, 101, 114, 115};
  return std::ranges::count(kTypes, type) > 0;
}

std::vector<CHANNELINFO> ListSensors(const dataport::CDataportCtrl& port) {
  return port.ReadList([&] {
    std::map<std::tuple<int, int, int>, CHANNELINFO> by_place;
    for (int channel = 0; channel < port.QuanChan(); ++channel) {
      const int type = port.TypeAdc(channel);
      const int input = port.NumPhChan(channel);
      const QString unit = port.Conversion(channel);
      const std::optional<int> id = port.ChannelId(channel);
      if (!id || !IsSupportedModule(type) || input < 0) continue;
      if (!IsAccelerationUnit(unit)) continue;
      by_place[{type, port.NumDSP(channel), input}] = {.id = *id,
                                                       .name = port.Commentary(channel),
                                                       .unit = unit,
                                                       .input = input,
                                                       .sensitivity = port.Sense(channel)};
    }
    std::vector<CHANNELINFO> sensors;
    for (const auto& [place, sensor] : by_place) sensors.push_back(sensor);
    return sensors;
  });
}

void ChannelSetup::SetSensors(std::vector<CHANNELINFO> sensors) {
  sensors_ = std::move(sensors);
  for (const CHANNELINFO& sensor : sensors_) names_[sensor.id] = sensor.name;
}

std::vector<CHANNELINFO> ChannelSetup::TestRows() const {
  std::vector<CHANNELINFO> rows = RowsWith(applied_);
  if (applied_.strategy == Strategy::kSingle) KeepFirstControl(rows);
  if (std::ranges::count(rows, Role::kControl, &CHANNELINFO::role) > 1) {
    rows.push_back({.name = "Общий контрольный", .unit = "g", .role = Role::kCommonControl});
  }
  return rows;
}

std::vector<CHANNELINFO> ChannelSetup::MissingRows() const {
  std::vector<CHANNELINFO> missing;
  for (const auto& [id, choice] : applied_.choices) {
    if (choice.role == Role::kOff || IsThere(id)) continue;
    missing.push_back({.id = id, .name = NameOf(id), .role = choice.role, .method = choice.method});
  }
  return missing;
}

QStringList ChannelSetup::MissingControls() const {
  const bool one_is_enough = applied_.strategy == Strategy::kSingle;
  if (one_is_enough && std::ranges::count(TestRows(), Role::kControl, &CHANNELINFO::role) > 0) return {};
  QStringList names;
  for (const CHANNELINFO& row : MissingRows()) {
    if (row.role == Role::kControl) names << row.name;
  }
  return names;
}

QString ChannelSetup::NameOf(ChannelId id) const {
  const auto name = names_.find(id);
  return name == names_.end() ? QString("%1 прибора № %2").arg((id & 0xFF) + 1).arg(id >> 16 & 0xFFFF) : name->second;
}

void ChannelSetup::Apply() {
  std::erase_if(working_.choices,
                [this](const auto& row) { return row.second.role == Role::kControl && !IsThere(row.first); });
  applied_ = working_;
}

void ChannelSetup::Revert() {
  working_ = applied_;
  SetStrategy(working_.strategy);
}

bool ChannelSetup::HasEdits() const {
  ChannelSetup reverted = *this;
  reverted.Revert();
  return WorkingRows() != reverted.WorkingRows() || WorkingStrategy() != reverted.WorkingStrategy();
}

void ChannelSetup::SetRole(ChannelId id, Role role) {
  if (role == Role::kControl && working_.strategy == Strategy::kSingle) {
    for (auto& [other, choice] : working_.choices) {
      if (choice.role == Role::kControl) choice.role = Role::kOff;
    }
  }
  working_.choices[id].role = role;
}

void ChannelSetup::SetStrategy(Strategy strategy) {
  working_.strategy = strategy;
  if (strategy != Strategy::kSingle) return;
  std::vector<CHANNELINFO> rows = WorkingRows();
  KeepFirstControl(rows);
  for (const CHANNELINFO& row : rows) working_.choices[row.id].role = row.role;
}

void ChannelSetup::LoadChannel(ChannelId id, int role, int method) {
  if (id < 0 && !IsSupportedModule(ModuleType(id))) {
    if (sensors_.empty()) return;
    id = sensors_.front().id;
  }
  working_.choices[id] = {CodeOrZero(role, Role::kControl), CodeOrZero(method, Method::kSelective)};
}

bool ChannelSetup::IsThere(ChannelId id) const {
  return std::ranges::count(sensors_, id, &CHANNELINFO::id) > 0;
}

void ChannelSetup::LoadStrategy(int strategy) {
  working_.strategy = applied_.strategy = CodeOrZero(strategy, Strategy::kMaximum);
}

std::vector<CHANNELINFO> ChannelSetup::RowsWith(const Setup& setup) const {
  std::vector<CHANNELINFO> rows = sensors_;
  for (std::size_t index = 0; index < rows.size(); ++index) {
    CHANNELINFO& row = rows[index];
    const auto choice = setup.choices.find(row.id);
    if (choice != setup.choices.end())
      std::tie(row.role, row.method) = std::tie(choice->second.role, choice->second.method);
    row.color = RowColor(index);
  }
  return rows;
}

}  // namespace qelora::shaker
