#include "frame/chosen_channels.h"

#include <gtest/gtest.h>

#include "frame/awaited_channel.h"
#include "platform/bytes.h"

namespace qelora::frame {
namespace {

struct ChoiceBlock {
  std::int32_t index = 0;
  std::int32_t id = kUnknownChannelId;
};
constexpr ChannelFields kFields[] = {{offsetof(ChoiceBlock, index), offsetof(ChoiceBlock, id)}};

ChannelInfo LiveInput(const char* name, std::int32_t id, std::int32_t number) {
  return {.id = id, .name = name, .number = number};
}
ChannelInfo ResultOf(const char* name, std::int32_t id, std::int32_t number, bool own = false) {
  return {.id = id, .name = name, .own = own, .virtual_channel = own ? 0 : -1, .number = number, .is_result = true};
}
ChannelInfo PlayedFile(const char* name, std::int32_t place) {
  return {.id = place, .name = name, .number = 900 + place, .from_record = true};
}

/// A program with one chosen channel.
class ProgramOnAChannel {
 public:
  explicit ProgramOnAChannel(const ChannelList& list, ChoiceBlock start = {},
                             SettingsSource source = SettingsSource::kDefaults, bool is_hosted = false)
      : block(start), choice_(kFields, is_hosted) {
    Take(list, source);
    Place(list);
  }
  QString Place(const ChannelList& present) {
    const ChannelList list = Kept(present);
    choice_.Place(block, list);
    return list[block.index].Title();
  }
  /// Picks that entry of the list `shown` when `present` may be newer.
  QString Pick(int index, const ChannelList& shown, const ChannelList& present) {
    block.index = index;
    Take(shown, SettingsSource::kProgram);
    return Place(present);
  }

  /// As a host does, and a user by a list of names.
  QString Name(int index, const ChannelList& list) {
    block.id = kUnknownChannelId;
    return Pick(index, list, list);
  }

  QString TakeFromPanel(ChoiceBlock sent, const ChannelList& list) {
    block = sent;
    Take(list, SettingsSource::kPanel);
    return Place(list);
  }

  bool HasNewScale(const ChannelList& present) {
    Place(present);
    return choice_.HasNewScale(0, Kept(present));
  }

  ChoiceBlock Stored() const {
    ChoiceBlock stored = block;
    choice_.NameMeant(stored);
    return stored;
  }

  ChoiceBlock block;

 private:
  void Take(const ChannelList& list, SettingsSource source) { choice_.Take(block, Kept(list), source); }
  ChannelList Kept(ChannelList list) const {
    choice_.KeepIn(list);
    return list;
  }

  ChosenChannels choice_;
};

const ChannelInfo kA = LiveInput("a", 10, 1), kB = LiveInput("b", 20, 3), kTwin = LiveInput("twin", 20, 2),
                  kC = LiveInput("c", 30, 4);

TEST(AwaitedChannel, IsNotTakenForItsTwin) {
  ChannelInfo b = kB, returned = kB, late_twin = kTwin;
  b.newest = kC.number;
  returned.number = kC.number + 1;
  late_twin.number = kC.number + 2;
  const ChannelInfo twin = ResultOf("twin", kB.id, kTwin.number);
  const ChannelList record({PlayedFile("first", 0), PlayedFile("second", 1), twin});
  const struct {
    ChannelList list;
    int from, to;
  } cases[] = {{ChannelList({kTwin, kA, kB}), 1, 2},
               {ChannelList({kA, kTwin, kC}), 1, -1},
               {ChannelList({kA, kC, kTwin}), 1, 1},
               {ChannelList({kTwin, kA, returned}), -1, 2},
               {ChannelList({late_twin, kA, returned}), -1, 2},
               {record, 1, 1},
               {record, -1, 1}};
  for (const auto& [list, from, to] : cases) {
    AwaitedChannel channel;
    channel.Follow(1, b.id, ChannelList({kA, b, kC}));
    std::int32_t index = from, id = b.id;
    for (int pass = 0; pass < 2; ++pass) channel.Find(index, id, list);
    EXPECT_EQ(index, to);
    EXPECT_EQ(id, b.id);
  }
}

TEST(AwaitedChannel, OutlastsARecordWhateverIsChosenThereAlsoThroughARestart) {
  ChannelInfo c = kC;
  c.newest = c.number;
  const ChannelInfo twin = ResultOf("twin", c.id, 2);
  const ChannelList live({kA, kB, c, twin}), shifted({kB, kA, twin, c});
  const ChannelList record({PlayedFile("first", 0), PlayedFile("second", 1), twin});
  const struct {
    const char* picked;  ///< in the record
    bool is_restarted;
    const char* measured;
  } cases[] = {{"", false, "second"}, {"first", false, "first"}, {"", true, "twin"}, {"first", true, "twin"}};
  for (const auto& [picked, is_restarted, measured] : cases) {
    AwaitedChannel channel;
    ChoiceBlock block;
    const auto apply = [&](const ChannelList& list) {
      for (int pass = 0; pass < 2; ++pass) channel.Find(block.index, block.id, list);
      channel.Follow(block.index, block.id, list);
      return list[block.index].name;
    };
    block.index = 2;
    apply(live);
    apply(record);
    if (*picked) block = {0, kUnknownChannelId};
    apply(record);
    for (int run = 0; is_restarted && run < 2; ++run) {
      channel.Name(block.index, block.id, record);
      channel = {};
      channel.Take(block.index, block.id);
      apply(record);
    }
    EXPECT_EQ(apply(record), measured);
    EXPECT_EQ(apply(live), "c") << measured;
    EXPECT_EQ(apply(shifted), "c") << measured;
  }
}

TEST(ChosenChannels, StayOnTheirChannelThroughChangesOfTheListAndThroughRecords) {
  const ChannelList live({kA, kB, kC});
  ProgramOnAChannel program(live);
  EXPECT_EQ(program.Pick(1, live, live), "b");
  EXPECT_EQ(program.Place(ChannelList({kTwin, kC, kB})), "b");
  const ChannelList without({kA, kC}), turned({kC, kA});
  EXPECT_EQ(program.Place(without), "b (отключен)");
  EXPECT_EQ(program.Place(turned), "b (отключен)");
  EXPECT_EQ(program.Stored().id, 20);
  EXPECT_EQ(program.Stored().index, 2) << "where it stood";
  EXPECT_EQ(program.Pick(program.block.index, turned, turned), "b (отключен)") << "an edit of something else";
  EXPECT_EQ(program.TakeFromPanel(program.Stored(), turned), "b (отключен)");
  EXPECT_EQ(program.Place(ChannelList({kC, LiveInput("b, started again", 20, 5)})), "b, started again");
  EXPECT_EQ(program.Place(live), "b");

  const ChannelList record({PlayedFile("first", 0), PlayedFile("second", 1), PlayedFile("third", 2)});
  EXPECT_EQ(program.Place(record), "second") << "at its place";
  EXPECT_EQ(program.Pick(2, record, record), "third");
  EXPECT_EQ(program.Place(record), "third");
  EXPECT_EQ(program.TakeFromPanel({1, 1}, record), "second");
  EXPECT_EQ(program.Stored().id, 20);
  EXPECT_EQ(program.Place(live), "b") << "A place in a record means nothing afterwards.";
  EXPECT_EQ(program.Pick(2, live, record), "third") << "at the place of what was chosen just before the record began";
  EXPECT_EQ(program.Place(live), "c");
  EXPECT_EQ(program.Pick(1, live, live), "b");

  program.block.id = kUnknownChannelId;
  EXPECT_EQ(program.Pick(0, without, live), "a");
}

TEST(ChosenChannels, StayOnAProgramThatWasStartedAgainWhicheverTwinsComeLater) {
  const auto listed = [](const char* name, std::int32_t number, std::int32_t newest) {
    ChannelInfo channel = ResultOf(name, 20, number);
    channel.newest = newest;
    return channel;
  };
  ProgramOnAChannel program(ChannelList({listed("first run", 1, 1)}));
  EXPECT_EQ(program.Place(ChannelList({listed("second run", 2, 2)})), "second run");
  EXPECT_EQ(program.Place(ChannelList({listed("twin", 3, 3), listed("second run", 2, 3)})), "second run");
  EXPECT_EQ(program.Place(ChannelList({listed("twin", 3, 3)})), "second run (отключен)");
  EXPECT_EQ(program.Place(ChannelList({listed("twin", 3, 4), listed("third run", 4, 4)})), "third run");
}

TEST(ChosenChannels, HaveANewScaleByTheUsersChoiceAlone) {
  const auto in = [](const char* unit, ChannelInfo channel) {
    channel.unit = unit;
    return channel;
  };
  const ChannelInfo force = in("N", kA), acceleration = in("g", kB);
  const ChannelList live({force, acceleration}), without({force});
  const ChannelList record({in("V", PlayedFile("first", 0)), in("Pa", PlayedFile("second", 1))});
  ProgramOnAChannel program(without, {1, kB.id}, SettingsSource::kFile);
  EXPECT_FALSE(program.HasNewScale(without)) << "a stand-in";
  for (const ChannelList& list : {live, without, live, record, live}) EXPECT_FALSE(program.HasNewScale(list));
  program.Pick(0, live, live);
  EXPECT_TRUE(program.HasNewScale(live));
  EXPECT_FALSE(program.HasNewScale(live));
  EXPECT_TRUE(program.HasNewScale(ChannelList({in("kN", kA), acceleration})));

  EXPECT_FALSE(program.HasNewScale(record));
  program.Pick(1, record, record);
  EXPECT_TRUE(program.HasNewScale(record));
  EXPECT_TRUE(program.HasNewScale(live)) << "The view is the record's.";
  program.TakeFromPanel({1, kB.id}, live);
  EXPECT_FALSE(program.HasNewScale(live)) << "It comes with its view.";

  const ChannelList others({force, in("Pa", kC)});
  ProgramOnAChannel early(others, {1, kB.id}, SettingsSource::kFile);
  EXPECT_FALSE(early.HasNewScale(others));
  early.Pick(0, others, others);
  EXPECT_TRUE(early.HasNewScale(others)) << "picked in place of one that was never there";
}

TEST(ChosenChannels, AreNoneOfTheDemonstrationWhenModulesCome) {
  ChannelInfo first = LiveInput("Demo 1", 0, 1), second = LiveInput("Demo 2", 1, 2);
  first.is_demonstration = second.is_demonstration = true;
  const ChannelList demonstration({first, second}), live({kC, LiveInput("late", 77, 5)});
  ProgramOnAChannel program(demonstration);
  EXPECT_EQ(program.Place(live), "c");
  ProgramOnAChannel chooser(demonstration);
  EXPECT_EQ(chooser.Pick(1, demonstration, demonstration), "Demo 2");
  EXPECT_EQ(chooser.Stored().id, kUnknownChannelId);
  const ChannelList results({ResultOf("result", 40, 3)});
  for (const ChannelList& list : {results, demonstration, results}) {
    EXPECT_EQ(chooser.Place(list), list.Names().back()) << "A program that publishes ends the demonstration.";
  }
  EXPECT_EQ(chooser.Place(live), "late");

  ProgramOnAChannel third(demonstration, {2});
  for (const ChannelList& list : {demonstration, results, ChannelList({ResultOf("own", 41, 6, true)})}) {
    third.Place(list);
    EXPECT_EQ(third.Stored().index, 2) << "A restart finds the same place.";
  }
  EXPECT_EQ(third.Place(ChannelList({kA, kB, kC})), "c");

  ProgramOnAChannel beside_a_result(results);
  EXPECT_EQ(beside_a_result.Place(ChannelList({ResultOf("earlier", 42, 7), ResultOf("result", 40, 3)})), "result");
  EXPECT_EQ(beside_a_result.TakeFromPanel(beside_a_result.Stored(), results), "result");
  EXPECT_EQ(beside_a_result.Stored().id, kUnknownChannelId);
  EXPECT_EQ(beside_a_result.Place(ChannelList({kA, ResultOf("result", 40, 3)})), "a");
  ProgramOnAChannel on_a_result(results);
  on_a_result.block.id = kUnknownChannelId;
  EXPECT_EQ(on_a_result.Pick(0, results, results), "result");
  EXPECT_EQ(on_a_result.Place(ChannelList({kA, ResultOf("result", 40, 3)})), "result") << "the user's choice";

  AwaitedChannel channel;
  ChoiceBlock block;
  for (const ChannelList& list : {demonstration, live}) {
    channel.Find(block.index, block.id, list);
    channel.Follow(block.index, block.id, list);
  }
  EXPECT_EQ(live[block.index].name, "c");
  EXPECT_EQ(block.id, kC.id);
}

TEST(ChosenChannels, OfAHostMayBeNamedByTheirPlacesBeforeTheyAreThere) {
  ChannelInfo first = LiveInput("Demo 1", 0, 11), second = LiveInput("Demo 2", 1, 12);
  first.is_demonstration = second.is_demonstration = true;
  const ChannelList demonstration({first, second}), early({kA, kB}), live({kA, kB, kC});
  const ChannelList publishing({kA, kB, ResultOf("own", 41, 6, true)});
  const ChannelList record({PlayedFile("first", 0), PlayedFile("second", 1), PlayedFile("third", 2)});
  const auto hosted = [](const ChannelList& list) {
    return ProgramOnAChannel(list, {}, SettingsSource::kDefaults, true);
  };
  for (const ChannelList& start : {demonstration, early, publishing}) {
    ProgramOnAChannel program = hosted(start);
    EXPECT_EQ(program.Name(2, start), start[1].name);
    EXPECT_EQ(program.Pick(program.block.index, start, start), start[1].name) << "an edit of something else";
    EXPECT_EQ(program.TakeFromPanel(program.Stored(), start), start[1].name);
    EXPECT_EQ(program.Place(early), "b");
    EXPECT_EQ(program.Place(record), "second") << "at its place";
    EXPECT_EQ(program.Name(0, record), "first");
    EXPECT_EQ(program.Place(live), "c");
    EXPECT_EQ(program.Place(ChannelList({kC, kA, kB})), "c");

    for (const int then : {0, 1}) {
      ProgramOnAChannel turned = hosted(start);
      turned.Name(2, start);
      EXPECT_EQ(turned.Name(then, start), start[then].name);
      EXPECT_EQ(turned.Place(live), live[then].name) << "the last one that it named";
    }
    ProgramOnAChannel users(start);
    users.Name(2, start);
    EXPECT_EQ(users.Place(live), "b") << "An oscilloscope proposes the next channel, also behind the last one.";
  }
  ProgramOnAChannel sent = hosted(early);
  sent.Name(2, early);
  EXPECT_EQ(sent.TakeFromPanel({0, kA.id}, early), "a");
  EXPECT_EQ(sent.Place(live), "a");
}

TEST(AwaitedChannel, StaysTheModulesWhileTheDemonstrationStandsInForIt) {
  ChannelInfo first = LiveInput("Demo 1", 0, 11), second = LiveInput("Demo 2", 1, 12);
  first.is_demonstration = second.is_demonstration = true;
  const ChannelList live({kA, kB}), demonstration({first, second});
  AwaitedChannel channel;
  ChoiceBlock block{1, kB.id};
  for (const ChannelList& list : {live, demonstration, demonstration}) {
    channel.Find(block.index, block.id, list);
    channel.Follow(block.index, block.id, list);
  }
  EXPECT_EQ(channel.live().id, kB.id);
  ChoiceBlock stored = block;
  channel.Name(stored.index, stored.id, demonstration);
  EXPECT_EQ(stored.id, kB.id);

  block = {0, kUnknownChannelId};  // Picked in a record.
  for (const ChannelList& list : {ChannelList({PlayedFile("first", 0)}), demonstration}) {
    channel.Find(block.index, block.id, list);
    channel.Follow(block.index, block.id, list);
  }
  EXPECT_EQ(channel.live().id, kB.id);
}

TEST(AwaitedChannel, IsTheModulesThatComeAfterARecordWhereThereWasNothingElse) {
  AwaitedChannel channel;
  ChoiceBlock block;
  const ChannelList record({PlayedFile("first", 0)}), live({kA, kB});
  channel.Find(block.index, block.id, record);
  channel.Follow(block.index, block.id, record);
  channel.Follow(block.index, block.id, ChannelList({ResultOf("own", 41, 6, true)}));
  channel.Find(block.index, block.id, live);
  EXPECT_EQ(block.id, kA.id);
}

TEST(ChosenChannels, AreChosenByTheListThatTheUserSaw) {
  const ChannelList shown({kA, kB, kC});
  const ChannelList present({kC, kA, kB});
  ProgramOnAChannel program(shown);
  EXPECT_EQ(program.Pick(0, shown, present), "a") << "unchanged";
  EXPECT_EQ(program.Pick(1, shown, present), "b");
}

TEST(ChosenChannels, OfAStoredBlockAreFoundByIndexIfThatBearsTheIdentityElseByItAlone) {
  const ChannelList list({kA, kTwin, kB, kC});
  const struct {
    ChoiceBlock stored;
    const char* found;
  } cases[] = {{{2, 20}, "b"}, {{0, 20}, "twin"}, {{0, 30}, "c"}, {{1, -1}, "twin"}, {{900, -1}, "c"}, {{2, 77}, "b"}};
  for (const auto& [stored, found] : cases) {
    for (const SettingsSource source : {SettingsSource::kFile, SettingsSource::kPanel}) {
      EXPECT_EQ(ProgramOnAChannel(list, stored, source).Place(list), found) << stored.index << ' ' << stored.id;
    }
  }
  ProgramOnAChannel waits(list, {2, 77}, SettingsSource::kFile);
  EXPECT_EQ(waits.Stored().id, 77);
  EXPECT_EQ(waits.Place(ChannelList({kA, kC})), "c") << "Nothing else is known of it: the nearest input stands in.";
  EXPECT_EQ(waits.Place(ChannelList({kA, LiveInput("late", 77, 5)})), "late");
  ProgramOnAChannel gives_up(list, {2, 77}, SettingsSource::kFile);
  EXPECT_EQ(gives_up.TakeFromPanel({2, 20}, list), "b");
  EXPECT_EQ(gives_up.Place(ChannelList({kA, kB, LiveInput("late", 77, 5)})), "b") << "which stood in before";

  const ChannelInfo twin = ResultOf("twin", kB.id, kTwin.number);
  const ChannelList record({PlayedFile("first", 0), PlayedFile("second", 1), twin});
  ChoiceBlock stored{1, kB.id};
  for (int run = 0; run < 2; ++run) {
    ProgramOnAChannel started_in_record(record, stored, SettingsSource::kFile);
    stored = started_in_record.Stored();
    EXPECT_EQ(stored.index, 1);
    EXPECT_EQ(started_in_record.Place(ChannelList({twin, kB, kC})), "b");
    EXPECT_EQ(started_in_record.Place(ChannelList({kA, kB, kC, twin})), "b");
  }
}

TEST(ChosenChannels, StayWhenThePanelSendsBackARecordsBlockThatNamesNone) {
  const ChannelList record({PlayedFile("first", 0), PlayedFile("second", 1)});
  ProgramOnAChannel program(record);
  EXPECT_EQ(program.Pick(1, record, record), "second");
  EXPECT_EQ(program.TakeFromPanel(program.Stored(), record), "second");
  EXPECT_EQ(program.Place(ChannelList({kA, kB})), "a");
}

TEST(ChosenChannels, OfABlockWithoutIdentitiesAreFoundByThoseBesideIt) {
  constexpr ChannelFields kIndexOnly[] = {{offsetof(ChoiceBlock, index)}};
  const ChannelList before({kA, kB, kC}), after({kC, kA, kB});
  const auto start_in = [&](const ChannelList& list, ChoiceBlock& block, const std::vector<StoredChannel>& stored) {
    ChosenChannels choice(kIndexOnly);
    choice.Restore(stored);
    choice.Take(block, list, SettingsSource::kFile);
    choice.Place(block, list);
    return choice;
  };
  const auto start_with = [&](ChoiceBlock block, const std::vector<StoredChannel>& stored) {
    start_in(after, block, stored);
    return after[block.index].name;
  };
  ChosenChannels choice(kIndexOnly);
  ChoiceBlock block{1};
  choice.Take(block, before, SettingsSource::kPanel);
  choice.Place(block, before);
  EXPECT_EQ(start_with(block, choice.Stored(before)), "b");
  EXPECT_EQ(start_with({0}, choice.Stored(before)), "c") << "another block than they belong to";
  EXPECT_EQ(start_with(block, {}), "a");
  choice.Place(block, after);
  choice.Take(block, after, SettingsSource::kPanel);
  choice.Place(block, before);
  EXPECT_EQ(before[block.index].name, "b") << "back from the panel as it was";

  const ChannelInfo twin = ResultOf("twin", kB.id, kTwin.number);
  const ChannelList live({kA, kB, twin}), record({PlayedFile("first", 0), PlayedFile("second", 1), twin});
  ChosenChannels in_record = start_in(record, block, choice.Stored(before));
  in_record.NameMeant(block);
  start_in(live, block, in_record.Stored(record));
  EXPECT_EQ(live[block.index].name, "b") << "started and closed in a record";

  ChosenChannels unnamed = start_in(record, block, {});
  ChoiceBlock closed_there = block;
  unnamed.NameMeant(closed_there);
  start_in(live, closed_there, unnamed.Stored(record));
  EXPECT_EQ(live[closed_there.index].name, "b") << "the same with the block of an earlier version";
  unnamed.Place(block, live);
  EXPECT_EQ(live[block.index].name, "b") << "and when it goes on after the record";

  const ChannelList four({kA, kB, kC, twin});
  for (const int sent : {0, 2, 3}) {
    unnamed.Place(block, record);
    unnamed.Take(ChoiceBlock{sent}, record, SettingsSource::kPanel);
    unnamed.Place(block, record);
    unnamed.NameMeant(block);
    EXPECT_EQ(block.index, sent);
    ChoiceBlock started_again = block;
    start_in(record, started_again, unnamed.Stored(record)).Place(started_again, four);
    EXPECT_EQ(started_again.index, sent) << "closed and started in the record";
    unnamed.Place(block, four);
    EXPECT_EQ(block.index, sent) << "from the panel, which knows the live places";
  }

  ChosenChannels on_result = start_in(four, block = {3}, {});
  on_result.Place(block, record);
  EXPECT_EQ(record[block.index].name, "twin");
  on_result.NameMeant(block);
  on_result.Take(block, record, SettingsSource::kPanel);
  on_result.Place(block, record);
  EXPECT_EQ(record[block.index].name, "twin") << "back from the panel beside a record that has not ended it";
  on_result.Place(block, four);
  EXPECT_EQ(four[block.index].name, "twin");
}

TEST(ChosenChannels, NoPublisherTakesAnothersResultUnasked) {
  const ChannelInfo own = ResultOf("own", 5, 8, true), other = ResultOf("other", 6, 9);
  const ChannelList results({other, own});
  constexpr char kNone[] = "канал отключен";
  ProgramOnAChannel program(results);
  EXPECT_EQ(program.block.index, 1) << "its own channel, which it never measures";
  EXPECT_EQ(program.Place(ChannelList({other, own, kA})), "a");
  EXPECT_EQ(program.Place(results), kNone);
  EXPECT_EQ(program.Place(ChannelList({own, kB, kC})), kNone) << "nor any other signal for the one that it is on";
  EXPECT_EQ(program.Place(ChannelList({PlayedFile("first", 0), own})), "first");
  EXPECT_EQ(program.Place(ChannelList({kB, own, kA})), "a");
  EXPECT_EQ(program.Pick(0, results, results), "other") << "but when asked";
  EXPECT_EQ(ProgramOnAChannel(ChannelList({other})).Place(ChannelList({other})), "other")
      << "A program without results may.";
}

}  // namespace
}  // namespace qelora::frame
