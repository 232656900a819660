// The server, judged by a stock client.

#include <sys/socket.h>

#include <QtEndian>

#include "gate.h"
#include "gateways/opcgate/ua/services.h"
#include "platform/network.h"
#include "support/fake_clock.h"
#include "support/mutator/mutator.h"

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using test::UaClient;

class Ua : public testing::Test {
 protected:
  void SetUp() override {
    if (!UaClient::IsInstalled()) GTEST_SKIP() << test::kNoUaClient;
    model_.AddNode("", "Pump", kSlaveOnCom3);
    model_.AddTag("Pump", "Speed", HoldingRegister(11));
    model_.AddNode("", "Memo", {});
    model_.AddTag("Memo", "Set", HoldingRegister(0, TagType::kFloat));
    model_.AddTag("Memo", "Fixed", {TagType::kByte, ObjectType::kInputRegister});
  }

  Slave slave_;
  TagModel model_{QHostAddress::LocalHost, 0};
};

TEST_F(Ua, EveryNodeHasItsAttributesAndTypesAndTheServerDescribesItself) {
  UaClient client(model_.Port());
  EXPECT_EQ(client.Run(R"(
      const mandatory = {Object: ["EventNotifier"], ObjectType: ["IsAbstract"], DataType: ["IsAbstract"],
                         ReferenceType: ["IsAbstract", "Symmetric"], VariableType: ["IsAbstract", "DataType", "ValueRank"],
                         Variable: ["DataType", "ValueRank", "AccessLevel", "UserAccessLevel", "Historizing"]};
      const all = await children("RootFolder"), named = [], faults = [];
      for (const {nodeId, nodeClass, browseName, typeDefinition, referenceTypeId} of all) {
        all.push(...await children(nodeId));
        named.push(referenceTypeId, ...(typeDefinition.isEmpty() ? [] : [typeDefinition]));
        for (const name of ["NodeId", "NodeClass", "BrowseName", "DisplayName", ...mandatory[ua.NodeClass[nodeClass]]]) {
          const {value, statusCode} = await session.read({nodeId, attributeId: ua.AttributeIds[name]});
          if (!statusCode.isGood()) faults.push(`${browseName}: ${name}`);
          if (name == "DataType") named.push(value.value);
        }
        const known = ua.makeNodeId(nodeId.value, 0).displayText().replace(/Folder /, " ");
        if (nodeId.namespace == 0 && !new RegExp(`(^|_)${browseName.name} `).test(known)) faults.push(`${browseName} is ${known}`);
      }
      const found = all.map(({nodeId}) => `${nodeId.namespace}:${nodeId.value}`);
      return [all.length > 60, faults, named.filter((id) => !found.includes(`0:${id.value}`))];)"),
            "true");
  EXPECT_EQ(client.Run(R"(
      const status = (await session.read({nodeId: "i=2256"})).value.value, {buildInfo} = status;
      const path = await session.translateBrowsePath(["/Objects/1:Memo/1:Set", "/Objects/Server.ServerStatus.State", "/Objects/1:Set"]
          .map((text) => ua.makeBrowsePath("RootFolder", text)));
      return [ua.ServerState[status.state], Math.abs(status.currentTime - Date.now()) < 60000, buildInfo.manufacturerName,
              buildInfo.productName, buildInfo.softwareVersion, (await session.readNamespaceArray())[1],
              (await client.findServers())[0].applicationUri,
              path.map(({targets, statusCode}) => targets?.[0]?.targetId.value ?? statusCode.name),
              (await session.registerNodes([tag("Memo.Set")])).map(String), String(await session.unregisterNodes([tag("Memo.Set")]))];)"),
            "Running, true, Qelvor, OPC server from Qel, 1.0, urn:Qel.OPC, urn:Qel.OPC, Memo.Set, 2259, BadNoMatch, "
            "ns=1;s=Memo.Set, undefined");
  EXPECT_EQ(client.Run(R"(
      return [await ask(new ua.CallRequest({})), await ask(new ua.ReadRequest({})),
              await ask(new ua.ReadRequest({nodesToRead: Array(10001).fill({nodeId: "i=2259"})})),
              await watch(await subscribe(), "Memo.Set", {filter: new ua.DataChangeFilter({deadbandType: 1})}).catch((e) => /Bad\w+/.exec(e)),
              await read("Memo.Set", "Memo")];)"),
            "BadServiceUnsupported, BadNothingToDo, BadTooManyOperations, BadMonitoredItemFilterUnsupported, "
            "Float 0 UncertainInitialValue, BadAttributeIdInvalid");
}

TEST_F(Ua, ASubscriptionGetsEachChangeOnceAndKeepAlivesBetween) {
  ASSERT_TRUE(Shows(model_, "Pump.Speed", "7"));
  UaClient client(model_.Port());
  const auto await_changes = [&](int count) {
    client.Run(QString("await until(() => kept.item.changes.length >= %1)").arg(count));
  };
  client.Run("kept.subscription = await subscribe(); kept.item = await watch(kept.subscription, 'Pump.Speed')");
  await_changes(1);
  EXPECT_EQ(
      client.Run("let n = 0; kept.subscription.on('keepalive', () => ++n); await until(() => n >= 3); return 'alive'"),
      "alive");
  slave_.SetRegister(11, 8);
  await_changes(2);
  slave_.is_silent = true;
  await_changes(3);
  slave_.is_silent = false;
  await_changes(4);
  model_.DeleteItem("Pump");
  await_changes(5);
  EXPECT_EQ(client.Run("return kept.item.changes"),
            "Int32 7 Good, Int32 8 Good, BadNoCommunication, Int32 8 Good, BadNodeIdUnknown");
}

TEST_F(Ua, AWriteReachesOtherClientsButNeverADevice) {
  UaClient watcher(model_.Port());
  UaClient writer(model_.Port());
  watcher.Run("kept.item = await watch(await subscribe(), 'Memo.Set'); await until(() => kept.item.changes.length)");
  EXPECT_EQ(writer.Run(R"(
      const levels = await session.read([17, 18].map((attributeId) => ({nodeId: tag("Pump.Speed"), attributeId})));
      return [await write("Memo.Set", "Double", 1), await write("Memo.Set", "Float", 2.5), await write("Memo.Fixed", "SByte", 1),
              await write("Pump.Speed", "Int32", 1), levels.map(show)];)"),
            "BadTypeMismatch, Good, BadNotWritable, BadNotWritable, Byte 3 Good, Byte 1 Good");
  EXPECT_EQ(watcher.Run("await until(() => kept.item.changes.length > 1); return kept.item.changes"),
            "Float 0 UncertainInitialValue, Float 2.5 Good");
  EXPECT_EQ(model_.ValueOrQualityText("Memo.Set"), "2.500000");
  EXPECT_THAT(slave_.Requests(), testing::Each(testing::Eq("01 03 00 0b 00 01 f5 c8")));
}

TEST_F(Ua, FiveThousandTagsAreBrowsedInStepsAndReadAtOnce) {
  model_.AddNode("", "Many", {});
  for (int i = 0; i < 5000; ++i) {
    model_.AddTag("Many", QString("Tag%1").arg(i), {.quality = Quality::kGood, .initial_value = QString::number(i)});
  }
  UaClient client(model_.Port());
  EXPECT_EQ(client.Run(R"(
      const first = await session.browse(tag("Many"));
      await session.browseNext(first.continuationPoint, true);
      const tags = await children(tag("Many"));
      relay.sent = [];
      const values = await session.read(tags.map(({nodeId}) => ({nodeId})));
      return [first.references.length < 5000, (await session.browseNext(first.continuationPoint, false)).statusCode.name,
              values.filter(({value}, i) => value.value == i).length, Buffer.concat(relay.sent).includes("MSGC")];)"),
            "true, BadContinuationPointInvalid, 5000, true");
}

TEST_F(Ua, ASubscriptionLivesThroughRenewalsAndACutConnection) {
  UaClient client(model_.Port(), "{defaultSecureTokenLifetime: 2000}");
  EXPECT_EQ(client.Run(R"(
      const subscription = await subscribe(), item = await watch(subscription, "Memo.Set");
      const ids = () => `${session.sessionId} ${subscription.subscriptionId}`, before = ids();
      const next = (event) => new Promise((done) => client.once(event, done));
      const change = async (value) => {
        await write("Memo.Set", "Float", value);
        await until(() => item.changes.includes(`Float ${value} Good`));
      };
      await until(() => item.changes.length);
      for (const value of [1, 2]) {
        await next("security_token_renewed");
        await change(value);
      }
      const restored = new Promise((done) => session.once("session_restored", done));
      relay.sockets.forEach((socket) => socket.destroy());
      await restored;
      // After a reset, unlike after a close, this client never asks for notifications again by itself.
      session.getPublishEngine().replenish_publish_request_queue();
      await change(3);
      return [ids() == before, item.changes.slice(1)];)"),
            "true, Float 1 Good, Float 2 Good, Float 3 Good");
}

/// The services of subscriptions one by one, without the client's own publishing.
constexpr char kSubscriptionDrill[] = R"(
    const {subscriptionId, revisedPublishingInterval} = await ask(new ua.CreateSubscriptionRequest(
        {requestedPublishingInterval: 1, requestedLifetimeCount: 10000, requestedMaxKeepAliveCount: 1, publishingEnabled: true}));
    const of = (Request, fields) => ask(new Request({subscriptionId, subscriptionIds: [subscriptionId], ...fields}));
    const parameters = {clientHandle: 5, samplingInterval: 0, queueSize: 2, discardOldest: true};
    const {results: [{monitoredItemId}, unknown]} = await of(ua.CreateMonitoredItemsRequest, {itemsToCreate:
        ["Memo.Set", "None"].map((path) => ({itemToMonitor: {nodeId: tag(path), attributeId: 13}, monitoringMode: 2, requestedParameters: parameters}))});
    const values = ({notificationMessage}) => notificationMessage.notificationData[0]?.monitoredItems.map((n) => `${n.clientHandle}: ${show(n.value)}`) ?? "keep-alive";
    const publish = (fields) => ask(new ua.PublishRequest(fields));
    const data = async () => {
      for (let response; ; ) if (values(response = await publish({})) != "keep-alive") return response;
    };
    const twoTicks = async () => { await publish({}); return values(await publish({})); };
    const log = [revisedPublishingInterval, unknown.statusCode.name, values(await data())];

    log.push(values(await of(ua.RepublishRequest, {retransmitSequenceNumber: 1})));
    log.push((await publish({subscriptionAcknowledgements: [1, 9].map((sequenceNumber) => ({subscriptionId, sequenceNumber}))})).results.map((s) => s.name));
    log.push(await of(ua.RepublishRequest, {retransmitSequenceNumber: 1}));

    await of(ua.SetPublishingModeRequest, {publishingEnabled: false});
    for (const value of [1, 2, 3]) { await write("Memo.Set", "Float", value); await twoTicks(); }
    await of(ua.SetPublishingModeRequest, {publishingEnabled: true});
    log.push(values(await data()));

    await of(ua.SetMonitoringModeRequest, {monitoringMode: 1, monitoredItemIds: [monitoredItemId]});
    await of(ua.ModifyMonitoredItemsRequest, {itemsToModify: [{monitoredItemId, requestedParameters: {...parameters, clientHandle: 6}}]});
    await write("Memo.Set", "Float", 4);
    log.push(await twoTicks());
    await of(ua.SetMonitoringModeRequest, {monitoringMode: 2, monitoredItemIds: [monitoredItemId]});
    log.push(values(await data()));

    log.push((await of(ua.ModifySubscriptionRequest, {requestedPublishingInterval: 120, requestedLifetimeCount: 10000})).revisedPublishingInterval);
    log.push((await of(ua.DeleteMonitoredItemsRequest, {monitoredItemIds: [monitoredItemId, 77]})).results.map((s) => s.name));
    kept.finish = async () => [(await of(ua.DeleteSubscriptionsRequest, {})).results[0].name, await publish({})];
    return log;)";

TEST_F(Ua, MessagesAreRepublishedUntilAcknowledgedAndModesHoldThemBack) {
  UaClient client(model_.Port());
  EXPECT_EQ(client.Run(kSubscriptionDrill),
            "50, BadNodeIdUnknown, 5: Float 0 UncertainInitialValue, 5: Float 0 UncertainInitialValue, "
            "Good, BadSequenceNumberUnknown, BadMessageNotAvailable, 5: Float 2 Good#InfoTypeDataValue|Overflow, 5: "
            "Float 3 Good, "
            "keep-alive, 6: Float 4 Good, 150, Good, BadMonitoredItemIdInvalid");
  EXPECT_EQ(client.Run("return kept.finish()"), "Good, BadNoSubscription");
}

TEST_F(Ua, SessionsAndSubscriptionsAreLimitedAndOneThatNobodyAsksMakesRoom) {
  UaClient client(model_.Port());
  EXPECT_EQ(client.Run(R"(
      const lasting = {requestedPublishingInterval: 1000, requestedLifetimeCount: 6000};
      const create = () => ask(new ua.CreateSubscriptionRequest(lasting));
      const made = [];
      do made.push(await create()); while (made.at(-1).subscriptionId && made.length < 200);
      await ask(new ua.ModifySubscriptionRequest({subscriptionId: made[0].subscriptionId, requestedPublishingInterval: 50}));
      await until(async () => (await create()).subscriptionId);

      let sessions = 1, refusal;
      while (!refusal && sessions < 64) await client.createSession().then(() => ++sessions, (error) => refusal = error);
      return [made.length - 1, made.at(-1), sessions, /Bad\w+/.exec(refusal)];)"),
            "100, BadTooManySubscriptions, 32, BadTooManySessions");
}

TEST_F(Ua, SessionsOfClientsThatVanishedMakeRoomForOthers) {
  UaClient staying(model_.Port());
  for (int round = 0; round < 2; ++round) {
    UaClient vanishing(model_.Port());
    EXPECT_EQ(vanishing.Run("for (let i = 0; i < 30; ++i) await client.createSession(); return 'made'"), "made");
  }
  EXPECT_EQ(staying.Run("return read('Memo.Set')"), "Float 0 UncertainInitialValue");
}

TEST_F(Ua, MonitoredItemsAreLimitedOverAllSessions) {
  UaClient client(model_.Port());
  EXPECT_EQ(client.Run(R"(
      const item = {itemToMonitor: {nodeId: tag("Memo.Set"), attributeId: ua.AttributeIds.Value}};
      const add = async (count) => {
        const {subscriptionId} = await ask(new ua.CreateSubscriptionRequest({requestedLifetimeCount: 6000}));
        const made = await ask(new ua.CreateMonitoredItemsRequest({subscriptionId, itemsToCreate: Array(count).fill(item)}));
        return made.results.map(({statusCode}) => statusCode.name);
      };
      const good = new Set();
      for (let round = 0; round < 9; ++round) (await add(10000)).forEach((name) => good.add(name));
      const first = session;
      session = await client.createSession();
      const last = (await add(9999)).concat(await add(2));
      await first.close();
      return [...good, last.indexOf("BadTooManyMonitoredItems"), await add(1)];)"),
            "Good, 10000, Good");
}

/// What a client has sent, chunk by chunk: Hello, the channel's opening, and requests.
class Recording {
 public:
  explicit Recording(UaClient& client) {
    QByteArray rest = QByteArray::fromHex(client.Run("return Buffer.concat(relay.sent).toString('hex')").toLatin1());
    while (!rest.isEmpty()) {
      chunks << rest.first(qFromLittleEndian<std::int32_t>(rest.constData() + 4));
      rest.remove(0, chunks.last().size());
    }
  }

  QByteArray Opening() const { return chunks[0] + chunks[1]; }

  QByteArray BodyOf(ua::Service service) const {
    const auto is_it = [=](const QByteArray& chunk) {
      return chunk.startsWith("MSG") && ua::Decoder(BodyOf(chunk)).Read<ua::RequestHeader>().service == service;
    };
    return BodyOf(*std::ranges::find_if(chunks, is_it));
  }
  static QByteArray BodyOf(const QByteArray& chunk) { return chunk.startsWith("MSG") ? chunk.sliced(24) : chunk; }

  /// The n-th message on a channel, from 1.
  static QByteArray Message(std::uint32_t channel, std::uint32_t n, const QByteArray& body) {
    return (ua::Encoder().Raw("MSGF").Count(24 + body.size()) << channel << 1 << n + 1 << n + 1).Raw(body).bytes();
  }

  QByteArrayList chunks;
};

/// A client that speaks bytes.
class RawClient {
 public:
  explicit RawClient(std::uint16_t port)
      : socket_(*platform::TcpSocket::Connect({htonl(INADDR_LOOPBACK)}, port, platform::kNoDeadline, {})) {}

  bool Send(const QByteArray& bytes) { return socket_.Send(bytes, {}); }

  /// Returns the channel's identifier.
  std::uint32_t Open(const Recording& recording) {
    constexpr int kIdOffset = 36;
    Send(recording.Opening());
    while (received_.size() < kIdOffset + 4 && Receive()) continue;
    return platform::FromBytes<std::uint32_t>(received_.mid(kIdOffset));
  }

  /// All that came until the server closed the connection.
  QByteArray Finish() {
    ::shutdown(socket_.Descriptor(), SHUT_WR);
    while (Receive()) continue;
    return received_;
  }

 private:
  bool Receive() {
    char buffer[65536];
    const auto [size, error] = socket_.Receive(buffer, platform::DeadlineIn(test::kPatience), {});
    EXPECT_NE(error, ETIMEDOUT);
    received_.append(buffer, static_cast<qsizetype>(size));
    return size > 0;
  }

  platform::TcpSocket socket_;
  QByteArray received_;
};

TEST_F(Ua, DamagedGreedyAndDeafClientsLeaveTheOthersServed) {
  UaClient good(model_.Port());
  std::optional<UaClient> recorded(model_.Port());
  recorded->Run(kSubscriptionDrill);
  recorded->Run(R"(
      await children("ObjectsFolder");
      await session.browseNext(Buffer.from("point"), false);
      await session.translateBrowsePath(ua.makeBrowsePath("RootFolder", "/Objects/1:Memo"));
      await write("Memo.Set", "Variant", [new ua.Variant({dataType: "LocalizedText", value: "x"})]);
      await session.read(Array(1000).fill({nodeId: "i=2256"}));)");
  const Recording recording(*recorded);
  recorded.reset();

  // The recorded session is still there, so its requests get as far as their services.
  const QByteArray activation = recording.BodyOf(ua::Service::kActivateSession);
  test::Mutator mutator(39);
  int answered = 0, refused = 0;
  for (int i = 0; i < test::MutantCount(1500); ++i) {
    const qsizetype index = i % recording.chunks.size();
    RawClient peer(model_.Port());
    if (index < 2) {
      peer.Send(mutator.Mutate(recording.Opening()));
    } else {
      const std::uint32_t channel = peer.Open(recording);
      const QByteArray body = Recording::BodyOf(recording.chunks[index]);
      peer.Send(Recording::Message(channel, 1, activation) +
                (i % 7 ? Recording::Message(channel, 2, mutator.Mutate(body))
                       : mutator.Mutate(Recording::Message(channel, 2, body))));
    }
    const QByteArray answers = peer.Finish();
    answered += answers.count("MSGF") == 2;
    refused += answers.contains("ERRF");
  }
  EXPECT_GT(std::min(answered, refused), 100);

  RawClient deaf(model_.Port());
  const std::uint32_t channel = deaf.Open(recording);
  std::uint32_t sent = 1;
  deaf.Send(Recording::Message(channel, sent, activation));
  while (sent < 10'000 && deaf.Send(Recording::Message(channel, ++sent, Recording::BodyOf(recording.chunks.last()))))
    continue;
  EXPECT_LT(sent, 10'000u) << "a client that does not read is dropped";

  // The oldest connections without a session make room.
  std::list<RawClient> crowd;
  while (std::ssize(crowd) < 2 * ua::kMostConnections) crowd.emplace_back(model_.Port()).Open(recording);
  EXPECT_TRUE(crowd.front().Finish().contains("ERRF"));
  EXPECT_FALSE(crowd.back().Finish().contains("ERRF"));
  EXPECT_EQ(good.Run("return read('Pump.Speed')"), "Int32 7 Good");
}

TEST_F(Ua, SilentChannelsAndSessionsEndByTheirTimeOuts) {
  UaClient client(model_.Port(), "{defaultSecureTokenLifetime: 400000}");
  const Recording recording(client);
  test::FakeClock clock;
  ua::AddressSpace space({}, clock);
  ua::Services services(space, clock, {});
  const auto mute = std::make_shared<ua::Channel>(1, INADDR_LOOPBACK, clock, [](const QByteArray&) {});
  const auto open = std::make_shared<ua::Channel>(2, INADDR_LOOPBACK, clock, [](const QByteArray&) {});
  services.Receive(open, recording.Opening() + Recording::Message(2, 1, recording.BodyOf(ua::Service::kCreateSession)));
  const auto after = [&](std::chrono::seconds time) {
    clock.Advance(time);
    mute->CheckTime();
    open->CheckTime();
    services.Tick();
    return std::tuple(mute->IsClosed(), services.IsIdle(), open->IsClosed());
  };
  EXPECT_EQ(after(9s), std::tuple(false, false, false));
  EXPECT_EQ(after(2s), std::tuple(true, false, false));
  EXPECT_EQ(after(480s), std::tuple(true, true, false));
  EXPECT_EQ(after(30s), std::tuple(true, true, true));
}

TEST_F(Ua, AComputerThatHoldsAllSessionsGivesWayToAnother) {
  UaClient client(model_.Port());
  const Recording recording(client);
  ua::AddressSpace space({}, platform::SystemClock());
  ua::Services services(space, platform::SystemClock(), {});
  std::vector<std::shared_ptr<ua::Channel>> channels;
  const auto connect = [&](std::uint32_t id, in_addr_t host) {
    channels.push_back(std::make_shared<ua::Channel>(id, host, platform::SystemClock(), [](const QByteArray&) {}));
    services.Receive(channels.back(),
                     recording.Opening() + Recording::Message(id, 1, recording.BodyOf(ua::Service::kCreateSession)));
    return services.HasSessionOn(id);
  };
  for (int id = 1; id <= ua::kMostSessions; ++id) ASSERT_TRUE(connect(id, 7)) << id;
  EXPECT_FALSE(connect(100, 7));
  EXPECT_TRUE(connect(101, 8));
  EXPECT_FALSE(services.HasSessionOn(1)) << "the oldest";
  EXPECT_TRUE(services.HasSessionOn(2));
}

TEST(Decoder, RefusesLengthsBeyondItsBytesAndDeepNesting) {
  const auto nested = [](int depth) { return QByteArray(depth - 1, static_cast<char>(ua::Type::kVariant)) + '\0'; };
  EXPECT_NO_THROW(ua::Decoder(nested(8)).Read<ua::Variant>());
  for (const QByteArray& bytes : {nested(9), QByteArray::fromHex("0cffffff7f41"), QByteArray::fromHex("86feffffff")}) {
    EXPECT_THROW(ua::Decoder(bytes).Read<ua::Variant>(), ua::ProtocolError);
  }
}

}  // namespace
}  // namespace qelora::opcgate
