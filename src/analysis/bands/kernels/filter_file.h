#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <optional>
#include <span>
#include <vector>

#include "analysis/bands/kernels/kernel.h"

/// The .flt files; see docs/formats/filter-files.md.
namespace qelora::analysis {

inline constexpr char kOctaveFile[] = "ocf.flt";
inline constexpr char kThirdOctaveFile[] = "trf.flt";
// For a channel of 250 kHz.
inline constexpr char kFastOctaveFile[] = "ocf100.flt";
inline constexpr char kFastThirdOctaveFile[] = "trf100.flt";

QByteArray EncodeFilterFile(std::span<const KernelPair> pairs);

/// Empty when a count is out of range, the data end early, or a kernel is not wholly inside the coefficients.
std::optional<std::vector<KernelPair>> DecodeFilterFile(QByteArrayView bytes);

}  // namespace qelora::analysis
