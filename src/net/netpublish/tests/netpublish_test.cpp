#include <gmock/gmock.h>

#include "net/netpublish/command_line.h"
#include "net/netpublish/senders.h"
#include "net/netpublish/session.h"
#include "platform/program.h"
#include "platform/text.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/lagging_record.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::netpublish {
namespace {

TEST(CommandLine, TheLevelFollowsItsSwitch) {
  const struct {
    QStringList arguments;
    int level;
    bool compresses;
    bool uses_file;
    const char* description;
  } cases[] = {{{"/V", "4", "-z-", "lab", "more"}, 4, false, true, "lab"},
               {{"/v", "/q", "7"}, 3, true, true, "7"},
               {{"/v", "loud"}, 0, true, true, ""},
               {{"-z"}, 0, true, false, ""}};
  for (const auto& [arguments, level, compresses, uses_file, description] : cases) {
    SCOPED_TRACE(qPrintable(arguments.join(' ')));
    const CommandLine line = ParseCommandLine(arguments);
    EXPECT_EQ(line.log_level, level);
    EXPECT_EQ(line.compresses, compresses);
    EXPECT_EQ(line.start.uses_settings_file, uses_file);
    EXPECT_EQ(line.description, description);
  }
}

TEST(Settings, AShortBlockIsFilledUpAndItsDescriptionKeptWithinItsField) {
  QByteArray block = platform::ProgramName().toUtf8().leftJustified(299, '\0').leftJustified(512, '\xFF');
  EXPECT_EQ(ParseSettings(block)->Description().size(), 102);
  EXPECT_EQ(ParseSettings(block)->selected, Selection());
  EXPECT_EQ(ParseSettings(block.leftJustified(800, '\xFF'))->Description().size(), 109);
  EXPECT_FALSE(ParseSettings(block.first(511)));
  EXPECT_FALSE(ParseSettings(block.replace(0, 1, "N")));
}

TEST(Slots, AComputerWithManyConnectionsGivesWayToOneWithFewer) {
  using platform::Occupant, platform::SlotFor;
  const struct {
    std::vector<Occupant> occupants;
    std::optional<int> slot;
  } cases[] = {{{{7, 1}, {7, 2}, {}}, 2},           {{{7, 3}, {7, 2}, {8, 1}}, 1},
               {{{7, 3}, {8, 2}, {8, 1}}, 2},       {{{7, 1}, {8, 2}, {9, 3}}, std::nullopt},
               {{{7, 3}, {7, 2}, {1, 1, true}}, 2}, {{{7, 3, true}, {8, 2}, {1, 1}}, std::nullopt}};
  for (const auto& [occupants, slot] : cases) EXPECT_EQ(SlotFor(1, occupants), slot);
  EXPECT_EQ(SlotFor(8, std::vector<Occupant>{{7, 1}, {7, 2}, {8, 3}}), std::nullopt);
}

TEST(ChannelSelection, AChoiceOutlivesTheProgramThoughTheChannelHasGotAnotherIdentity) {
  test::Client client;
  test::Publisher unticked("unticked", 1000), ticked("ticked", 1000);
  const int place = client.WaitForChannel("ticked");
  ChannelSelection selection(client);
  Selection one{};
  one[place] = 1;
  selection.Select(one, ListedChannels(client), false);
  ticked.SetID(0, 78);
  selection.MeetNewcomers();
  ChannelSelection next(client);
  next.Load(selection.Selected(), 0, selection.Stored());
  EXPECT_EQ(next.Channels(), std::vector{place});
}

TEST(ChannelSelection, AnUntickedChannelIsNotSentThoughItGetsItsIdentityOnlyOnceItIsListed) {
  test::Client client;
  test::Publisher publisher("unticked", 1000);
  const int place = client.WaitForChannel("unticked");
  ChannelSelection selection(client);
  constexpr int kNotSent = -2;
  selection.Load({}, 0, {{kNotSent, 78}});
  EXPECT_EQ(selection.Channels(), std::vector{place});
  publisher.SetID(0, 78);
  selection.MeetNewcomers();
  EXPECT_THAT(selection.Channels(), testing::IsEmpty());
}

TEST(ChannelSelection, AChannelThatIsAwayStaysChosenThoughItsTwinIsShownAndNot) {
  test::Client client;
  const auto publish = [&](const char* name) {
    auto publisher = std::make_unique<test::Publisher>(name, 1000);
    publisher->SetID(0, 77);
    client.WaitForChannel(name);
    return publisher;
  };
  auto chosen = publish("chosen");
  ChannelSelection selection(client);
  Selection one{};
  one[client.WaitForChannel("chosen")] = 1;
  selection.Select(one, ListedChannels(client), false);

  const auto twin = publish("twin");
  chosen.reset();
  client.WaitForNoChannel("chosen");
  selection.Select({}, ListedChannels(client), false);
  EXPECT_THAT(selection.Channels(), testing::IsEmpty());
  chosen = publish("chosen");
  EXPECT_EQ(selection.Channels(), std::vector{client.WaitForChannel("chosen")});

  selection.MeetNewcomers();
  const auto late_twin = publish("late twin");
  chosen.reset();
  client.WaitForNoChannel("chosen");
  EXPECT_THAT(selection.Channels(), testing::IsEmpty()) << "of a program that was started again, too";
}

TEST(ChannelSelection, WhatIsUntickedJustBeforeARecordBeginsIsNotSentAfterIt) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(2)}});
  test::Client client;
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 2; }));
  ChannelSelection selection(client);
  Selection both{};
  both[0] = both[1] = 1;
  selection.Select(both, ListedChannels(client), false);

  Selection first{};
  first[0] = 1;
  const std::vector<dataport::ChannelRef> shown = ListedChannels(client);
  const test::LaggingRecord record(client);
  while (!client.IsPlayed(0)) selection.MeetNewcomers();  // Also while the server changes its list.
  selection.Select(first, shown, false);
  EXPECT_EQ(selection.Channels(), std::vector{0}) << "at the same place of the record";
  selection.Select(both, ListedChannels(client), true);
  EXPECT_EQ(selection.Channels(), (std::vector{0, 1}));

  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 0; }));
  selection.ForgetRecord();
  EXPECT_EQ(selection.Channels(), std::vector{0});
}

TEST(ChannelSelection, OfABlockWithoutIdentitiesOutlivesTheRecordInWhichItIsLoaded) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(2), test::Dc(3)}});
  test::Client client;
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 3; }));
  const test::LaggingRecord record(client);
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 2; }));
  ChannelSelection selection(client);
  Selection second{};
  second[1] = 1;
  selection.Load(second, 3, {});
  EXPECT_EQ(selection.Channels(), std::vector{1}) << "at the same place of the record";
  const Selection saved = selection.Selected();
  const std::vector<frame::StoredChannel> saved_beside = selection.Stored();

  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(test::WaitFor([&] { return client.IsFileGPS() == 0; }));
  selection.ForgetRecord();
  selection.MeetNewcomers();
  EXPECT_EQ(selection.Channels(), std::vector{1});
  ChannelSelection next(client);
  next.Load(saved, 3, saved_beside);
  EXPECT_EQ(next.Channels(), std::vector{1});
}

TEST(ChannelSelection, AChannelBeyondThoseThatCanBeUntickedIsSentOnceItStandsAmongThem) {
  test::Client client;
  dataport::CDataportCtrl many(nullptr, {.keeps_identities = true});
  ASSERT_EQ(many.ConnectVrtCh(net::kMostChannels + 1), 0);
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == net::kMostChannels + 1; }));
  ChannelSelection unticked(client), of_old_file(client);
  unticked.Load({}, 0, {});
  unticked.Select({}, ListedChannels(client), false);
  of_old_file.Load({}, client.QuanChan(), {});
  ASSERT_EQ(many.DeleteVirtualChannel(0, 1), 0);
  for (const ChannelSelection* selection : {&unticked, &of_old_file}) {
    EXPECT_EQ(selection->Channels(), std::vector{net::kMostChannels - 1});
  }
}

/// Of the channels R1, R2 and so on.
void OpenRecord(test::Client& client, int channels) {
  const QString folder = test::ScratchPath(QString("record%1/").arg(channels));
  for (int channel = 1; channel <= channels; ++channel) {
    const QString stem = folder + QString("sig000%1").arg(channel);
    test::WriteFile(stem + ".anp",
                    QString("R%1\nFRQ 1000\nFORMAT f2\nMAXLEVEL 10\nREFER 0.001\n").arg(channel).toUtf8());
    test::WriteFile(stem + ".ana", QByteArray(4000, '\0'));
  }
  ASSERT_TRUE(platform::WritePathField(client.PointAllInfo().ReaderFolder, folder));
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kEnter;
  client.WaitForChannel(QString("R%1").arg(channels));
}

TEST(ChannelSelection, TheLastInputsAtTheirPlacesStandForARecordsChannelsAlsoWhenTheirModulesAreAway) {
  const test::RigModule stays{.serial = 2, .inputs = {test::Dc(1), test::Dc(1)}};
  const test::Rig rig({{.serial = 1, .inputs = {test::Dc(1), test::Dc(1)}}, stays});
  test::Client client;
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 4; }));
  ChannelSelection selection(client);
  selection.Load({}, 0, {});
  client.SetChannelStatus(-1, 0);
  rig.Rewrite(stays);
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 2; }));
  selection.MeetNewcomers();
  selection.Select({1, 0}, ListedChannels(client), false);
  rig.UnplugAll();
  client.WaitForChannel("Demo 1");
  selection.MeetNewcomers();

  OpenRecord(client, 4);
  EXPECT_EQ(selection.Channels(), (std::vector{0, 2, 3}));
}

TEST(ChannelSelection, APublishedChannelIsAlsoSentBesideARecordThatTakesItsPlace) {
  const test::Rig rig(std::vector<test::RigModule>{});
  test::Client client;
  const test::Publisher result("result", 1000);
  ASSERT_EQ(client.WaitForChannel("result"), 0);
  ChannelSelection selection(client);
  selection.Load({}, 0, {});
  const auto expect_beside_record = [&] {
    const test::LaggingRecord record(client);
    client.WaitForChannel("Tone2");
    EXPECT_EQ(selection.Channels(), (std::vector{0, client.WaitForChannel("result")}));
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    client.WaitForNoChannel("Tone2");
  };
  expect_beside_record();
  rig.Rewrite({{.inputs = {test::Dc(1)}}});
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 2; }));
  selection.MeetNewcomers();
  expect_beside_record();
}

TEST(ChannelSelection, WhatIsTickedInARecordIsSentAlsoBesideAnotherOneAndWhenAPublishedChannelHasLeft) {
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(1), test::Dc(1)}});
  test::Client client;
  ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 3; }));
  ChannelSelection selection(client);
  selection.Load({}, 0, {});
  OpenRecord(client, 2);
  std::optional<test::Publisher> leaves(std::in_place, "leaves", 1000);
  client.WaitForChannel("leaves");
  const test::Publisher ticked("ticked", 1000);
  client.WaitForChannel("ticked");
  const test::Publisher unticked("unticked", 1000);
  client.WaitForChannel("unticked");
  selection.Select({0, 1, 0, 1, 0}, ListedChannels(client), true);
  leaves.reset();
  client.WaitForNoChannel("leaves");
  EXPECT_EQ(selection.Channels(), (std::vector{1, client.WaitForChannel("ticked")}));
  OpenRecord(client, 3);
  EXPECT_EQ(selection.Channels(), (std::vector{1, 2, client.WaitForChannel("ticked")}));
}

TEST(ChannelSelection, ADamagedFileOfIdentitiesChoosesNothing) {
  test::Client client;
  client.WaitForChannel("Demo 2");
  ChannelSelection selection(client);
  selection.Load({}, 0, {{-100'000'000, frame::kUnknownChannelId}});
  EXPECT_EQ(selection.Channels(), (std::vector{0, 1}));
}

TEST(Report, ADurationShowsOnlyThePartsThatItHas) {
  for (const auto& [seconds, text] :
       {std::pair{7, "07 cекунд"}, {307, "05:07"}, {3607, "01:00:07"}, {173'107, "2 дней 00:05:07"}}) {
    EXPECT_EQ(DurationText(seconds), text);
  }
}

}  // namespace
}  // namespace qelora::netpublish
