#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/socket.h>

#include <QDir>
#include <QEventLoop>
#include <csignal>

#include "platform/event_log.h"
#include "platform/file_lock.h"
#include "platform/folders.h"
#include "platform/messaging/envelope.h"
#include "platform/messaging/window_table.h"
#include "platform/named_mapping.h"
#include "platform/program.h"
#include "platform/registry.h"
#include "platform/robust_mutex.h"
#include "platform/single_instance.h"
#include "platform/thread_priority.h"
#include "support/home.h"
#include "support/process.h"
#include "support/suspend.h"

namespace qelora::platform {
namespace {

using namespace std::chrono_literals;

struct Peer : test::Process {
  Peer() : Process("platform_peer"), window(ReadLine().toUInt()) {}
  WindowId window;
};

QStringList RuntimeFiles() {
  return QDir(RuntimeFolder()).entryList(QDir::Files | QDir::System);
}

TEST(NamedMapping, IsSharedWhileUsedFreshAfterCrashesAndRemovedByItsLastUser) {
  Peer first;
  Peer second;
  EXPECT_EQ(NamedMapping::OpenExisting("block").value().Bytes().back(), std::byte{1});
  EXPECT_FALSE(NamedMapping::Open("block", 8192));
  first.Kill();
  EXPECT_FALSE(NamedMapping::Open("block", 4096).value().IsFresh());
  second.Kill();

  auto mapping = NamedMapping::Open("block", 4096);
  EXPECT_TRUE(mapping.value().IsFresh());
  EXPECT_EQ(mapping->Bytes().back(), std::byte{0});
  mapping.reset();
  EXPECT_FALSE(NamedMapping::OpenExisting("block"));
  EXPECT_FALSE(RuntimeFiles().contains("block"));
}

TEST(NamedMapping, AProcessThatIsStoppedWhileItJoinsHoldsNobodyUpAndLaterJoinsTheOthers) {
  test::Process stopped("platform_peer", {"stop"});
  ASSERT_EQ(stopped.ReadLine(), "joining");
  ASSERT_TRUE(test::WaitUntilStopped(stopped.Id()));
  Peer passing;
  ASSERT_TRUE(IsWindow(passing.window));
  passing.Signal(SIGTERM);
  ASSERT_EQ(passing.WaitForExit(), 0);

  std::optional<Peer> staying(std::in_place);
  NamedMapping::OpenExisting("block").value().Bytes().back() = std::byte{7};
  stopped.Signal(SIGCONT);
  ASSERT_TRUE(IsWindow(stopped.ReadLine().toUInt()));
  staying.reset();
  EXPECT_EQ(NamedMapping::OpenExisting("block").value().Bytes().back(), std::byte{7});
}

TEST(NamedMapping, ALastUserThatIsStoppedWhileItLeavesIsPassedOver) {
  const FileDescriptor leaver(::open(QFile::encodeName(test::WriteFile(RuntimePath("block"), "old")), O_RDWR));
  ASSERT_TRUE(LockByte(leaver.Get(), 1, LockKind::kExclusive, LockWait::kTry));
  const auto mapping = NamedMapping::Open("block", 3);
  EXPECT_EQ(mapping.value().Bytes().front(), std::byte{0});
  EXPECT_FALSE(NamedMapping::Open("block", 3).value().IsFresh());
}

TEST(Registry, AWriterThatIsStoppedCostsOthersTheirWriteButNotTheirProgress) {
  const FileDescriptor stopped = OpenLocked(ConfigFolder() + "registry-user.json.lock", LockWait::kWait);
  EXPECT_FALSE(RegistryKey(Hive::kCurrentUser).Write("name", "value"));
}

TEST(Registry, AFolderThatCannotBeWrittenCostsTheWriteButNoTime) {
  test::WriteFile(qEnvironmentVariable("QELORA_HOME") + "/config", "no folder");
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(RegistryKey(Hive::kCurrentUser).ReadOrStore("name", "value"), "value");
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST(Mutexes, PassOnWhenTheirHolderIsKilled) {
  Peer peer;
  const auto mapping = NamedMapping::OpenExisting("block");
  RobustMutex& robust = *mapping.value().As<RobustMutex>();
  EXPECT_FALSE(NamedMutex::TryLock("peer"));
  EXPECT_FALSE(robust.try_lock());
  peer.Kill();
  EXPECT_TRUE(NamedMutex::TryLock("peer"));
  ASSERT_TRUE(robust.try_lock());
  robust.unlock();
}

TEST(Homes, SeeNothingOfEachOther) {
  const Peer peer;
  RegistryKey(Hive::kCurrentUser).Write("name", "value");
  ReportEvent({.text = "entry"});

  const test::Home other;
  EXPECT_TRUE(NamedMutex::TryLock("peer"));
  EXPECT_FALSE(NamedMapping::OpenExisting("block"));
  EXPECT_FALSE(IsWindow(peer.window));
  EXPECT_FALSE(RegistryKey(Hive::kCurrentUser).Exists());
  EXPECT_TRUE(RegistryKey(Hive::kLocalMachine).Exists());
  EXPECT_TRUE(ReadEvents(10).empty());
}

TEST(Window, IsFoundWhileItLivesAndLeavesNothingWhenKilled) {
  Peer peer;
  const Window child("child", {}, peer.window);
  EXPECT_EQ(FindWindow("peer"), peer.window);
  EXPECT_EQ(FindWindow("child"), kNoWindow);
  EXPECT_EQ(DescribeWindow(peer.window).value().process, peer.Id());
  EXPECT_EQ(DescribeWindow(child.Id()).value().parent, peer.window);

  peer.Kill();
  EXPECT_FALSE(IsWindow(peer.window));
  EXPECT_FALSE(PostMessage(peer.window, {WM_USER}));
  const Window next("next");
  EXPECT_NE(next.Id(), peer.window);
  EXPECT_EQ(RuntimeFiles().filter("window-").size(), 2);
}

TEST(Window, SenderServesTheAnswerWhileItWaitsButKeepsPostsForLater) {
  // Longer than a socket address can be.
  qputenv("QELORA_RUNTIME", test::ScratchPath(QString(120, 'r')).toUtf8());
  const Peer peer;
  QByteArray block(1 << 20, Qt::Uninitialized);
  std::iota(block.begin(), block.end(), 0);
  std::vector<Message> received;
  const Window panel("panel", [&](const Message& message) {
    received.push_back(message);
    return 41;
  });

  PostMessage(panel.Id(), {WM_USER});
  EXPECT_EQ(SendMessage(peer.window, CopyData(panel.Id(), 3, block), test::kPatience), 42);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_EQ(received[0].lparam, 3);
  EXPECT_TRUE(received[0].data == block);
  EXPECT_TRUE(test::WaitFor([&] { return received.size() == 2; }));
}

TEST(Window, StoppedReceiverBlocksNoPosterAndTimesASenderOut) {
  const Peer peer;
  ASSERT_TRUE(test::Suspend(peer.Id()));
  EXPECT_FALSE(SendMessage(peer.window, {WM_USER}, 50ms));
  int accepted = 0;
  for (int i = 0; i < 6000; ++i) accepted += PostMessage(peer.window, {WM_USER});
  EXPECT_GE(accepted, 100);

  peer.Signal(SIGCONT);
  EXPECT_TRUE(test::WaitFor([&] { return SendMessage(peer.window, {WM_USER}) == WM_USER; }));
}

TEST(Window, PostsKeepTheirOrderAlsoWhileAHandlerRunsAModalLoop) {
  constexpr int kCount = 300;
  std::vector<std::int64_t> received;
  std::optional<Window> window;
  window.emplace("window", [&](const Message& message) {
    received.push_back(message.wparam);
    if (message.wparam == 0) {
      EXPECT_TRUE(test::WaitFor([&] { return !window; }));
    }
    if (message.wparam == kCount - 1) window.reset();
    return 0;
  });
  for (int i = 0; i < kCount; ++i) BroadcastMessage({WM_USER, i});
  ASSERT_TRUE(test::WaitFor([&] { return received.size() == kCount; }));
  EXPECT_TRUE(std::ranges::is_sorted(received));
}

TEST(Window, DropsMalformedMessages) {
  int handled = 0;
  const Window window("window", [&](const Message&) { return ++handled; });
  const sockaddr_un address = WindowTable::Current()->AddressOf(window.Id());
  const Envelope malformed[] = {{0x12345678, WM_USER, 0, 0, 0},
                                {Envelope::kPosted, WM_USER, 0, 0, -1},
                                {Envelope::kSent, WM_USER, 0, 0, std::int64_t{1} << 40},
                                {Envelope::kPosted, WM_USER, 0, 0, 100}};
  for (const Envelope& envelope : malformed) {
    const FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM, 0));
    ASSERT_EQ(::connect(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_GT(::write(socket.Get(), &envelope, sizeof envelope), 0);
  }
  EXPECT_EQ(SendMessage(window.Id(), {WM_USER}), 1);
  test::RunEventsFor(10ms);
  EXPECT_EQ(handled, 1);
}

TEST(SingleInstance, SecondStartActivatesTheWindowThatAnswers) {
  const Window bystander("bystander", [](const Message&) { return 1; });
  const Peer peer;
  EXPECT_FALSE(ClaimSingleInstance("peer"));
  EXPECT_TRUE(test::WaitFor([&] { return ActivateRunningInstance(RegisterWindowMessage("peer")) == peer.window; }));
}

TEST(SingleInstance, IsAskedThoughAnOlderProgramBesideItAnswersToo) {
  int asked = 0;
  const std::uint32_t activation = RegisterWindowMessage("shared");
  const auto answer = [&](const Message& message) { return ++asked, message.id; };
  const Window beside("beside", answer);
  const Window instance("instance", answer);
  EXPECT_EQ(ActivateRunningInstance(activation), beside.Id());
  EXPECT_EQ(asked, 2);
}

TEST(Program, TerminationSignalClosesItWithZeroAndItsFilesGo) {
  Peer peer;
  peer.Signal(SIGTERM);
  EXPECT_EQ(peer.WaitForExit(), 0);
  EXPECT_EQ(RuntimeFiles(), QStringList());
}

TEST(Program, DetachedStartInheritsNoOpenFile) {
  const FileDescriptor inheritable(::dup(STDERR_FILENO));
  EXPECT_FALSE(StartDetached(InstallFolder() + "absent.exe"));
  const std::optional<qint64> process = StartDetached("/bin/sleep.exe", {"600"});
  ASSERT_TRUE(process);
  const QString descriptors = QString("/proc/%1/fd").arg(*process);
  EXPECT_TRUE(
      test::WaitFor([&] { return QDir(descriptors).entryList({"[0-9]*"}, QDir::System | QDir::Files).size() == 3; }));
  EXPECT_EQ(QFile::symLinkTarget(descriptors + "/1"), "/dev/null");
}

TEST(Program, ARaisedPriorityReachesLaterThreadsButNoDetachedProgram) {
  int policy = 0;
  std::optional<qint64> process;
  std::jthread([&] {
    RaiseThreadPriority();
    std::jthread([&] { policy = ::sched_getscheduler(0); }).join();
    process = StartDetached("/bin/sleep", {"600"});
  }).join();
  if (policy != SCHED_RR) GTEST_SKIP() << "this user may not run anything in real time";
  ASSERT_TRUE(process);
  EXPECT_EQ(::sched_getscheduler(static_cast<pid_t>(*process)), SCHED_OTHER);
}

TEST(Clock, CountsTheTimeThatTheComputerHasSlept) {
  // Inside, the computer seems to have slept for a day.
  test::Process inside("/usr/bin/unshare",
                       {"-r", "--time", "--boottime", "86400", "--fork", InstallFolder() + "platform_peer", "slept"});
  if (inside.WaitForExit() != 0) GTEST_SKIP() << "this user may not have a time namespace";
  EXPECT_GE(inside.ReadLine().toInt(), 24 * 60);
}

TEST(Stores, LoseNothingToConcurrentWriters) {
  test::Process writers[] = {test::Process("platform_peer", {"write", "A"}),
                             test::Process("platform_peer", {"write", "B"}),
                             test::Process("platform_peer", {"write", "C"})};
  for (test::Process& writer : writers) ASSERT_EQ(writer.WaitForExit(), 0);

  const RegistryKey key(Hive::kCurrentUser);
  for (const QString tag : {"A", "B", "C"}) {
    for (int i = 0; i < 10; ++i) EXPECT_EQ(key.Read(tag.toLower() + QString::number(i)), tag);
  }
  EXPECT_EQ(key.ReadOrStore("a0", "other"), "A");

  QHash<QChar, int> next{{'A', 499}, {'B', 499}, {'C', 499}};
  const std::vector<EventRecord> records = ReadEvents(2000);
  EXPECT_EQ(records.size(), 1500u);
  for (const EventRecord& record : records) ASSERT_EQ(record.text.mid(1).toInt(), next[record.text[0]]--);
}

TEST(Stores, AreReadWhileAStalledProcessHoldsTheirLocks) {
  const RegistryKey key(Hive::kCurrentUser);
  key.Write("name", "value");
  ReportEvent({.text = "entry"});
  const FileDescriptor hive = OpenLocked(ConfigFolder() + "registry-user.json.lock", LockWait::kTry);
  const FileDescriptor log = OpenLocked(DataFolder() + "events.log", LockWait::kTry);
  EXPECT_EQ(key.ReadOrStore("name", "other"), "value");
  EXPECT_EQ(ReadEvents(10).size(), 1u);
}

TEST(EventLog, StaysBoundedAndKeepsTheNewest) {
  for (std::uint32_t id = 1; id <= 700; ++id) ReportEvent({.id = id, .text = QString(30000, 'x')});
  ReportEvent({.text = "foreign", .source = "other"});
  const std::vector<EventRecord> records = ReadEvents(1000);
  EXPECT_GT(records.size(), 100u);
  EXPECT_LT(records.size(), 300u);
  for (std::size_t i = 0; i < records.size(); ++i) ASSERT_EQ(records[i].id, 700 - i);
}

}  // namespace
}  // namespace qelora::platform
