#include "analysis/common/validation.h"

#include <gtest/gtest.h>

namespace qelora::analysis {
namespace {

TEST(IdToFind, LeadsToTheChannelThatIsMeant) {
  constexpr std::int32_t kUnknown = frame::kUnknownChannelId;
  const frame::ChannelList channels({{.id = 5}, {.id = 6}, {.id = 7}});
  const struct {
    const char* name;
    ChannelChoice in_use;
    ChannelChoice wanted;
    int expected;
  } cases[] = {{"a new index", {0, 5}, {2, 5}, 2},
               {"a channel that has moved", {0, 6}, {0, 6}, 1},
               {"a file, since which the list has changed", {0, kUnknown}, {0, 7}, 2},
               {"a file whose channel is gone", {0, kUnknown}, {1, 9}, 1}};
  for (auto [name, in_use, wanted, expected] : cases) {
    wanted.id = IdToFind(wanted, in_use, channels);
    channels.Resolve(wanted.index, wanted.id);
    EXPECT_EQ(wanted.index, expected) << name;
  }
}

}  // namespace
}  // namespace qelora::analysis
