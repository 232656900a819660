#include <QDir>
#include <cmath>
#include <iostream>
#include <span>
#include <vector>

#include "analysis/bands/kernels/filter_file.h"
#include "platform/files.h"

namespace qelora::analysis {
namespace {

constexpr double kOctaveCentresHz[] = {1250, 2500, 5000, 1000, 2000, 4000, 8000, 1600, 3150, 6300};
/// At 250 kHz pair 6 opens a decade instead of closing one.
constexpr double kFastOctaveCentresHz[] = {1250, 2500, 5000, 1000, 2000, 4000, 800, 1600, 3150, 6300};

std::vector<double> ThirdOctaveCentres() {
  std::vector<double> centres_hz;
  for (int pair = 0; pair <= 12; ++pair) centres_hz.push_back(1000 * std::pow(10, (pair - 2) / 10.0));
  return centres_hz;
}

bool Write(const QString& path, std::span<const double> centres_hz, int bands_per_octave) {
  std::vector<KernelPair> pairs;
  for (const double centre_hz : centres_hz) {
    pairs.push_back(BuildBandKernel(centre_hz, BandKernelLength(centre_hz, bands_per_octave)));
  }
  if (platform::ReplaceFile(path, EncodeFilterFile(pairs))) return true;
  std::cerr << "cannot write " << path.toStdString() << '\n';
  return false;
}

bool WriteAll(const QDir& folder) {
  return folder.mkpath(".") && Write(folder.filePath(kOctaveFile), kOctaveCentresHz, 1) &&
         Write(folder.filePath(kFastOctaveFile), kFastOctaveCentresHz, 1) &&
         Write(folder.filePath(kThirdOctaveFile), ThirdOctaveCentres(), 3) &&
         Write(folder.filePath(kFastThirdOctaveFile), ThirdOctaveCentres(), 3);
}

}  // namespace
}  // namespace qelora::analysis

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: make_filters FOLDER\n";
    return 2;
  }
  return qelora::analysis::WriteAll(QDir(QFile::decodeName(argv[1]))) ? 0 : 1;
}
