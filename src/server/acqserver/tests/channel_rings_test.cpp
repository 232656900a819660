#include "server/acqserver/rings/channel_rings.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "platform/bytes.h"
#include "server/acqserver/rings/decade_filter.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::acqserver {
namespace {

class Rings : public testing::Test {
 protected:
  Rings() { rings_.Attach(entry_, descriptor_); }

  float& At(int decade, std::int64_t count) {
    return mapping_.As<float>()[descriptor_.RingOffset[decade] + RingPosition(count, descriptor_.RingSize[decade])];
  }

  /// What a publisher does: NaN from `gap_from`, then a constant from `first` to `end`.
  void Publish(std::int64_t gap_from, std::int64_t first, std::int64_t end, float value) {
    for (std::int64_t n = std::max(gap_from, end - kRingSizes[0]); n < end; ++n) At(0, n) = n < first ? NAN : value;
    descriptor_.WrittenCount = first;
    descriptor_.AddedCount = static_cast<std::int32_t>(end - first);
    rings_.TakePublished();
    EXPECT_EQ(descriptor_.WrittenCount, end);
    EXPECT_EQ(descriptor_.AddedCount, 0);
  }

  platform::NamedMapping mapping_ =
      *platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  ChanEntryS entry_{};
  PhysChanS descriptor_{};
  ChannelRings rings_{mapping_, 2};
};

TEST(DecadeFilter, IsFlatInThePassBandAndDeepInTheStopBand) {
  QStringList taps;
  for (const float tap : kDecadeFilter) taps << QString::number(tap, 'g', 9);
  const auto figures = test::PythonNumbers(R"(
import sys, numpy as np
db = 20 * np.log10(abs(np.fft.rfft(np.array(sys.argv[1:], float), 20000)))
print(abs(db[0]), abs(db[:701]).max(), db[1200:].max()))",
                                           taps);
  EXPECT_THAT(figures, testing::ElementsAre(testing::Lt(1e-5), testing::Lt(0.1), testing::Lt(-86)));
}

TEST_F(Rings, EveryDecadeEqualsNumpysCascadeHoweverTheSignalIsCut) {
  std::vector<float> signal(2'700'000);
  std::mt19937 random(1);
  float walk = 0;
  for (float& sample : signal) sample = walk = 0.9999f * walk + static_cast<float>(random() % 201) / 1e4f - 0.01f;

  std::span<const float> rest = signal;
  for (std::size_t size = 1; !rest.empty(); size = size * 7 % 600'011) {  // Some are longer than a ring.
    const auto block = rest.first(std::min(size, rest.size()));
    rings_.Append(block);
    EXPECT_EQ(descriptor_.WrittenCount, signal.size() - rest.size()) << "shown before the commit";
    rings_.Commit();
    rest = rest.subspan(block.size());
  }

  // The newest samples that a reader may ask for, over most of each ring.
  const QString path = test::WriteFile(test::ScratchPath("signal"), platform::BytesOf(signal).toByteArray());
  const auto expected = test::PythonNumbers(R"(
import sys, numpy as np, scipy.signal as s
h = s.remez(173, [0, 0.0365, 0.0595, 0.5], [1, 0], weight=[1, 100], fs=1)
x = np.fromfile(sys.argv[1], np.float32).astype(float)
for d, size in zip((1, 2, 3, 4), (45000, 18000, 2500, 250)):
    x = s.fftconvolve(x, h / h.sum(), 'valid')[::10]
    end = 2700000 // 10**d - 20
    print(*x[end - size:end]))",
                                            {path});
  auto value = expected.begin();
  for (const auto& [decade, size] : {std::pair{1, 45'000}, {2, 18'000}, {3, 2'500}, {4, 250}}) {
    const std::int64_t end = std::ssize(signal) / kDecadeFactors[decade] - kDecadeLagSamples;
    for (std::int64_t n = end - size; n < end; ++n) ASSERT_NEAR(At(decade, n), *value++, 2e-6) << decade << ' ' << n;
  }
  EXPECT_EQ(At(0, std::ssize(signal) - 1), signal.back());
  EXPECT_EQ(descriptor_.PointFile[0], 2'700'000 % 250'000);
}

TEST_F(Rings, TheFirstDecimatedSampleTakes184) {
  rings_.Append<float>(std::vector<float>(183, 1));
  rings_.Commit();
  EXPECT_EQ(descriptor_.PointFile[1], 0);
  rings_.Append<std::int16_t>(std::vector<std::int16_t>{1});
  rings_.Commit();
  EXPECT_EQ(descriptor_.PointFile[1], 1);
  EXPECT_EQ(descriptor_.PendingCount[0], 174);
  EXPECT_EQ(descriptor_.FilterPos[0], 10);
}

TEST_F(Rings, SamplesThatAreTakenBackDoNotPassForThoseOfTheLapBefore) {
  rings_.Append<float>(std::vector<float>(240'000, 1));
  rings_.Commit();
  rings_.Append<float>(std::vector<float>(20'000, 2));
  EXPECT_EQ(descriptor_.VirtWriteEnd, 260'000) << "readers must know that the oldest samples are gone";
  rings_.Retract();
  rings_.Commit();
  EXPECT_EQ(descriptor_.WrittenCount, 240'000);
  EXPECT_EQ(At(0, 9'999), 0);
  rings_.Append<float>(std::vector<float>(1'000, 3));
  EXPECT_EQ(descriptor_.VirtWriteEnd, 260'000) << "they stay gone when the channel goes on";

  rings_.Append<float>(std::vector<float>(59'000, 3));
  rings_.MoveTo(100'000);
  EXPECT_EQ(At(0, 49'999), 0);
  EXPECT_EQ(At(0, 50'000), 1);
}

TEST_F(Rings, DecimatedSamplesFollowAPublisherThatStartsLateSkipsAndGoesBack) {
  Publish(0, 1'000'003, 1'100'000, 1);
  for (const int decade : {1, 2, 3}) {
    EXPECT_TRUE(std::isnan(At(decade, 1'000'000 / kDecadeFactors[decade]))) << "before the channel began";
  }
  EXPECT_NEAR(At(1, 100'001), 1, 1e-5);
  EXPECT_NEAR(At(2, 10'900), 1, 1e-5);

  Publish(1'100'000, 1'110'000, 1'200'000, 2);
  EXPECT_TRUE(std::isnan(At(1, 110'500)));
  EXPECT_NEAR(At(1, 111'000), 2, 1e-5);

  Publish(1'200'000, 3'000'000, 3'100'000, 3);  // The gap is longer than the ring.
  EXPECT_NEAR(At(2, 11'900), 2, 1e-5);
  EXPECT_TRUE(std::isnan(At(2, 20'000)));
  EXPECT_TRUE(std::isnan(At(1, 270'000)));
  EXPECT_NEAR(At(2, 30'000), 3, 1e-5);

  Publish(3'050'000, 3'050'000, 3'060'000, 4);
  EXPECT_NEAR(At(1, 304'900), 3, 1e-5);
  EXPECT_NEAR(At(1, 305'000), 4, 1e-5);
  EXPECT_TRUE(std::isnan(At(1, 259'000))) << "held the abandoned sample 309000";
}

TEST_F(Rings, NoDecadeHoldsAnythingOfSamplesThatWereTakenBackOrWrittenOver) {
  constexpr float kDropped = 9;
  const auto expect_ones = [this](std::int64_t end) {
    for (int decade = 0; decade < kDecades; ++decade) {
      for (std::int64_t n = 0; n < end / kDecadeFactors[decade] - kDecadeLagSamples; ++n) {
        ASSERT_NEAR(At(decade, n), 1, 1e-5) << decade << ' ' << n;
      }
    }
  };
  const auto append = [this](int count, float value) { rings_.Append<float>(std::vector<float>(count, value)); };
  append(100'003, 1);
  rings_.Commit();
  append(30'000, kDropped);
  rings_.Retract();
  append(100'000, 1);
  rings_.Commit();
  expect_ones(200'003);

  Publish(200'003, 200'003, 230'000, kDropped);
  Publish(200'003, 200'003, 240'000, 1);
  expect_ones(240'000);
}

TEST_F(Rings, APauseIsNanWhereTheFilterTouchesItAndMovesNoSample) {
  entry_.Freq = 1000;
  const auto play = [&](int count) {
    rings_.Append<float>(std::vector<float>(count, 1));
    rings_.Commit();
  };
  rings_.SkipTo(0);
  play(100'005);
  rings_.SkipTo(130.002);
  play(100'000);
  EXPECT_EQ(descriptor_.StartCount, 0);
  EXPECT_EQ(descriptor_.WrittenCount, 230'002);

  std::int64_t reach = 1;  // So many full-rate samples make one of the decade's.
  for (int decade = 0; decade < kDecades; ++decade) {
    const std::int64_t factor = kDecadeFactors[decade];
    for (std::int64_t n = 0; n < 230'002 / factor - kDecadeLagSamples; ++n) {
      const bool is_touched = n * factor + reach > 100'005 && n * factor < 130'002;
      ASSERT_EQ(std::isnan(At(decade, n)), is_touched) << decade << ' ' << n;
      ASSERT_NEAR(is_touched ? 1 : At(decade, n), 1, 1e-5) << decade << ' ' << n;
    }
    reach += (std::ssize(kDecadeFilter) - 1) * factor;
  }

  rings_.SkipTo(230.002);
  play(1);
  EXPECT_TRUE(std::isnan(At(0, 230'002))) << "the shortest pause is one sample";
  EXPECT_EQ(At(0, 230'003), 1);

  entry_.Freq = 500;
  rings_.SkipTo(300);
  EXPECT_EQ(descriptor_.WrittenCount, 150'000);
  EXPECT_TRUE(std::isnan(At(0, 50'000))) << "sampled at another rate";
}

TEST_F(Rings, ATimeCodeMovesWhatIsToComeAndLeavesWhatIsThereInItsPlace) {
  constexpr int kRateHz = 10'000;
  entry_.Freq = kRateHz;
  int next = 0;
  const auto play = [&](int count) {
    std::vector<std::int32_t> samples(count);
    for (std::int32_t& sample : samples) sample = next++;
    rings_.Append<std::int32_t>(samples);
    rings_.Commit();
  };
  // What follows the first 5000 samples was taken this much later than the server thinks, and so on.
  rings_.SkipTo(0);
  play(5000);
  rings_.CorrectTime(4.5);
  play(5000);
  rings_.CorrectTime(4.9);
  play(500);
  rings_.CorrectTime(4.95);  // The next code agrees.
  play(1500);
  const std::pair<int, float> expected[] = {{4999, 4999},   {5000, NAN},   {44'999, NAN},    {45'000, 5000},
                                            {49'999, 9999}, {50'000, NAN}, {50'001, 11'001}, {50'999, 11'999}};
  for (const auto& [count, value] : expected) EXPECT_THAT(At(0, count), testing::NanSensitiveFloatEq(value)) << count;
  EXPECT_EQ(descriptor_.StartCount, 0);

  // Drift, and codes that are half a sample off.
  for (const auto& [error_samples, origin] : {std::pair(0.9, 0), {10.0, 10}, {-0.9, 10}, {-9.0, 1}}) {
    rings_.CorrectTime(rings_.Time() + error_samples / kRateHz);
    EXPECT_EQ(descriptor_.StartCount, origin);
    play(10);
    for (int count = 50'999; count < rings_.Count(); ++count) ASSERT_EQ(At(0, count), count - 39'000);
  }

  const double by_server_s = rings_.UncorrectedTime();
  EXPECT_DOUBLE_EQ(by_server_s, 1.2041);
  const double time_s = rings_.Time();
  rings_.SkipTo(by_server_s + 0.5);
  EXPECT_NEAR(rings_.Time(), time_s + 0.5, 1e-9);
}

}  // namespace
}  // namespace qelora::acqserver
