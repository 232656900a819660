// What the suite keeps for itself from one run to the next.

#include <cmath>

#include "journal/faultbook/journal_page.h"
#include "journal/faultbook/mail/message.h"
#include "measurements/psucontrol/psu_state.h"
#include "measurements/scalereader/settings.h"
#include "mutation/reader.h"
#include "platform/event_log.h"
#include "platform/folders.h"
#include "platform/registry.h"
#include "server/logviewctl/journal_export.h"
#include "viewer/recbrowse/archive/server_list.h"

namespace qelora::test {
namespace {

QString RegistryPath() {
  return platform::ConfigFolder() + "registry-user.json";
}

QByteArray RegistryFile() {
  recbrowse::SaveServerList({*recbrowse::ParseServer("10.0.0.5"), *recbrowse::ParseServer("10.0.0.5<10.0.0.1")});
  return ReadFile(RegistryPath());
}

bool UseRegistry(const QByteArray& bytes) {
  Replace(RegistryPath(), bytes);
  const bool has_servers = !recbrowse::LoadServerList().empty();
  const platform::RegistryKey key(platform::Hive::kCurrentUser);
  const bool is_usable = key.Write("new", "1");
  EXPECT_EQ(key.Read("new").has_value(), is_usable);
  EXPECT_TRUE(is_usable || ReadFile(RegistryPath()) == bytes) << "its values are lost";
  QFile::remove(RegistryPath());  // The other readers need the registry too.
  return has_servers && is_usable;
}

QString JournalPath() {
  return platform::DataFolder() + "events.log";
}

QByteArray Journal() {
  for (const char* text : {"writer: <запись>", "qxhost: 1"}) EXPECT_TRUE(platform::ReportEvent({.text = text}));
  return ReadFile(JournalPath());
}

bool ExportJournalAndReadIt(const QByteArray& bytes) {
  Replace(JournalPath(), bytes);
  EXPECT_TRUE(platform::ReportEvent({.text = "newest"}));
  const std::vector<platform::EventRecord> records = platform::ReadEvents(100);
  EXPECT_EQ(records.at(0).text, "newest");
  const auto page = faultbook::ReadJournalPage(AsFile(logviewctl::ExportJournal(records)), 0, 100);
  EXPECT_EQ(page.value().events.size(), records.size());
  return records.size() == 3;
}

QByteArray MailSettingsFile() {
  return "host lab\nport 465\ntls 1\nlogin a\npassword b\nsender a@lab\nrecipient b@lab\n";
}

bool ComposeMail(const QByteArray& bytes) {
  Replace(faultbook::MailSettingsPath(), bytes);
  const std::optional<faultbook::MailSettings> mail = faultbook::LoadMailSettings();
  return mail && !faultbook::ComposeMessage(*mail).isEmpty();
}

QByteArray SupplyState() {
  EXPECT_TRUE(psucontrol::SaveStateFile({.tracking = 1, .outputs = 1, .limits = {5, -5, 0.5, 0.5}}));
  return ReadFile(psucontrol::StateFilePath());
}

bool RestoreSupplyState(const QByteArray& bytes) {
  Replace(psucontrol::StateFilePath(), bytes);
  const std::optional<psucontrol::PsuState> state = psucontrol::LoadStateFile();
  if (!state) return false;
  EXPECT_TRUE(state->tracking >= 0 && state->tracking <= 2 && state->outputs >= 0 && state->outputs <= 1);
  for (const psucontrol::Quantity quantity : psucontrol::kQuantities) {
    EXPECT_LE(std::abs(psucontrol::WithinRange(quantity, state->limits[quantity])), 32);
  }
  return true;
}

QByteArray ScalesRecord() {
  scalereader::Record record;
  record.fill(1);
  EXPECT_TRUE(scalereader::SaveRecordFile(record));
  return ReadFile(scalereader::RecordFilePath());
}

bool ReadScalesRecord(const QByteArray& bytes) {
  Replace(scalereader::RecordFilePath(), bytes);
  return scalereader::LoadRecordFile() != scalereader::Record{};
}

constexpr Reader kInstallationReaders[] = {{"Registry", RegistryFile, UseRegistry},
                                           {"Journal", Journal, ExportJournalAndReadIt},
                                           {"MailSettings", MailSettingsFile, ComposeMail},
                                           {"SupplyState", SupplyState, RestoreSupplyState},
                                           {"ScalesRecord", ScalesRecord, ReadScalesRecord}};
INSTANTIATE_TEST_SUITE_P(Installation, Mutants, testing::ValuesIn(kInstallationReaders),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
