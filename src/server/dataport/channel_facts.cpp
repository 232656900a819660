#include <cmath>

#include "platform/text.h"
#include "server/dataport/channel_view.h"
#include "server/dataport/parts.h"

namespace qelora::dataport {
namespace {

constexpr float kUnsetLevel = 100;
constexpr float kUnknownStep = 0.001f;
constexpr float kMostStepsInFullScale = 1e6f;
constexpr int kDacMark = 100;  ///< Sets a DAC channel's type code and input number apart.

/// `fact` of the channel, or the code of the test that it fails.
template <typename Fact>
auto FactOrCode(const Connection& connection, int channel, Fact fact) {
  using Value = decltype(fact(std::declval<ChannelView>()));
  const int code = connection.CheckChannel(channel);
  return code == Code::kOk ? fact(ChannelView(connection.info(), channel)) : static_cast<Value>(code);
}

template <typename Value, typename Fact>
Value FactOr(const Connection& connection, int channel, Value fallback, Fact fact) {
  if (connection.CheckChannel(channel) != Code::kOk) return fallback;
  return static_cast<Value>(fact(ChannelView(connection.info(), channel)));
}

/// A fact that only the inputs and outputs of modules have.
template <typename Fact>
int ModuleFact(const Connection& connection, int channel, Fact fact) {
  return FactOrCode(connection, channel, [&](ChannelView view) -> int {
    const bool is_dac = view.Is(ChannelKind::kDac);
    if (!is_dac && !view.Is(ChannelKind::kAdc)) return InfoCode::kNotModuleChannel;
    return fact(view, is_dac);
  });
}

/// A fact of the rings of decades 0 to 3.
template <typename Fact>
int RingFact(const Connection& connection, int channel, int decade, Fact fact) {
  return FactOrCode(connection, channel, [&](ChannelView) -> int {
    if (decade < 0) return InfoCode::kDecadeNegative;
    if (decade >= server::kDecades - 1) return InfoCode::kDecadeTooLarge;
    return fact(connection.info().PhysChan[channel]);
  });
}

float FullScale(ChannelView view) {
  return static_cast<float>(view.entry().MaxLevel * (view.IsLive() ? view.entry().Gain : 1));
}

float LevelOrUnset(float level) {
  return level == 0 ? kUnsetLevel : std::abs(level);
}

/// Told by the list alone: a record's channels come to it some time after the player's request, and leave it before the
/// server is back on live data.
int Identity(server::ServerInfoS& info, int channel) {
  const ChannelView view(info, channel);
  const int first_output = info.adc_channel_count;
  const bool is_output = channel >= first_output && channel < first_output + info.dac_channel_count;
  return is_output && view.Is(ChannelKind::kGone) ? 0 : view.entry().ChanId;
}

template <typename Predicate>
std::optional<int> FindChannel(const Connection& connection, Predicate matches) {
  if (connection.Check() != Code::kOk) return std::nullopt;
  for (int channel = 0; channel < connection.ChannelCount(); ++channel) {
    if (matches(channel)) return channel;
  }
  return std::nullopt;
}

}  // namespace

void CDataportCtrl::CallWhileSettled(const std::function<void()>& read) const {
  if (parts_->connection.Check() != Code::kOk) return read();
  parts_->connection.state().ReadSettled([&] {
    read();
    return 0;
  });
}

int CDataportCtrl::QuanChan() const {
  const int code = parts_->connection.Check();
  return code == Code::kOk ? parts_->connection.ChannelCount() : code;
}

float CDataportCtrl::Frequency(int channel) const {
  const Connection& connection = parts_->connection;
  const server::ServerInfoS& info = connection.info();
  if (connection.Check() != Code::kOk) return server::kFallbackRateHz;
  if (info.DemoMode == 1) return server::kDemoRateHz;
  if (!connection.IsListed(channel)) return server::kFallbackRateHz;
  connection.NoteActivity();
  return server::ChannelRateHz(info, channel);
}

QString CDataportCtrl::Commentary(int channel) const {
  return FactOr(parts_->connection, channel, QString(),
                [](ChannelView view) { return platform::ReadField(view.parameters().Commentary); });
}

QString CDataportCtrl::Conversion(int channel) const {
  return FactOr(parts_->connection, channel, QString(), [](ChannelView view) {
    return platform::ReadField(view.IsPlayed() ? view.file().unit : view.parameters().Unit);
  });
}

QString CDataportCtrl::AFCH(int channel) const {
  return FactOr(parts_->connection, channel, QString(), [](ChannelView view) {
    return view.IsPlayed() ? platform::ReadPathField(view.file().afch)
                           : platform::ReadPathField(view.parameters().AFCH);
  });
}

float CDataportCtrl::MaxLevel(int channel) const {
  return FactOrCode(parts_->connection, channel, [](ChannelView view) { return LevelOrUnset(FullScale(view)); });
}

float CDataportCtrl::MinLevel(int channel) const {
  return FactOrCode(parts_->connection, channel, [](ChannelView view) {
    float step = view.entry().Gain;
    const float full_scale = LevelOrUnset(FullScale(view));
    // A converter's noise hides the finest steps. What a publisher declares holds, also where it was recorded. When
    // that is no step at all, a converter's stands in.
    const bool is_input = view.IsLive() || (view.IsPlayed() && view.file().device_type != InfoCode::kNotModuleChannel);
    if ((is_input || step == 0) && full_scale / step > kMostStepsInFullScale) step = full_scale / kMostStepsInFullScale;
    return std::isfinite(step) ? LevelOrUnset(step) : kUnknownStep;
  });
}

float CDataportCtrl::Reference(int channel) const {
  return FactOrCode(parts_->connection, channel, [](ChannelView view) {
    return view.IsPlayed() ? view.file().reference : static_cast<float>(view.parameters().Reference);
  });
}

float CDataportCtrl::CurLevel(int channel) const {
  return FactOrCode(parts_->connection, channel, [&](ChannelView view) {
    parts_->connection.NoteActivity();
    return IsAway(channel) ? 0 : static_cast<float>(view.entry().CurLevel);
  });
}

float CDataportCtrl::Sense(int channel) const {
  return FactOr(parts_->connection, channel, static_cast<float>(server::kDefaultSense),
                [](ChannelView view) { return view.IsPlayed() ? view.file().sense : view.parameters().Sense; });
}

float CDataportCtrl::GetAmplify(int channel) const {
  return FactOr(parts_->connection, channel, 1.0f,
                [](ChannelView view) { return view.IsPlayed() ? view.file().amplify : view.parameters().Amplify; });
}

float CDataportCtrl::ShifLevel(int channel) const {
  return FactOrCode(parts_->connection, channel,
                    [](ChannelView view) { return static_cast<float>(view.parameters().Shift); });
}

int CDataportCtrl::PrusEna(int channel) const {
  return FactOrCode(parts_->connection, channel, [](ChannelView view) { return view.parameters().Preamplifier; });
}

int CDataportCtrl::GetStatus(int channel) const {
  return FactOrCode(parts_->connection, channel, [](ChannelView view) {
    return static_cast<int>(view.entry().Kind) % static_cast<int>(ChannelKind::kFirstCustom);
  });
}

std::optional<ChannelKind> CDataportCtrl::Kind(int channel) const {
  const int status = GetStatus(channel);
  return status >= 0 ? std::optional(static_cast<ChannelKind>(status)) : std::nullopt;
}

bool CDataportCtrl::IsPlayed(int channel) const {
  return FactOr(parts_->connection, channel, false, [](ChannelView view) { return view.IsPlayed(); });
}

bool CDataportCtrl::IsAway(int channel) const {
  return server::IsAway(Kind(channel).value_or(ChannelKind::kGone));
}

bool CDataportCtrl::IsInService(int channel) const {
  return !IsAway(channel) && Kind(channel) != ChannelKind::kOtherPublished;
}

bool CDataportCtrl::IsValueless(int channel) const {
  return server::IsPublished(Kind(channel).value_or(ChannelKind::kGone)) &&
         parts_->connection.state().ledger().valueless_s[channel] > server::kLongestValuelessS;
}

int CDataportCtrl::IdChan(int channel, int* id) const {
  return FactOrCode(parts_->connection, channel, [&](ChannelView) -> int {
    parts_->connection.NoteActivity();
    if (id) *id = Identity(PointAllInfo(), channel);
    return Code::kOk;
  });
}

std::optional<int> CDataportCtrl::ChannelId(int channel) const {
  int id = 0;
  return IdChan(channel, &id) == Code::kOk ? std::optional(id) : std::nullopt;
}

std::optional<int> CDataportCtrl::FindChannelById(int id) const {
  return FindChannel(parts_->connection, [&](int channel) { return Identity(PointAllInfo(), channel) == id; });
}

std::optional<ChannelRef> CDataportCtrl::Ref(int channel) const {
  return FactOr(parts_->connection, channel, std::optional<ChannelRef>(), [&](ChannelView) {
    const server::ClientLedger& ledger = parts_->connection.state().ledger();
    return ChannelRef{Identity(PointAllInfo(), channel), ledger.channel_numbers[channel], ledger.last_channel_number};
  });
}

std::optional<int> CDataportCtrl::Locate(const ChannelRef& chosen) const {
  return ReadList([&] {
    const auto ref_of = [this](int channel) { return Ref(channel).value_or(ChannelRef{}); };
    return dataport::Locate(chosen, QuanChan(), ref_of, Departures());
  });
}

std::vector<Departure> CDataportCtrl::Departures() const {
  std::vector<Departure> departures;
  for (const auto& [number, newest] : parts_->connection.state().ledger().departures) {
    if (number != 0) departures.push_back({number, newest});
  }
  return departures;
}

std::optional<int> CDataportCtrl::FindChannelByName(const QString& name) const {
  return FindChannel(parts_->connection, [&](int channel) {
    return platform::ReadField(ChannelView(PointAllInfo(), channel).parameters().Commentary) == name;
  });
}

int CDataportCtrl::TypeAdc(int channel) const {
  return ModuleFact(parts_->connection, channel, [](ChannelView view, bool is_dac) {
    return is_dac ? view.dac_module().Type + kDacMark : view.adc_module().Type;
  });
}

int CDataportCtrl::NumDSP(int channel) const {
  return ModuleFact(parts_->connection, channel,
                    [](ChannelView view, bool is_dac) { return (is_dac ? view.dac_module() : view.adc_module()).Dsp; });
}

int CDataportCtrl::NumPhChan(int channel) const {
  return ModuleFact(parts_->connection, channel,
                    [](ChannelView view, bool is_dac) { return is_dac ? kDacMark : view.entry().SubChannel; });
}

int CDataportCtrl::NumModule(int channel) const {
  return ModuleFact(parts_->connection, channel, [](ChannelView view, bool) { return view.entry().ModuleIndex; });
}

int CDataportCtrl::WorkChanADC(int channel) const {
  return ModuleFact(parts_->connection, channel,
                    [](ChannelView view, bool) { return view.adc_module().Info.adc_channel_count; });
}

int CDataportCtrl::QuanDSP() const {
  return PointAllInfo().adc_module_count;
}

int CDataportCtrl::QuanPhChan(int module) const {
  if (module < 0) return ModuleCode::kIndexNegative;
  if (module >= server::kMaxModules) return ModuleCode::kBeyondTable;
  if (module >= QuanDSP()) return ModuleCode::kNoSuchModule;
  return PointAllInfo().Module[module].Info.adc_channels;
}

int CDataportCtrl::BufferSize() const {
  return DecadeBufferSize(0);
}

int CDataportCtrl::DecadeBufferSize(int decade) const {
  if (const int code = parts_->connection.Check(); code != Code::kOk) return code;
  if (decade < 0) return Code::kIndexNegative;
  return decade < server::kDecades ? server::kRingSizes[decade] : Code::kIndexTooLarge;
}

int CDataportCtrl::NullPointer(int channel, int decade) const {
  return RingFact(parts_->connection, channel, decade, [&](const auto& rings) { return rings.RingOffset[decade]; });
}

int CDataportCtrl::Pointer(int channel, int decade) const {
  return RingFact(parts_->connection, channel, decade,
                  [&](const auto& rings) { return rings.PointFile[decade].Load(); });
}

}  // namespace qelora::dataport
