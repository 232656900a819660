#include "formats/spectrogram_file.h"

#include <gtest/gtest.h>

#include "platform/bytes.h"
#include "support/home.h"

namespace qelora::formats {
namespace {

Spectrogram Sample() {
  return {.comments = {"Спектрограмма", "", "две\nстроки", "3", "4", "5", "6", "Гц\tс\tдБ"},
          .axes = {{"Частота", "Гц"}, {"Время", "с"}, {"Уровень", "дБ"}},
          .readout_format = "%f %f %f",
          .x_first = 31.5,
          .x_last = 125,
          .x_table = {31.5, 63, 125},
          .row_step_s = 0.1,
          .level_low = -20,
          .level_span = 120,
          .columns = 3,
          .cells = {1, 2, 3, 4, 5, 6}};
}

template <typename T>
QByteArray BytesOf(T value) {
  return platform::BytesOf(value).toByteArray();
}

TEST(SpectrogramFile, RoundTripsInTheDocumentedLayout) {
  const QString path = test::ScratchPath("a.gru");
  ASSERT_TRUE(WriteSpectrogram(path, Sample()));
  EXPECT_TRUE(ReadSpectrogram(path) == Sample());

  const QByteArray bytes = test::ReadFile(path);
  EXPECT_EQ(bytes.left(24), "QELGRAM1" + BytesOf(3) + BytesOf(2) + BytesOf(31.5));
  EXPECT_TRUE(bytes.mid(120).startsWith("Спектрограммадве"));
  EXPECT_EQ(bytes.right(28), BytesOf(std::array<float, 7>{125, 1, 2, 3, 4, 5, 6}));
}

TEST(SpectrogramFile, DamagedFilesAreRefused) {
  const QString path = test::ScratchPath("a.gru");
  ASSERT_TRUE(WriteSpectrogram(path, Sample()));
  const QByteArray good = test::ReadFile(path);
  const auto with = [&](int offset, const QByteArray& field) {
    return QByteArray(good).replace(offset, field.size(), field);
  };
  const std::pair<const char*, QByteArray> cases[] = {
      {"empty", {}},
      {"cut in the header", good.left(60)},
      {"cut in the cells", good.chopped(1)},
      {"too long", good + 'x'},
      {"foreign", with(0, "RIFF")},
      {"no columns", with(8, BytesOf(0))},
      {"a row count whose bytes wrap 32 bits", with(12, BytesOf(0x40000002))},
      {"a table of another length than the rows", with(8, BytesOf(2) + BytesOf(3))},
      {"X not a number", with(16, BytesOf(std::nan("")))},
      {"no row step", with(32, BytesOf(0.0))},
      {"a huge text", with(60, BytesOf(-1))},
  };
  for (const auto& [name, bytes] : cases) EXPECT_FALSE(ReadSpectrogram(test::WriteFile(path, bytes))) << name;
}

TEST(SpectrogramFile, WhatCouldNotBeReadBackIsNotWritten) {
  const QString path = test::WriteFile(test::ScratchPath("a.gru"), "earlier");
  Spectrogram ragged = Sample();
  ragged.cells.pop_back();
  EXPECT_FALSE(WriteSpectrogram(path, ragged));
  EXPECT_EQ(test::ReadFile(path), "earlier");
}

}  // namespace
}  // namespace qelora::formats
