#pragma once

#include <QByteArray>
#include <algorithm>
#include <cstdint>
#include <random>

namespace qelora::test {

/// The usual number of mutants, times QELORA_MUTATION_FACTOR.
inline int MutantCount(int usual) {
  return usual * std::max(qEnvironmentVariableIntValue("QELORA_MUTATION_FACTOR"), 1);
}

/// Damages a valid input, binary or text, in a few places. One seed always gives the same mutants.
class Mutator {
 public:
  explicit Mutator(std::uint32_t seed) : random_(seed) {}

  QByteArray Mutate(QByteArray bytes);

 private:
  /// 0 to `count` - 1.
  qsizetype Below(qsizetype count) { return static_cast<qsizetype>(random_() % count); }

  template <typename Values>
  auto OneOf(const Values& values) {
    return values[Below(std::ssize(values))];
  }

  void DamageOnce(QByteArray& bytes);

  std::mt19937 random_;
};

}  // namespace qelora::test
