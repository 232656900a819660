#include <QStringEncoder>
#include <QtEndian>
#include <random>

#include "formats/crc16.h"
#include "gate.h"
#include "gateways/opcgate/configuration.h"
#include "support/mutator/mutator.h"
#include "support/serial/serial_peer.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

QByteArray AsFile(QString text) {
  return QStringEncoder(QStringEncoder::Utf16LE).encode(text.replace('\n', "\r\n"));
}

/// Of a slave that holds in each register 1000 and its number.
QByteArray ReplyTo(const QByteArray& request) {
  const int function = request[1];
  const int first = qFromBigEndian<quint16>(request.data() + 2);
  const int count = qFromBigEndian<quint16>(request.data() + 4);
  QByteArray reply = request.first(2) + static_cast<char>(function < 3 ? (count + 7) / 8 : 2 * count);
  if (function < 3) reply.append((count + 7) / 8, '\0');
  for (int number = first; function >= 3 && number < first + count; ++number) {
    reply += platform::BytesOf(qToBigEndian<quint16>(1000 + number));
  }
  return reply + platform::BytesOf(formats::Crc16Modbus(reply)).toByteArray();
}

class Model : public testing::Test {
 protected:
  TagModel model_{QHostAddress::LocalHost, 0};
};

TEST(ReadGroups, NeighboursShareARequestThatCoversJustThem) {
  const struct {
    std::vector<int> addresses;  // A negative one is a coil's.
    std::vector<std::pair<int, int>> requests;
  } cases[] = {{{10, 11, 12}, {{10, 2}, {12, 1}}},
               {{10, 9}, {{9, 2}}},
               {{10, 10, 11}, {{10, 2}}},
               {{10, 11, 9}, {{9, 3}}},
               {{10, -11, 11}, {{10, 1}, {11, 1}, {11, 1}}}};
  for (const auto& [addresses, expected] : cases) {
    std::vector<PolledTag> tags;
    for (const int address : addresses) {
      tags.push_back(
          {{}, address < 0 ? TagSettings{TagType::kLong, ObjectType::kCoil, -address} : HoldingRegister(address)});
    }
    std::vector<std::pair<int, int>> requests;
    for (const ReadGroup& group : GroupTags(tags)) requests.emplace_back(group.lowest, group.Quantity());
    EXPECT_EQ(requests, expected);
  }
}

TEST_F(Model, RefusesWhatCannotBeAnItem) {
  const Slave slave;
  ASSERT_EQ(model_.AddNode("", "N", kSlaveOnCom3), Result::kDone);
  ASSERT_EQ(model_.AddTag("N", "T", {}), Result::kDone);
  EXPECT_EQ(model_.AddTag("", "T", {}), Result::kDone);
  EXPECT_EQ(model_.AddNode("N", "T", {}), Result::kExists);
  EXPECT_EQ(model_.Rename("T", "N"), Result::kExists);
  for (const char* name : {"", "a.b", "a\"b", "a\nb"}) EXPECT_EQ(model_.AddTag("N", name, {}), Result::kInvalidName);
  for (const char* parent : {"M", "N.T"}) EXPECT_EQ(model_.AddTag(parent, "U", {}), Result::kInvalidParent);
  EXPECT_EQ(model_.AddTag("N", "U", {TagType{5}}), Result::kUnauthorizedType);
  EXPECT_EQ(model_.AddTag("N", "U", HoldingRegister(65536)), Result::kFailed);
  EXPECT_EQ(model_.AddNode("", "Tcp", {Protocol::kTcp}), Result::kFailed);
  EXPECT_EQ(model_.AddNode("", "Second", kSlaveOnCom3), Result::kFailed);

  EXPECT_TRUE(model_.DeleteItem("N"));
  EXPECT_EQ(model_.Find("N.T"), nullptr);
  EXPECT_EQ(model_.AddNode("", "Second", {Protocol::kRtu, "COM3", 9600, 256}), Result::kFailed);
  EXPECT_EQ(model_.AddNode("", "Second", kSlaveOnCom3), Result::kDone);
  EXPECT_EQ(TagModel(QHostAddress::LocalHost, model_.Port()).AddNode("", "N", {}), Result::kNoServer);
}

TEST_F(Model, EachKindOfObjectReadsItsOwnValueAndAMissingOneIsBadAlone) {
  Slave slave;
  slave.Edit([](modbus_mapping_t& tables) {
    tables.tab_bits[6] = tables.tab_input_bits[5] = 1;
    tables.tab_input_registers[10] = 500;
    tables.tab_registers[99] = 99;
  });
  const struct {
    TagSettings settings;
    const char* shown;
  } tags[] = {{{TagType::kLong, ObjectType::kCoil, 6}, "1"},
              {{TagType::kLong, ObjectType::kCoil, 5}, "0"},
              {{TagType::kByte, ObjectType::kDiscreteInput, 5}, "1"},
              {{TagType::kFloat, ObjectType::kInputRegister, 10}, "500.000000"},
              {HoldingRegister(10, TagType::kByte), "52"},
              {HoldingRegister(99), "99"},
              {HoldingRegister(100), "Bad"},
              {HoldingRegister(11, TagType::kString), "Uncertain"}};
  ASSERT_EQ(model_.AddNode("", "N", kSlaveOnCom3), Result::kDone);
  for (const auto& tag : tags) model_.AddTag("N", QString::number(&tag - tags), tag.settings);
  for (const auto& tag : tags) EXPECT_TRUE(Shows(model_, QString("N.%1").arg(&tag - tags), tag.shown));
}

TEST_F(Model, ADeadSlaveTurnsAllItsTagsBadAfterThreeRequests) {
  constexpr int kTags = 12;
  std::atomic<bool> is_dead = false;
  std::atomic<int> unanswered = 0;
  const test::SerialPeer peer("COM3", [&](const QByteArray& request) {
    if (request.isEmpty() || is_dead) return unanswered += !request.isEmpty(), QByteArray();
    return ReplyTo(request);
  });
  ASSERT_EQ(model_.AddNode("", "N", kSlaveOnCom3), Result::kDone);
  const auto bad_tags = [&] {
    return std::ranges::count(model_.Find("N")->children, "Bad",
                              [&](const tagTree& tag) { return model_.ValueOrQualityText(tag.path); });
  };
  for (int i = 0; i < kTags; ++i) model_.AddTag("N", QString::number(i), HoldingRegister(2 * i));
  for (int i = 0; i < kTags; ++i) ASSERT_TRUE(Shows(model_, QString("N.%1").arg(i), QString::number(1000 + 2 * i)));
  is_dead = true;
  ASSERT_TRUE(test::WaitFor([&] { return bad_tags() == kTags; }));
  EXPECT_THAT(unanswered.load(), testing::AllOf(testing::Ge(3), testing::Le(4)));
}

TEST_F(Model, ASlowSlaveThatDiesIsBadAtItsNextRequest) {
  std::atomic<bool> is_dead = false;
  std::atomic<int> requests = 0;
  const test::SerialPeer peer(
      "COM3", [&, unsent = QByteArray(), time = platform::Clock::SteadyTime()](const QByteArray& request) mutable {
        const auto now = platform::SystemClock().Now();
        if (!request.isEmpty() && !is_dead) {
          unsent = ReplyTo(request);
          time = now + 1500ms;
        }
        requests += !request.isEmpty();
        if (!request.isEmpty() && is_dead) return QByteArray(1, '\0');  // Nobody drives the line any more.
        return now < time ? QByteArray() : std::exchange(unsent, {});
      });
  ASSERT_EQ(model_.AddNode("", "N", kSlaveOnCom3), Result::kDone);
  model_.AddTag("N", "T", HoldingRegister(7));
  ASSERT_TRUE(Shows(model_, "N.T", "1007"));
  is_dead = true;
  const int last = requests;
  ASSERT_TRUE(Shows(model_, "N.T", "Bad"));
  EXPECT_LE(requests - last, 1);
}

TEST_F(Model, AnAnswerThatComesTooLateIsNotTakenForThatOfAnotherTag) {
  Slave slave;
  slave.SetRegister(97, 4660);
  slave.SetRegister(99, 65535);
  ASSERT_EQ(model_.AddNode("", "N", kSlaveOnCom3), Result::kDone);
  model_.AddTag("N", "First", HoldingRegister(97));
  model_.AddTag("N", "Last", HoldingRegister(99));
  for (const int ms : {700, 1200}) {
    slave.time_to_answer = std::chrono::milliseconds(ms);
    const auto answered = slave.Requests().size();
    ASSERT_TRUE(test::WaitFor([&] {
      EXPECT_NE(model_.ValueOrQualityText("N.First"), "65535");
      EXPECT_NE(model_.ValueOrQualityText("N.Last"), "4660");
      return HasFailure() || slave.Requests().size() > answered + 5;
    }));
    slave.time_to_answer = std::chrono::milliseconds(0);
    EXPECT_TRUE(Shows(model_, "N.First", "4660"));
    EXPECT_TRUE(Shows(model_, "N.Last", "65535"));
  }
}

/// While it is disturbed, its answers come late, twice, damaged or only up to some byte, and for moments nothing passes
/// at all.
class DisturbedSlave {
 public:
  QByteArray operator()(const QByteArray& received) {
    const Time now = platform::SystemClock().Now();
    if (now < cut_until_) return {};
    if (!received.isEmpty()) Answer(received, std::max(now, free_at_));
    return now < free_at_ ? QByteArray() : std::exchange(unsent_, {});
  }

  std::atomic<bool> is_disturbed = true;
  std::atomic<int> answers = 0;

 private:
  using Time = platform::Clock::SteadyTime;

  void Answer(const QByteArray& request, Time time) {
    QByteArray reply = ReplyTo(request);
    switch (const int fault = is_disturbed ? Below(12) : 11; fault) {
      case 0:
      case 1:
        time += std::chrono::milliseconds(Below(900));
        break;
      case 2:
        reply += reply;
        break;
      case 3:
        reply[Below(reply.size())] ^= static_cast<char>(1 << Below(8));
        break;
      case 4:
      case 5:
        cut_until_ = time + std::chrono::milliseconds(Below(1500));
        reply.truncate(Below(reply.size()));
        break;
    }
    ++answers;
    unsent_ += reply;
    free_at_ = time;
  }

  int Below(qsizetype end) { return std::uniform_int_distribution(0, static_cast<int>(end) - 1)(random_); }

  std::mt19937 random_{1};
  QByteArray unsent_;
  Time free_at_ = {};
  Time cut_until_ = {};
};

TEST_F(Model, NoValueIsGoodThatItsRegisterDidNotHaveHoweverTheLineIsDisturbed) {
  DisturbedSlave slave;
  const test::SerialPeer peer("COM3", std::ref(slave));
  ASSERT_EQ(model_.AddNode("", "N", kSlaveOnCom3), Result::kDone);
  QStringList tags;
  for (const int number : {10, 30, 50, 70}) {
    tags << QString::number(1000 + number);
    model_.AddTag("N", tags.last(), HoldingRegister(number));
  }
  int good = 0;
  const auto judge = [&] {
    for (const QString& tag : tags) {
      const QString shown = model_.ValueOrQualityText("N." + tag);
      good += shown == tag;
      EXPECT_TRUE(shown == tag || shown == "Bad" || shown == "Uncertain") << qPrintable(tag + ' ' + shown);
    }
    return HasFailure() || slave.answers > 25;
  };
  ASSERT_TRUE(test::WaitFor(judge));
  EXPECT_GT(good, 0);
  slave.is_disturbed = false;
  for (const QString& tag : tags) EXPECT_TRUE(Shows(model_, "N." + tag, tag));
}

TEST_F(Model, ANodeThatSimulatesStaysGoodWithoutItsSlave) {
  const test::SerialPeer silent("COM3");
  ASSERT_EQ(model_.AddNode("", "N", {Protocol::kRtu, "COM3", 9600, 1, true}), Result::kDone);
  model_.AddTag("N", "Byte", HoldingRegister(0, TagType::kByte));
  std::set<int> values;
  ASSERT_TRUE(test::WaitFor([&] {
    bool is_number = false;
    values.insert(model_.ValueOrQualityText("N.Byte").toInt(&is_number));
    return !is_number || values.size() == 22;  // by then three requests have failed
  }));
  EXPECT_THAT(values,
              testing::AllOf(testing::SizeIs(22), testing::Each(testing::AllOf(testing::Ge(0), testing::Le(126)))));
}

const QString kLongName(300, u'ы');
const QString kConfiguration = R"(<node name="Цех" protocol="3" slave="0" simulate="0">
	<node name="Цех.port" protocol="1" port="COM3" speed="19200" slave="1" simulate="0">
		<tag name="Цех.port.type1" type="16" register="3" address="10">
	</node>
	<tag name="Цех.<node )" +
                               kLongName + R"(" type="8" register="0" address="0">
</node>
<tag name="address" type="4" register="4" address="65535">
)";

TEST_F(Model, AConfigurationComesBackByteForByte) {
  const Slave slave;
  EXPECT_THAT(ReadConfiguration(AsFile(kConfiguration), model_), testing::IsEmpty());
  EXPECT_EQ(WriteConfiguration(model_), AsFile(kConfiguration));
  EXPECT_EQ(slave.Baud(), 19200);
}

TEST_F(Model, ANodeWhosePortIsMissingStaysAndIsConnectedWhenThePortComes) {
  const test::SerialPeer other_port("COM9");
  EXPECT_THAT(ReadConfiguration(AsFile(kConfiguration), model_), testing::IsEmpty());
  EXPECT_EQ(WriteConfiguration(model_), AsFile(kConfiguration));
  EXPECT_TRUE(model_.Find("Цех.port")->AwaitsPort());
  EXPECT_TRUE(Shows(model_, "Цех.port.type1", "Bad"));
  const Slave slave;
  EXPECT_TRUE(Shows(model_, "Цех.port.type1", "52"));
  EXPECT_FALSE(model_.Find("Цех.port")->AwaitsPort());
}

TEST_F(Model, APortThatComesServesTheFirstOfItsNodes) {
  const test::SerialPeer other_port("COM9");
  const NodeSettings node{.protocol = Protocol::kRtu, .port = "COM3", .speed = 19200, .slave = 1};
  for (const char* name : {"a", "b", "c", "d", "e", "f"}) {
    EXPECT_EQ(model_.AddNode("", name, node, MissingPort::kIsAwaited), Result::kDone);
  }
  const Slave slave;
  for (const char* first : {"a", "b"}) {
    EXPECT_TRUE(test::WaitFor([&] { return !model_.Find(first)->AwaitsPort(); })) << first;
    model_.DeleteItem(first);
  }
}

TEST_F(Model, ALoadGoesOnPastWhatFailsAndEndsAtAStrayEnd) {
  const std::set<Result> failures = ReadConfiguration(AsFile(R"(<node name="Tcp" protocol="2" ip="127.0.0.1">
<node name="Tcp.Inner" protocol="3">
</node>
<tag name="Tcp.Lost" type="3">
</node>
<tag name="Text" type="8" value="x y" quality="192">
<tag name="Odd" type="77" value="5" quality="192">
<tag name="Text" type="3">
<tag name="Real" type="4" value="2.5">
</node>
<tag name="Late" type="3">)"),
                                                      model_);
  EXPECT_THAT(failures, ElementsAre(Result::kFailed, Result::kExists));
  QStringList items;
  for (const tagTree& item : model_.root().children) items << item.path + '=' + model_.ValueOrQualityText(item.path);
  EXPECT_THAT(items, ElementsAre("Text=x y", "Odd=0.000000", "Real=Uncertain"));
}

TEST(Configuration, WhateverADamagedFileGivesIsSavedAndLoadedAlike) {
  const test::SerialPeer other_port("COM9");
  test::Mutator mutator(39);
  for (int i = 0; i < test::MutantCount(200); ++i) {
    const QByteArray mutant =
        i % 2 ? mutator.Mutate(AsFile(kConfiguration)) : AsFile(mutator.Mutate(kConfiguration.toUtf8()));
    TagModel first(QHostAddress::LocalHost, 0), second(QHostAddress::LocalHost, 0);
    ReadConfiguration(mutant, first);
    ReadConfiguration(WriteConfiguration(first), second);
    ASSERT_EQ(WriteConfiguration(second), WriteConfiguration(first)) << i;
  }
}

}  // namespace
}  // namespace qelora::opcgate
