#include "formats/compressor.h"

#include <gtest/gtest.h>

#include <QRandomGenerator>

namespace qelora::formats {
namespace {

const ZipCompressor kZip;

QByteArray Noise(int size) {
  QRandomGenerator random(1);
  QByteArray bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>(random.bounded(256));
  return bytes;
}

/// Qt's own block is a zlib stream after four bytes of length.
QByteArray PackedByQt(const QByteArray& payload) {
  return qCompress(payload).mid(4);
}

QByteArray UnpackedByQt(const QByteArray& block) {
  return qUncompress(QByteArray(4, 0) + block);
}

TEST(ZipCompressor, SpeaksZlibInPlaceAndBetweenBuffers) {
  const QByteArray payload = Noise(50'000) + QByteArray(100'000, 'a');
  for (const bool in_place : {false, true}) {
    QByteArray first(payload.constData(), payload.size());
    QByteArray second(payload.size(), 0);
    char* const plain = first.data();
    char* const packed = in_place ? plain : second.data();
    int packed_size = payload.size();
    ASSERT_EQ(kZip.compress(packed, &packed_size, plain, payload.size()), 0);
    EXPECT_EQ(UnpackedByQt(QByteArray(packed, packed_size)), payload);
    EXPECT_LT(packed_size, 1.05 * PackedByQt(payload).size());

    if (!in_place) first.fill(0);
    int size = payload.size();
    ASSERT_EQ(kZip.uncompress(plain, &size, packed, packed_size), 0);
    EXPECT_EQ(QByteArray(plain, size), payload);
  }
}

TEST(ZipCompressor, TellsTheSizeItNeedsAndTouchesNothing) {
  QByteArray noise = Noise(1000);
  int size = 1000;
  EXPECT_EQ(kZip.compress(noise.data(), &size, noise.data(), 1000), 8192);
  EXPECT_EQ(size, PackedByQt(Noise(1000)).size());
  EXPECT_EQ(noise, Noise(1000));

  const QByteArray block = PackedByQt(QByteArray(50'000, 'a'));
  size = 10;
  EXPECT_EQ(kZip.uncompress(noise.data(), &size, block.data(), block.size()), 8192);
  EXPECT_EQ(size, 50'000);
  EXPECT_EQ(noise, Noise(1000));
}

TEST(ZipCompressor, RefusesDamagedBlocks) {
  const QByteArray block = PackedByQt(Noise(1000));
  const QByteArray wants_dictionary = QByteArray::fromHex("78bb00000001030000000001");
  for (const QByteArray& bad :
       {block.chopped(1), block.chopped(4) + "sum?", Noise(99), QByteArray(), wants_dictionary}) {
    QByteArray out(2000, 0);
    int size = out.size();
    EXPECT_EQ(kZip.uncompress(out.data(), &size, bad.data(), bad.size()), -3) << bad.size();
  }
}

TEST(NullCompressor, CopiesAndInPlaceLeavesTheLength) {
  char out[8] = {};
  int size = 8;
  EXPECT_EQ(NullCompressor().compress(out, &size, "abc", 3), 0);
  EXPECT_EQ(QByteArray(out, size), "abc");
  size = 8;
  EXPECT_EQ(NullCompressor().uncompress(out, &size, out, 3), 0);
  EXPECT_EQ(size, 8);
}

}  // namespace
}  // namespace qelora::formats
