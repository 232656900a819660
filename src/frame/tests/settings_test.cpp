#include "frame/channel_list.h"
#include "frame/settings_block.h"
#include "support/home.h"

namespace qelora::frame {
namespace {

QByteArray BlockOf(const QByteArray& identity, int size = 312) {
  return identity.leftJustified(300, 0).leftJustified(size, 1);
}

TEST(SettingsBlock, ChecksSizeAndIdentityOnEachRoad) {
  static constexpr ByteRange kCleared[] = {{304, 4}};
  const SettingsBlock rules("meter",
                            {.identity = Identity::kAnsi,
                             .file_check = IdentityCheck::kIgnoreCase,
                             .panel_check = IdentityCheck::kExact,
                             .cleared_on_load = kCleared},
                            312);
  const struct {
    QByteArray block;
    bool from_file, from_panel;
  } cases[] = {
      {BlockOf("meter.exe"), true, true},
      {BlockOf("Meter.EXE"), true, false},
      {BlockOf("other.exe"), false, false},
      {BlockOf("meter.exe", 311), false, false},
      {BlockOf("meter.exe", 313), false, false},
      {QByteArray(312, 'm'), false, false},
      {QByteArray(), false, false},
  };
  const QString path = test::ScratchPath("meter.cfg");
  for (const auto& [block, from_file, from_panel] : cases) {
    EXPECT_EQ(rules.Load(test::WriteFile(path, block)).has_value(), from_file) << block.left(10).constData();
    EXPECT_EQ(rules.AcceptsFromPanel(block), from_panel) << block.left(10).constData();
  }
  EXPECT_EQ(rules.Load(test::WriteFile(path, BlockOf("meter.exe")))->mid(300).toHex(), "010101010000000001010101");
}

TEST(SettingsBlock, WritesAWideHeaderAndNothingElse) {
  const SettingsBlock rules("ab", {.identity = Identity::kUtf16}, 606);
  QByteArray block(606, '\x7F');
  rules.WriteIdentity(block);
  rules.WritePanelWord(block, 0x0102);
  EXPECT_EQ(block, QByteArray("a\0b\0.\0e\0x\0e", 11).leftJustified(600, 0) + QByteArray::fromHex("020100007f7f"));
}

TEST(Limit, CatchesNanAndBothEnds) {
  for (auto [value, expected] : {std::pair{NAN, 1.0f}, {INFINITY, 5.0f}, {-3.0f, 1.0f}, {2.5f, 2.5f}}) {
    Limit(value, 1, 5);
    EXPECT_EQ(value, expected);
  }
}

TEST(ChannelList, AnIndexMovesIntoTheListAndOffTheProgramsOwnChannels) {
  const ChannelList list({{.id = 10, .own = true}, {.id = -20}, {.id = 30}, {.id = 40, .own = true}});
  for (auto [index, expected] : {std::pair{900, 2}, {3, 2}, {2, 2}, {0, 1}, {INT_MIN, 1}}) {
    list.Resolve(index);
    EXPECT_EQ(index, expected);
  }
}

}  // namespace
}  // namespace qelora::frame
