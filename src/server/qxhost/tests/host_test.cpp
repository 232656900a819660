#include <gtest/gtest.h>
#include <unistd.h>

#include <latch>

#include "server/qxhost/rack.h"
#include "server/qxhost/usb_watcher.h"
#include "simulator/rig_file.h"
#include "simulator/simulated_module.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::qxhost {
namespace {

/// Stays inside a raw command until it is let go.
struct SlowModule : simulator::SimulatedModule {
  using SimulatedModule::SimulatedModule;

  qxadc::Status Send(const qxadc::CardCommand&) override {
    entered.count_down();
    let_go.wait();
    return qxadc::kOk;
  }

  std::latch entered{1};
  std::latch let_go{1};
};

TEST(Rack, PositionsArePublishedWhileACommandHangs) {
  constexpr qxadc::Address kAddress{15, 0};
  const auto module = std::make_shared<SlowModule>(simulator::ParseRig(test::RigText({{.inputs = {test::Ramp()}}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto table =
      qxadc::SharedMemory::Map(platform::FileDescriptor(::dup(rack.TableDescriptor())), sizeof(qxadc::ModuleTable));
  const auto frames = [&] { return table->As<qxadc::ModuleTable>()->Read(kAddress)->block.flag; };
  rack.Find(kAddress)->Serve({.operation = qxadc::Operation::kStart}, 1);

  const std::jthread caller([&] { rack.Find(kAddress)->Serve({.operation = qxadc::Operation::kSend}, 2); });
  module->entered.wait();
  const std::int64_t before = frames();
  EXPECT_TRUE(test::WaitFor([&] { return frames() > before + 1000; }));
  module->let_go.count_down();
}

TEST(UsbWatcher, OnlyTheModulesVendorCounts) {
  EXPECT_EQ(ModuleChangeOf("add", "7a3c/12/100"), qxadc::DeviceChange::kArrival);
  EXPECT_EQ(ModuleChangeOf("remove", "7a3c/12/100"), qxadc::DeviceChange::kRemoval);
  EXPECT_EQ(ModuleChangeOf("bind", "7a3c/12/100"), std::nullopt);
  EXPECT_EQ(ModuleChangeOf("add", "46d/7a3c/100"), std::nullopt);
}

}  // namespace
}  // namespace qelora::qxhost
