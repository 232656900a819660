#pragma once

#include <QStringList>
#include <span>

#include "analysis/windows/spectrum_info.h"
#include "frame/result_file.h"

/// The files that the child windows of narrowspec and octavespec save: see docs/formats/child-window-files.md.
/// Those of a spectrum with bands are octavespec's. The writers return false when the file could not be written.
namespace qelora::analysis {

enum class SpectrogramForm { kFlat, kRelief };

/// What runs along a section's X axis.
enum class SectionAxis { kFrequency, kTime };

frame::ResultDialog CurveDialog(const SpectrumInfo& info);
frame::ResultDialog SectionDialog(const SpectrumInfo& info, SectionAxis axis);
frame::ResultDialog SpectrogramDialog(const SpectrumInfo& info);

/// The eight comment lines of a .gru file.
QStringList SpectrogramComments(const SpectrumInfo& info, SpectrogramForm form);

[[nodiscard]] bool WriteSection(const QString& path, const SpectrumInfo& info, SectionAxis axis,
                                std::span<const float> levels);
/// `levels` are those of `point`, the oldest first.
[[nodiscard]] bool WritePassThrough(const QString& path, const SpectrumInfo& info, int point,
                                    std::span<const float> levels);
[[nodiscard]] bool WriteCepstrum(const QString& path, const SpectrumInfo& info, std::span<const float> levels);

/// Seconds between the points of the cepstrum.
inline double CepstrumStep(const SpectrumInfo& info) {
  return 2 / info.rate_hz;
}

}  // namespace qelora::analysis
