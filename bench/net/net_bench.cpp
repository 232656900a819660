#include <zlib.h>

#include <QElapsedTimer>
#include <algorithm>
#include <cmath>
#include <random>
#include <stdexcept>

#include "net/common/stream.h"
#include "net/netfetch/feed.h"
#include "support/client/client.h"
#include "support/link/link.h"
#include "support/network.h"
#include "support/rig.h"
#include "support/speed_target.h"

namespace qelora::net {
namespace {

constexpr int kRateHz = 25'000;
constexpr int kSenders = 16;
constexpr int kChannelsEach = 16;

const bool kHasOwnNetwork = test::EnterOwnNetwork();

void Require(bool condition, const char* failure) {
  if (!condition) throw std::runtime_error(failure);
}

/// Without the server's rings, which the process only maps.
double OwnMegabytes(qint64 process) {
  const QByteArray status = test::ReadFile(QString("/proc/%1/status").arg(process));
  const double shared_kb = status.mid(status.indexOf("RssShmem:")).simplified().split(' ').at(1).toDouble();
  return test::ResidentMegabytes(process) - shared_kb / 1024;
}

double LoadPercent(qint64 process, const std::function<void()>& meanwhile) {
  QElapsedTimer timer;
  timer.start();
  const double before_s = test::CpuSeconds(process);
  meanwhile();
  return 1e5 * (test::CpuSeconds(process) - before_s) / static_cast<double>(timer.elapsed());
}

struct Figures {
  double load_percent = 0;
  double megabytes = 0;
  double delay_s = 0;
  double wrong_samples = 0;
};

Figures FetchForAMinute() {
  Require(kHasOwnNetwork, test::kNoOwnNetwork);
  test::Client client;
  client.WaitSeconds(0, 0.1);
  test::LinkPeer peer;
  QStringList addresses;
  for (int host = 2; host < 2 + kSenders; ++host) {
    peer.Run(QString::asprintf("Sender(%d, %.3f).stream(%d)", host, client.GetStartTime(), kChannelsEach));
    addresses << QString("127.0.0.%1").arg(host);
  }
  const test::Process fetch("netfetch", addresses);
  constexpr int kChannels = kSenders * kChannelsEach;
  Require(test::WaitFor([&] { return client.QuanChan() == kChannels; }), "the channels do not come");
  // What lies before a channel's first sample was never sent, and must not count as lost.
  for (int channel = 0; channel < kChannels; ++channel) client.WaitSeconds(channel, 1.0 / kRateHz);
  test::RunEventsFor(std::chrono::seconds(1));

  Figures figures;
  std::vector<std::int64_t> checked;
  for (int channel = 0; channel < kChannels; ++channel) checked.push_back(client.CurrentSample(channel));
  std::vector<float> block;
  figures.load_percent = LoadPercent(fetch.Id(), [&] {
    for (const double end_s = client.WorkingTime() + 60; client.WorkingTime() < end_s;) {
      test::RunEventsFor(std::chrono::milliseconds(30));
      for (int channel = 0; channel < kChannels; ++channel) {
        const double sender_s = client.WorkingTime();
        const std::int64_t end = client.CurrentSample(channel);
        figures.delay_s = std::max(figures.delay_s, sender_s - static_cast<double>(end) / kRateHz);
        block.resize(end - checked[channel]);
        client.GetSamples(channel, 0, end, block);
        figures.wrong_samples +=
            test::CountWrongSamples(block, 2 * kChannelsEach + channel, std::exchange(checked[channel], end));
      }
    }
  });
  figures.megabytes = OwnMegabytes(fetch.Id());
  return figures;
}

const Figures& Fetched() {
  static const Figures figures = FetchForAMinute();
  return figures;
}

const bench::SpeedTarget kFetchLoss("netfetch: 256 channels for a minute, samples lost", 0,
                                    [] { return Fetched().wrong_samples; });
const bench::SpeedTarget kFetchDelay("netfetch: 256 channels, greatest delay, s", 0.3,
                                     [] { return Fetched().delay_s; });
const bench::SpeedTarget kFetchMemory("netfetch: 256 channels, MB without the rings", 100,
                                      [] { return Fetched().megabytes; });
const bench::SpeedTarget kFetchLoad("netfetch: 256 raw channels, % of a core", 6,
                                    [] { return Fetched().load_percent; });

struct Sent {
  QString input;  ///< on every channel
  const char* packing;
  double least_share;  ///< of the samples' size
};

Figures Publish(int channels, int receivers, const Sent& sent) {
  Require(kHasOwnNetwork, test::kNoOwnNetwork);
  const test::ExtraAddress address("10.9.0.1");
  std::vector<test::RigModule> modules;
  for (int serial = 1; serial <= channels / 8; ++serial)
    modules.push_back({.serial = serial, .inputs = QStringList(8, sent.input)});
  const test::Rig rig(modules);
  test::Client client;
  client.WaitSeconds(0, 0.1);
  Require(client.QuanChan() == channels, "the rig is incomplete");
  test::AwaitNoNetpublish();
  const test::Process publish("netpublish", {"/q", sent.packing});
  test::LinkPeer peer;
  peer.Run(QString("totals = [drain('10.9.0.1') for _ in range(%1)]").arg(receivers));
  client.WaitSeconds(0, 3);
  constexpr int kMeasuredS = 10;
  peer.Run("before = sum(total[0] for total in totals)");
  const double load_percent = LoadPercent(publish.Id(), [&] { client.WaitSeconds(0, kMeasuredS); });
  const double due_bytes = 1.0 * sizeof(float) * kRateHz * kMeasuredS * channels * receivers;
  Require(peer.Number("sum(total[0] for total in totals) - before") >= sent.least_share * due_bytes,
          "the receivers fall behind");
  return {load_percent, test::ResidentMegabytes(publish.Id())};
}

const Sent kRaw{test::Ramp(), "/z-", 0.95};
const Sent kPacked{test::Sum({test::Sine(202.5, 1), test::Noise(2, 7)}), "/z+", 0.6};

const Figures& Idle() {
  static const Figures figures = Publish(8, 0, kRaw);
  return figures;
}

const bench::SpeedTarget kPublishLoad("netpublish: 200 raw channels to ten receivers, % of a core", 40,
                                      [] { return Publish(200, 10, kRaw).load_percent; });
const bench::SpeedTarget kPackedLoad("netpublish: 80 packed channels to ten receivers, % of a core", 30,
                                     [] { return Publish(80, 10, kPacked).load_percent; });
const bench::SpeedTarget kIdleLoad("netpublish: no receiver, % of a core", 0.25, [] { return Idle().load_percent; });
const bench::SpeedTarget kIdleMemory("netpublish: no receiver, MB resident", 45, [] { return Idle().megabytes; });

/// A tenth of a second of a tone with noise, from a 16-bit converter.
std::vector<float> MeasuredBlock() {
  std::mt19937 random;
  std::normal_distribution<double> noise(0, 3);
  std::vector<float> samples;
  for (int i = 0; i < kRateHz / 10; ++i)
    samples.push_back(0.305f * std::round(3000 * std::sin(0.1 * i) + noise(random)));
  return samples;
}

const bench::SpeedTarget kPacking("netpublish: encoding and packing a block / zlib", 0.8, [] {
  const std::vector<float> samples = MeasuredBlock();
  MessagePacker packer;
  QByteArray message;
  std::vector<Bytef> room(kLongestMessage);
  return bench::Ratio(
      [&] {
        EncodeSamples({0, 1, {}, samples}, message);
        benchmark::DoNotOptimize(packer.Pack(message));
      },
      [&] {
        uLongf size = room.size();
        ::compress(room.data(), &size, reinterpret_cast<const Bytef*>(samples.data()), samples.size() * sizeof(float));
      });
});

const bench::SpeedTarget kUnpacking("netfetch: unpacking, checking and queueing a block / zlib", 0.9, [] {
  std::vector<float> samples = MeasuredBlock();
  MessagePacker packer;
  QByteArray message;
  EncodeSamples({0, 1, {}, samples}, message);
  message = packer.Pack(message).toByteArray();
  netfetch::Feed feed;
  feed.Describe({{"tone", "mV", "", kRateHz}}, {});
  const auto channel = feed.Channels().front();
  std::vector<Bytef> room(kLongestMessage);
  return bench::Ratio(
      [&] {
        feed.Put(DecodeSamples(packer.Unpack(message).value(), samples).value(), 0);
        channel->Take(samples);
      },
      [&] {
        uLongf size = room.size();
        ::uncompress(room.data(), &size, reinterpret_cast<const Bytef*>(message.constData()) + sizeof(NetMsgHeader),
                     message.size() - sizeof(NetMsgHeader));
      });
});

}  // namespace
}  // namespace qelora::net
