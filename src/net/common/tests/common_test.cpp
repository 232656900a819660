#include <gmock/gmock.h>

#include <cmath>

#include "net/common/stream.h"
#include "net/common/texts.h"
#include "platform/bytes.h"

namespace qelora::net {
namespace {

template <typename Value>
QByteArray Patched(QByteArray message, int offset, Value value) {
  return message.replace(offset, sizeof value, platform::BytesOf(value));
}

QByteArray SampleMessage(int count) {
  QByteArray message;
  EncodeSamples({3, 1.5, {1'700'000'000}, std::vector<float>(count, 2)}, message);
  return message;
}

TEST(Messages, HaveTheirSpareSlotsAndEndMark) {
  for (const auto& [count, length] : {std::pair{3, 72}, {49'997, 200'040}, {50'000, 200'040}}) {
    EXPECT_EQ(SampleMessage(count).size(), length);
  }
  EXPECT_EQ(EncodeStatus({}).toHex(), "10000000747474740000000078563412");
  EXPECT_EQ(DetectorRequest().toHex(), "10000000214365870000803f00000000");
}

TEST(Messages, ALongNameLosesWholeCharactersAndAnUnendedTextCountsAsEmpty) {
  const QByteArray message =
      EncodeDescription({{}, "lab", {{.name = QString(150, u'я'), .unit = "g", .group = "rack"}}});
  EXPECT_EQ(DecodeDescription(message)->channels.at(0).name, QString(99, u'я'));
  EXPECT_EQ(DecodeDescription(message)->channels.at(0).group, "rack");
  EXPECT_EQ(DecodeDescription(message.chopped(1))->channels.at(0).group, "");
}

TEST(Messages, CountsNumbersAndTimesThatCannotBeRightAreRefused) {
  const QByteArray description = EncodeDescription({{}, "", {{}}});
  ASSERT_TRUE(DecodeDescription(description));
  for (const QByteArray& bad :
       {Patched(description, 8, 2), Patched(description, 8, -1), Patched(description, 12, INT64_MAX),
        Patched(description, 268, -1.0f), Patched(description, 268, 1e10f), Patched(description, 272, NAN),
        Patched(description, 276, INFINITY), description.first(27)}) {
    EXPECT_FALSE(DecodeDescription(bad));
  }
  const QByteArray status = EncodeStatus(std::vector<ChannelStatus>(1));
  for (const QByteArray& bad : {Patched(status, 8, 2), Patched(status, 12, -92), Patched(status, 12, INT32_MAX)}) {
    EXPECT_FALSE(DecodeStatus(bad));
  }
  std::vector<float> storage;
  const QByteArray samples = SampleMessage(3);
  for (const QByteArray& bad : {Patched(samples, 36, 9), Patched(samples, 36, -1), Patched(samples, 12, double{NAN})}) {
    EXPECT_FALSE(DecodeSamples(bad, storage));
  }
  const QByteArray announcement = EncodeAnnouncement({100, 4, "lab"});
  for (const QByteArray& bad :
       {Patched(announcement, 0, 21), Patched(announcement, 0, 18), Patched(announcement, 12, 201)}) {
    EXPECT_FALSE(DecodeAnnouncement(bad));
  }
  EXPECT_TRUE(DecodeAnnouncement(EncodeAnnouncement({1e10f, 4, "lab"}))) << "a bad channel must not hide its sender";
}

TEST(MessagePacker, LeavesRawWhatWouldGrow) {
  const QByteArray raw = EncodeStatus({});
  EXPECT_EQ(MessagePacker().Pack(raw).data(), raw.data());
}

TEST(MessageFramer, GivesTheSameMessagesHoweverTheBytesArrive) {
  const QList<QByteArray> messages{SampleMessage(3), SampleMessage(50'000), EncodeStatus({}), SampleMessage(50'000)};
  for (const qsizetype piece : {3, 4099, 1 << 20}) {
    MessageFramer framer;
    QList<QByteArray> framed;
    const QByteArray bytes = messages.join();
    for (QByteArrayView rest = bytes; !rest.empty();) {
      const std::span<char> room = framer.Room();
      const auto size = std::min<qsizetype>({piece, rest.size(), std::ssize(room)});
      std::copy_n(rest.data(), size, room.data());
      framer.Filled(size);
      rest = rest.sliced(size);
      while (const auto message = framer.Next()) framed << message->toByteArray();
    }
    EXPECT_TRUE(framed == messages) << piece;
  }
}

TEST(Texts, SizesChangeTheirUnitEarly) {
  for (const auto& [value, text] :
       {std::pair{0.5, "0"}, {500, "500"}, {1000, "0.98 К"}, {1e11, "0.09 Т"}, {1e16, "9094.95 Т"}}) {
    EXPECT_EQ(FormatScaled(value), text);
  }
}

TEST(Texts, AFullLogLosesWholeLines) {
  MessageLog log;
  for (const char letter : {'a', 'b', 'c'}) log.AppendLogLine(QString(1000, letter));
  EXPECT_EQ(log.Text().size(), 2 * 1022);
  EXPECT_TRUE(log.Text().startsWith('b'));
  log.AppendLogLine(QString(3000, 'd'));
  EXPECT_EQ(log.Text(), "");
}

}  // namespace
}  // namespace qelora::net
