#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "analysis/tfspectrum/geometry.h"
#include "analysis/tfspectrum/kernel.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::tfspectrum {

struct TransformName {
  const char16_t* code;
  const char* text;
};
/// In the order of `Transform`.
inline constexpr std::array<TransformName, 3> kTransformNames{
    {{u"WVT", "Wigner-Ville"}, {u"PWVT", "Pseudo Wigner-Ville"}, {u"RID", "Reduced Interference"}}};

/// The block that is saved and exchanged with the launcher panel.
struct Settings {
  frame::Utf16Header header = {};
  /// How much time the spectrogram holds.
  std::int32_t history_s = 20;
  double centre_hz = 200;
  /// To either side of the centre.
  double band_hz = 10;
  double spare = 0.1;  ///< Only carried along.
  char16_t transform_code[20] = u"WVT";
  std::int32_t channel = 0;
  std::uint8_t heterodyne_window = 0;
  double trace_interval_s = 1;
  /// An index of `kResolutions`.
  std::int32_t resolution = 0;
  /// Files of earlier versions hold 0.
  std::int32_t channel_id = 0;

  /// An unknown code is the Wigner-Ville distribution.
  Transform ChosenTransform() const;
  void Choose(Transform transform);
  Geometry GeometryIn(const frame::ChannelList& channels) const;
};
static_assert(sizeof(Settings) == 696);
static_assert(offsetof(Settings, history_s) == 604 && offsetof(Settings, transform_code) == 632);
static_assert(offsetof(Settings, heterodyne_window) == 676 && offsetof(Settings, resolution) == 688 &&
              offsetof(Settings, channel_id) == 692);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "tfspectrum",
    .title = "Спектр со сверхразрешением",
    .identity = "Keenspec",
    .settings = {.file_pattern = "Keenspec%02d.cfg", .channels = kChannelFields},
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds.
void Validate(Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::tfspectrum
