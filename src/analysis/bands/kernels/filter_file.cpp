#include "analysis/bands/kernels/filter_file.h"

#include <QtEndian>
#include <cstdint>

namespace qelora::analysis {
namespace {

constexpr int kMostKernels = 816;
/// The rings of the slow decades deliver little more in one block.
constexpr int kLongestKernel = 4000;
/// Counts, offsets, lengths and coefficients are all this wide.
constexpr qsizetype kWordBytes = 4;
constexpr qsizetype kHeaderWords = 2;

template <typename Word>
void Append(QByteArray& bytes, const std::vector<Word>& words) {
  const qsizetype start = bytes.size();
  bytes.resize(start + std::ssize(words) * kWordBytes);
  qToLittleEndian<Word>(words.data(), std::ssize(words), bytes.data() + start);
}

}  // namespace

QByteArray EncodeFilterFile(std::span<const KernelPair> pairs) {
  std::vector<std::int32_t> offsets;
  std::vector<std::int32_t> lengths;
  std::vector<float> coefficients;
  for (const KernelPair& pair : pairs) {
    for (const std::vector<float>* kernel : {&pair.in_phase, &pair.quadrature}) {
      offsets.push_back(static_cast<std::int32_t>(coefficients.size()));
      lengths.push_back(static_cast<std::int32_t>(kernel->size()));
      coefficients.insert(coefficients.end(), kernel->begin(), kernel->end());
    }
  }
  QByteArray bytes;
  Append(bytes, std::vector{static_cast<std::int32_t>(offsets.size()), static_cast<std::int32_t>(coefficients.size())});
  Append(bytes, offsets);
  Append(bytes, lengths);
  Append(bytes, coefficients);
  return bytes;
}

std::optional<std::vector<KernelPair>> DecodeFilterFile(QByteArrayView bytes) {
  const qsizetype words = bytes.size() / kWordBytes;
  const auto address = [&](qsizetype word) { return bytes.data() + word * kWordBytes; };
  const auto number = [&](qsizetype word) -> qsizetype { return qFromLittleEndian<std::int32_t>(address(word)); };
  if (words < kHeaderWords) return std::nullopt;
  const qsizetype count = number(0);
  const qsizetype total = number(1);
  const qsizetype first_coefficient = kHeaderWords + 2 * count;
  if (count < 0 || count > kMostKernels || total < 0 || first_coefficient + total > words) return std::nullopt;

  std::vector<KernelPair> pairs(count / 2);
  for (qsizetype i = 0; i < 2 * std::ssize(pairs); ++i) {
    const qsizetype offset = number(kHeaderWords + i);
    const qsizetype length = number(kHeaderWords + count + i);
    if (offset < 0 || length < 0 || length > kLongestKernel || offset + length > total) return std::nullopt;
    std::vector<float>& kernel = i % 2 == 0 ? pairs[i / 2].in_phase : pairs[i / 2].quadrature;
    kernel.resize(length);
    if (length > 0) qFromLittleEndian<float>(address(first_coefficient + offset), length, kernel.data());
  }
  return pairs;
}

}  // namespace qelora::analysis
