#include "support/link/link.h"

#include <sched.h>
#include <unistd.h>

#include <QScopeGuard>
#include <cstdlib>
#include <fstream>
#include <stdexcept>

#include "platform/folders.h"

namespace qelora::test {
namespace {

constexpr const char* kHomeVariables[] = {"QELORA_HOME", "QELORA_RUNTIME", "QELORA_RIG"};

bool Shell(const QString& command) {
  return std::system(QString("PATH=$PATH:/usr/sbin; " + command).toLocal8Bit()) == 0;
}

void Insist(const QString& command) {
  if (!Shell(command)) throw std::runtime_error("failed: " + command.toStdString());
}

QList<QByteArray> CurrentHome() {
  QList<QByteArray> values;
  for (const char* variable : kHomeVariables) values << qgetenv(variable);
  return values;
}

}  // namespace

bool EnterOwnNetwork() {
  const auto user = ::geteuid();
  const auto group = ::getegid();
  if (::unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
  std::ofstream("/proc/self/setgroups") << "deny";
  std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
  std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
  // Only a missing right skips the tests. Without the program they fail at their first address.
  return Shell("! command -v ip >/dev/null || ip link set lo up");
}

ExtraAddress::ExtraAddress(const QString& address) : address_(address) {
  Insist("ip address add " + address_ + "/32 dev lo");
}

ExtraAddress::~ExtraAddress() {
  Shell("ip address delete " + address_ + "/32 dev lo");
}

OtherComputer::OtherComputer()
    : network_("/usr/bin/unshare", {"-n", "sh", "-c", "echo made; exec cat"}), resting_home_(CurrentHome()) {
  network_.ReadLine();
  Insist(QString("ip link add near type veth peer name far netns %1 && ip address add %2/24 dev near && "
                 "ip link set near up && nsenter -t %1 -n sh -c "
                 "'ip link set lo up && ip address add %3/24 dev far && ip link set far up'")
             .arg(QString::number(network_.Id()), kOurAddress, kAddress));
  home_ = std::make_unique<Home>();
  SwapHomes();
}

OtherComputer::~OtherComputer() {
  Visit([this] { home_.reset(); });
  Shell("ip link delete near");
}

void OtherComputer::Visit(const std::function<void()>& work) {
  SwapHomes();
  const auto leave = qScopeGuard([this] { SwapHomes(); });
  work();
}

QStringList OtherComputer::Command(const QString& program, const QStringList& arguments) const {
  return QStringList{"-t", QString::number(network_.Id()), "-n", platform::InstallFolder() + program} + arguments;
}

void OtherComputer::SwapHomes() {
  QList<QByteArray> values = std::exchange(resting_home_, CurrentHome());
  for (const char* variable : kHomeVariables) {
    const QByteArray value = values.takeFirst();
    value.isEmpty() ? qunsetenv(variable) : qputenv(variable, value);
  }
}

LinkPeer::LinkPeer() : process_("/usr/bin/env", {"OPENBLAS_NUM_THREADS=1", kPython, QELORA_LINK_PEER}) {}

QString LinkPeer::Run(const QString& line) {
  process_.WriteLine(line);
  const QString answer = process_.ReadLine(2 * kPatience);
  if (!answer.startsWith('=')) throw std::runtime_error(QString(line + ": " + answer).toStdString());
  return answer.mid(1);
}

int CountWrongSamples(std::span<const float> samples, int number, std::int64_t first) {
  constexpr int kRamp = 32'768;
  int wrong = 0;
  for (const float sample : samples) wrong += sample != static_cast<float>(number * kRamp + first++ % kRamp);
  return wrong;
}

void AwaitNoNetpublish() {
  if (!WaitFor([] { return ProcessesInHome("netpublish").isEmpty(); })) throw std::runtime_error("netpublish stays");
}

}  // namespace qelora::test
