#include "registration/autolog/session.h"

#include <algorithm>

#include "formats/folder_list.h"
#include "qxadc/device_type.h"
#include "qxadc/status.h"
#include "registration/autolog/card/names.h"
#include "registration/autolog/card/upload.h"
#include "registration/autolog/journal.h"
#include "server/pathctl/suite_files.h"

namespace qelora::autolog {

std::vector<RecorderEntry> ServerModules(const dataport::CDataportCtrl& port) {
  std::vector<RecorderEntry> modules;
  for (int channel = 0; channel < port.QuanChan(); ++channel) {
    constexpr int kConverterStatuses[] = {0, 1, 4};  // input, output, switched off
    if (std::ranges::count(kConverterStatuses, port.GetStatus(channel)) == 0) continue;
    const int type = port.TypeAdc(channel);
    const int number = port.NumDSP(channel);
    const auto is_it = [&](const RecorderEntry& entry) { return entry.type == type && entry.number == number; };
    if (std::ranges::none_of(modules, is_it)) modules.push_back({type, number, 0, port.GroupName(channel)});
  }
  return modules;
}

Session::Session(dataport::CDataportCtrl& port, SessionEvents events, std::stop_token stop)
    : port_(port), events_(std::move(events)), stop_(std::move(stop)), card_(device_, events_.report) {}

DeviceList Session::BuildDeviceList() {
  entries_ = FindRecorders();
  if (entries_.empty()) {
    device_.Close();  // It may come back, and could not be measured then until the user has read of its loss.
    return {};
  }
  const auto known = std::ranges::find(entries_, held_);
  const int chosen = known == entries_.end() ? 0 : known - entries_.begin();
  const bool is_new = std::exchange(held_, entries_[chosen]) != entries_[chosen];
  if (device_.Open(held_.type, held_.number) != 0) return {};
  if (is_new) {
    Introduce();
  } else if (listing_.status != qxadc::CardStatus::kUnformatted) {
    RelistCard();
  }
  return {entries_, chosen};
}

std::vector<RecorderEntry> Session::FindRecorders() {
  std::vector<RecorderEntry> recorders;
  for (RecorderEntry& entry : port_.ReadList([this] { return ServerModules(port_); })) {
    if (!IsRecorder(entry.type, entry.number) || device_.Open(entry.type, entry.number) != 0) continue;
    entry.serial = device_.GetSerialNumber();
    recorders.push_back(entry);
  }
  // While the server makes its list anew, the recorder in hand may be missing from it.
  const bool has_server = port_.NumFileUsed(0) != dataport::UseCode::kServerLost;
  if (has_server && recorders.empty() && IsRecorder(held_.type, held_.number)) recorders.push_back(held_);
  return recorders;
}

bool Session::Hold(const RecorderEntry& entry) {
  int code = device_.Holds(entry.type, entry.number) ? 0 : device_.Open(entry.type, entry.number);
  if (code == 0 && device_.GetSerialNumber() != entry.serial) code = qxadc::kNotReady;
  if (code == 0) held_ = entry;
  if (code != 0) events_.report(SendFailure(code));
  return code == 0;
}

void Session::Introduce() {
  constexpr double kTooFastForMossaHz = 2500;
  if (held_.type == qxadc::kTypeMossa && device_.GetAdcFrequency() >= kTooFastForMossaHz) {
    events_.report(
        "Регистрация на Mossa при частоте дискретизации 2500 Гц не поддерживается. "
        "Необходимо изменить частоту дискретизации АЦП.");
  }
  RelistCard();
}

bool Session::ListCard() {
  const std::optional<CardListing> listing = card_.ListCard();
  ShowListing(listing);
  return listing.has_value();
}

void Session::RelistCard() {
  std::optional<CardListing> listing = card_.ListCard();
  const bool is_absent = listing && listing->status == qxadc::CardStatus::kAbsent;
  if (is_absent && card_.SendCardRefresh() != Card::Answer::kNone) listing = card_.ListCard();
  ShowListing(listing);
}

void Session::ShowListing(const std::optional<CardListing>& listing) {
  listing_ = listing.value_or(CardListing());
  for (const CardFileEntry& file : listing_.files) {
    if (file.has_bad_date) JournalWarning("Дата создания файла " + file.name + " считана неправильно!");
  }
  events_.listed(listing_);
  if (listing_.status == qxadc::CardStatus::kAbsent) {
    events_.report("Карта памяти в регистраторе отсуствует или повреждена");
  } else if (listing_.status == qxadc::CardStatus::kUnformatted) {
    events_.report("Формат карты памяти не поддерживается регистратором. Отформатируйте её.");
  }
}

void Session::DeleteFiles(const std::vector<CardFileEntry>& files) {
  constexpr std::chrono::milliseconds kPause{100};
  for (const CardFileEntry& file : files) {
    if (IsOwnFile(file.name)) continue;
    if (!platform::SystemClock().SleepFor(kPause, stop_)) return;
    const Card::Answer answer = card_.DeleteCardFile(file.name);
    if (answer == Card::Answer::kNone) return;
    if (answer == Card::Answer::kRefused) events_.report("Не удалось удалить с карты памяти файл " + file.name);
  }
  ListCard();
}

void Session::Download(std::vector<CardFileEntry> files, const QString& folder) {
  ConvertCardRecordings(
      card_,
      {std::move(files), folder, held_.caption, device_.GetValues(), pathctl::ConfigPath(formats::kFolderListName)},
      events_, stop_);
}

void Session::Upload(const QStringList& paths) {
  const auto list_card = [this] { return ListCard() ? std::optional(listing_.Names()) : std::nullopt; };
  UploadFiles(card_, paths, {events_.report, events_.progress, list_card}, stop_);
}

QDateTime Session::ReadRecorderClock() {
  LetServerStart();
  return card_.ReadRecorderClock();
}

void Session::LetServerStart() {
  constexpr std::chrono::milliseconds kLongestStart{2000};
  constexpr std::chrono::milliseconds kLookPeriod{10};
  if (!device_.Holds(held_.type, held_.number) || !IsStopped(held_.type, held_.number)) return;
  device_.Close();
  const platform::Clock& clock = platform::SystemClock();
  const auto end = clock.Now() + kLongestStart;
  while (IsStopped(held_.type, held_.number) && clock.Now() < end && clock.SleepFor(kLookPeriod, stop_)) continue;
  device_.Open(held_.type, held_.number);
}

QDateTime Session::SetRecorderClocks() {
  for (const RecorderEntry& entry : entries_) {
    CRecorderDevice other;
    if (entry != held_ && other.Open(entry.type, entry.number) == 0) Card(other, events_.report).SetRecorderClock();
  }
  return card_.SetRecorderClock();
}

}  // namespace qelora::autolog
