#include "analysis/common/frequency_curve.h"

#include <gmock/gmock.h>

#include <QFile>

#include "support/home.h"

namespace qelora::analysis {
namespace {

using testing::FloatNear;
using testing::Pointwise;

QString ReadOnlyFile(const QString& name, const QByteArray& text) {
  const QString path = test::WriteFile(test::ScratchPath(name), text);
  QFile::setPermissions(path, QFile::ReadOwner);
  return path;
}

auto Near(const std::vector<float>& values) {
  return Pointwise(FloatNear(1e-3), values);
}

TEST(NormFile, RisesFromZeroAndHoldsItsLastLevel) {
  const auto norm = ReadNormFile(ReadOnlyFile("a.nrm",
                                              "\xEF\xBB\xBF"
                                              "10\t20\r\n1000 60\r\n5000"));
  ASSERT_TRUE(norm);
  EXPECT_THAT(SampleCurve(*norm, std::vector<double>{0, 5, 10, 505, 9000}), Near({0, 10, 20, 40, 60}));
  EXPECT_THAT(SampleCurve(*norm, std::vector<double>{100}, FrequencyAxis::kLogarithmic), Near({40}));

  EXPECT_FALSE(ReadNormFile(ReadOnlyFile("b.nrm", "no numbers")));
  EXPECT_FALSE(ReadNormFile(test::ScratchPath("missing.nrm")));
}

TEST(CorrectionFile, GivesPowerFactors) {
  using enum Correction::Straight;
  const struct {
    const char* text;
    Correction::Straight straight;
    std::vector<float> factors;
  } cases[] = {
      {"Файл поправки\nдатчик 7\nГц\t дБ\n0 6\n200 6\n", kFactor, {3.981, 3.981, 3.981}},
      {"Файл поправки\nГц\t дБ\n200 20\n", kFactor, {1, 30.25, 100}},
      {"Файл поправки\nГц\tдБ\n200 20\n", kDecibels, {1, 10, 100}},
      {"Файл поправки\nГц\tраз\n0 -5\n200 3\n", kFactor, {1, 4, 9}},
      {"Файл поправки\nГц\tраз\n200 3\n", kDecibels, {1, 4, 9}},
      {"Файл поправки\n0 6\n200 6\n", kFactor, {1, 1, 1}},
      {"Другой файл\nГц\t дБ\n0 6\n", kDecibels, {1, 1, 1}},
  };
  for (int number = 0; const auto& [text, straight, factors] : cases) {
    const Correction correction = ReadCorrectionFile(ReadOnlyFile(QString::number(number++), text));
    EXPECT_THAT(correction.PowerFactors(std::vector<double>{0, 100, 200}, straight), Near(factors)) << text;
  }
}

}  // namespace
}  // namespace qelora::analysis
