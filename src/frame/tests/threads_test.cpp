#include <QElapsedTimer>
#include <QThread>
#include <atomic>
#include <semaphore>

#include "frame/calc_thread.h"
#include "frame/dataport_thread.h"
#include "frame/result_queue.h"
#include "support/wait.h"

namespace qelora::frame {
namespace {

using test::WaitFor;

class Counter : public CCustomQelThread {
 public:
  ~Counter() override { Stop(); }

  int Passes() const {
    const Hold hold(*this);
    EXPECT_EQ(begun_, ended_);
    return ended_;
  }

 private:
  Next RunPass() override {
    ++begun_;
    const Hold own(*this);
    std::this_thread::yield();
    ++ended_;
    return Next::kAtOnce;
  }

  int begun_ = 0;
  int ended_ = 0;
};

TEST(QelThread, NoResumeIsLostAndAPausedThreadStops) {
  Counter thread;
  EXPECT_FALSE(thread.Pause()) << "born paused";
  for (int round = 0; round < 100; ++round) {
    const int before = thread.Passes();
    thread.Resume();
    ASSERT_TRUE(WaitFor([&] { return thread.Passes() > before; }));
    ASSERT_TRUE(thread.Pause());
  }
  const int paused_at = thread.Passes();
  test::RunEventsFor(std::chrono::milliseconds(30));
  EXPECT_EQ(thread.Passes(), paused_at);

  thread.Stop();
  thread.Resume();
  EXPECT_FALSE(thread.IsRunning());
}

class Sleeper : public CCustomQelThread {
 public:
  ~Sleeper() override { Stop(); }

  std::atomic<int> passes = 0;

 private:
  Next RunPass() override {
    SleepUntil(Clock::now() + std::chrono::hours(1));
    ++passes;
    return Next::kAfterPollInterval;
  }
};

TEST(QelThread, WhatItsOwnerChangesEndsALongSleep) {
  Sleeper thread;
  thread.Resume();
  QElapsedTimer clock;
  clock.start();
  for (int change = 0; change < 20; ++change) {
    const int before = thread.passes;
    std::ignore = CCustomQelThread::Hold(thread);
    ASSERT_TRUE(WaitFor([&] { return thread.passes > before; }));
  }
  EXPECT_LT(clock.elapsed(), 2000) << "it sleeps for 0.2 s";
}

TEST(CalcThread, RunsAgainWhenResumedDuringItsJob) {
  std::counting_semaphore<> started(0), may_end(0);
  CThreadCalc thread("расчёт", [&, runs = 0]() mutable {
    started.release();
    may_end.acquire();
    return ++runs == 1 ? 5 : -3;
  });
  QSignalSpy done(&thread, &CThreadCalc::Done), failed(&thread, &CThreadCalc::Failed);

  thread.Resume();
  started.acquire();
  thread.Resume();
  may_end.release(3);

  ASSERT_TRUE(WaitFor([&] { return !failed.empty() && !thread.IsRunning(); }));
  EXPECT_EQ(done, QList<QVariantList>{{5}});
  EXPECT_EQ(failed, (QList<QVariantList>{{-3, "расчёт"}}));
}

TEST(CalcThread, MayBeStoppedByItsOwnJob) {
  CThreadCalc thread("расчёт", [&] {
    thread.Stop();
    return 1;
  });
  const QSignalSpy done(&thread, &CThreadCalc::Done);
  thread.Resume();
  ASSERT_TRUE(WaitFor([&] { return !done.empty(); }));
  thread.Resume();
  EXPECT_FALSE(thread.IsRunning());
}

TEST(ResultQueue, KeepsEveryResultOrTheLatest) {
  for (const auto& [delivery, expected] :
       {std::pair{Delivery::kEvery, std::vector{1, 2, 3}}, {Delivery::kLatest, std::vector{3}}}) {
    std::vector<int> received;
    ResultQueue<int> queue(delivery, [&](int result) {
      received.push_back(result);
      QThread::msleep(25);  // longer than a time slice
    });
    queue.Post(0);
    queue.Clear();
    std::jthread([&] {
      for (const int result : {1, 2, 3}) queue.Post(result);
    }).join();
    ASSERT_TRUE(WaitFor([&] { return !received.empty() && received.back() == 3; }));
    EXPECT_EQ(received, expected);
  }
}

TEST(StartRule, RoundsThePresentTime) {
  EXPECT_DOUBLE_EQ(FirstBlockEnd(StartRule::kTenth, 1234.56, 0.1), 1234.7);
  EXPECT_DOUBLE_EQ(FirstBlockEnd(StartRule::kSecond, 1234.56, 0.1), 1235.1);
  EXPECT_DOUBLE_EQ(FirstBlockEnd(StartRule::kTenSeconds, 1234.56, 1), 1231);
  EXPECT_DOUBLE_EQ(FirstBlockEnd(StartRule::kNextSecond, 1234.06, 0.1), 1235.1);
  EXPECT_DOUBLE_EQ(FirstBlockEnd(StartRule::kPastSecond, 1234.56, 1), 1234);
  EXPECT_DOUBLE_EQ(FirstBlockEnd(StartRule::kNow, -2, 1), 0) << "an error code is no time";
}

}  // namespace
}  // namespace qelora::frame
