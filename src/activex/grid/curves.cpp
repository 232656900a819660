#include "activex/grid/curves.h"

#include <algorithm>
#include <numeric>
#include "activex/chart/load_values.h"

namespace qelora::grid {
namespace {

constexpr int kInitialPoints = 100;

}  // namespace

Curves::Curves() {
  Reshape(kInitialPoints, 1);
  styles_[0].shown = true;
}

void Curves::Reshape(int size, int count) {
  size_ = std::clamp(size, 1, kMaxPoints);
  count_ = std::clamp(count, 1, kMaxCurves);
  samples_ = std::vector<float>(size_ * count_);

  const int kept = std::min<int>(size_, coordinates_.size());
  coordinates_.resize(size_);
  coordinates_.shrink_to_fit();
  std::iota(coordinates_.begin() + kept, coordinates_.end(), static_cast<float>(kept));
}

void Curves::Load(int curve, std::span<const float> values) {
  chart::LoadSamples(values, std::span(samples_).subspan(curve * size_, size_));
}

void Curves::LoadCoordinates(std::span<const float> values) {
  chart::LoadValues<float>(values, coordinates_);
}

void Curves::ResetCoordinates() {
  std::iota(coordinates_.begin(), coordinates_.end(), 0.0f);
}

std::span<const float> Curves::Samples(int curve) const {
  return std::span(samples_).subspan(curve * size_, size_);
}

std::vector<int> Curves::Shown() const {
  std::vector<int> shown;
  for (int curve = 0; curve < count_; ++curve) {
    if (styles_[curve].shown) shown.push_back(curve);
  }
  return shown;
}

}  // namespace qelora::grid
