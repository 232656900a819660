#pragma once

#include <QDateTime>
#include <span>
#include <vector>

namespace qelora::shaker {

/// The means of one second of a test.
struct RecordedSecond {
  float time_s = 0;
  QDateTime date = {};
  float frequency_hz = 0;
  std::vector<float> levels_g = {};  ///< By row of the test.
};

/// The history that the recorder shows, column by column. When it is full, it takes no more.
class Recording {
 public:
  static constexpr std::size_t kMostPoints = 500'000;

  void Add(const RecordedSecond& second);
  void DropLast();

  std::size_t Count() const { return time_s_.size(); }
  std::span<const float> Time() const { return time_s_; }
  /// OLE dates.
  std::span<const double> Date() const { return dates_; }
  std::span<const float> Frequency() const { return frequency_hz_; }
  /// Empty for a row that the test does not have.
  std::span<const float> Level(std::size_t row) const;

 private:
  std::vector<float> time_s_;
  std::vector<double> dates_;
  std::vector<float> frequency_hz_;
  std::vector<std::vector<float>> levels_g_;
};

}  // namespace qelora::shaker
