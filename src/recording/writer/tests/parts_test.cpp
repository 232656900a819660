#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QTest>
#include <numeric>

#include "activex/common/tick_list.h"
#include "recording/writer/disk_space.h"
#include "recording/writer/sample_writer.h"
#include "recording/writer/settings.h"
#include "records.h"
#include "support/instrument/running_dialog.h"

namespace qelora::writer {
namespace {

TEST(DiskSpace, ADurationThatDoesNotFitIsShortened) {
  const DiskSpace disk{.free_bytes = 6e6, .total_bytes = 1e8};  // Room for 5 MB.
  EXPECT_EQ(FitDurationToDisk(disk, 5e6, 50), std::nullopt);
  EXPECT_EQ(FitDurationToDisk(disk, 1e7, 100), 47);
  EXPECT_EQ(FitDurationToDisk(disk, 1e9, 100), 10);
}

TEST(SampleWriter, ADiskThatPausesHoldsNobodyUpAndGetsEverySample) {
  const QString path = test::ScratchPath("pipe");
  ASSERT_EQ(::mkfifo(QFile::encodeName(path), 0600), 0);
  const platform::FileDescriptor disk(::open(QFile::encodeName(path), O_RDWR | O_CLOEXEC));
  const auto file = std::make_shared<OutputFile>(path, OutputFile::Mode::kAppend);
  std::vector<float> samples(1'000'000);  // Far more than the pipe holds.
  std::iota(samples.begin(), samples.end(), 0.0f);
  SampleWriter writer;
  constexpr std::size_t kBlock = 250'000;
  for (std::size_t at = 0; at < samples.size(); at += kBlock)
    writer.Write(file, std::span(samples).subspan(at, kBlock));

  std::vector<float> written(samples.size());
  const std::span bytes(reinterpret_cast<char*>(written.data()), written.size() * sizeof(float));
  for (std::size_t done = 0; done < bytes.size();) {
    const ssize_t count = ::read(disk.Get(), &bytes[done], bytes.size() - done);
    ASSERT_GT(count, 0);
    done += count;
  }
  EXPECT_TRUE(written == samples);
}

TEST(SampleWriter, GivesBackTheMemoryThatASlowDiskTook) {
  const auto resident_bytes = [] {
    return QString(test::ReadFile("/proc/self/statm")).section(' ', 1, 1).toDouble() * ::sysconf(_SC_PAGESIZE);
  };
  const QString path = test::ScratchPath("pipe");
  ASSERT_EQ(::mkfifo(QFile::encodeName(path), 0600), 0);
  const platform::FileDescriptor disk(::open(QFile::encodeName(path), O_RDWR | O_CLOEXEC));
  const auto file = std::make_shared<OutputFile>(path, OutputFile::Mode::kAppend);
  const std::vector<float> block(2500);
  constexpr int kBlocks = 20'000;
  SampleWriter writer;
  const double before = resident_bytes();
  for (int i = 0; i < kBlocks; ++i) writer.Write(file, block);
  const double taken = resident_bytes() - before;
  EXPECT_GT(taken, 190e6);

  std::vector<char> buffer(1 << 16);
  for (std::size_t left = kBlocks * block.size() * sizeof(float); left > 0;) {
    const ssize_t count = ::read(disk.Get(), buffer.data(), buffer.size());
    ASSERT_GT(count, 0);
    left -= count;
  }
  EXPECT_TRUE(test::WaitFor([&] { return resident_bytes() - before < 0.3 * taken; })) << resident_bytes() - before;
}

TEST(SettingsFile, IsPlainXmlAndFlagsCountOnlyAsOne) {
  const QString path = ConfigPath("writer.cfg");
  EXPECT_EQ(LoadSettings(path), Settings());
  const Settings settings{"60", "2", true, false, true, {{"Ось <X> & Y"}, {"b", -5}}};
  ASSERT_TRUE(SaveSettings(path, settings));
  EXPECT_EQ(LoadSettings(path), settings);
  EXPECT_EQ(test::RunPython("import sys, xml.etree.ElementTree as x\n"
                            "print(*(e.tag + '=' + e.text.strip()[-3:] for e in x.parse(sys.argv[1]).iter()))",
                            {path})
                .trimmed(),
            "Writer= Duration=60 Preamble=2 StartRecording=1 StartVoice=0 Continuously=1 IgnoredChannels= "
            "IgnoredChannel=& Y IgnoredChannel=b");

  WriteConfig("<StartRecording>-1</StartRecording><StartVoice>true</StartVoice>");
  EXPECT_EQ(LoadSettings(path), (Settings{.duration = "", .preamble = ""}));
  test::WriteFile(path, "<Writer><Duration>7");
  EXPECT_EQ(LoadSettings(path), Settings());
}

TEST(PanelBlock, NamesOutsideTheBlockAreRefused) {
  const Settings present{.ignored_channels = {{"kept"}}};
  const auto names_at = [&](std::int32_t offset, std::int32_t bytes) -> std::optional<std::vector<IgnoredChannel>> {
    const PanelHeader header{.header = {}, .names_offset = offset, .names_bytes = bytes};
    const auto settings = FromPanelBlock(frame::ToBytes(header) + QByteArray("a\0\0\0b\0", 6), present);
    return settings ? std::optional(settings->ignored_channels) : std::nullopt;
  };
  EXPECT_EQ(names_at(324, 6), (std::vector<IgnoredChannel>{{"a"}, {"b"}}));
  EXPECT_EQ(names_at(0, 6), std::vector<IgnoredChannel>{{"kept"}});
  EXPECT_EQ(names_at(324, -2), std::vector<IgnoredChannel>());
  for (const auto& [offset, bytes] : {std::pair{324, 8}, {8, 2}, {INT32_MAX, INT32_MAX}}) {
    EXPECT_EQ(names_at(offset, bytes), std::nullopt) << offset;
  }
}

TEST(ChannelList, TheBoxInTheHeaderFollowsAndRulesTheRows) {
  activex::TickList list({{"-", 24}, {"#", 35}, {"name", 150}});
  list.show();
  auto& all = test::Control<QCheckBox>(list, "check_all");
  test::Click(all);
  EXPECT_EQ(all.checkState(), Qt::Unchecked);
  list.AddRow("a", true);
  list.AddRow("b", true);
  EXPECT_EQ(all.checkState(), Qt::Checked);
  list.SetTicked(1, false);
  EXPECT_EQ(all.checkState(), Qt::PartiallyChecked);
  test::Click(all);
  EXPECT_EQ(list.ClearedNames(), QStringList());
  test::Click(all);
  EXPECT_EQ(list.ClearedNames(), (QStringList{"a", "b"}));
  EXPECT_EQ(all.checkState(), Qt::Unchecked);
}

}  // namespace
}  // namespace qelora::writer
