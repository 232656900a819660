#include "server/logviewctl/logviewctl.h"

#include <array>

#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/program.h"
#include "platform/window.h"
#include "server/logviewctl/journal_export.h"

namespace qelora::logviewctl {
namespace {

constexpr std::size_t kMostExportedRecords = 1000;

/// In the order of LOCALSTRINGNUMBER.
constexpr std::array kStandardTexts = {
    "Ошибка при подключении к серверу данных",
    "Ошибка при чтении данных из реестра",
    "Файл конфигурации в папке DirConfig недоступен",
    "Файл справки отсутствует",
    "Папка DirHelp недоступна",
    "Папка DirSignal недоступна",
    "Папка DirResult недоступна",
    "Папка DirCorrect недоступна",
    "Папка InstallLocation недоступна",
    "Ошибка при создании экземпляра класса CAutoScaleXY",
    "Ошибка при подключении к Unit",
    "Программа запущена через Unit",
    "Программа запущена из Qx-панели",
    "Программа начала работать",
    "Частота дискретизации АЦП - %.2f Гц",
    ". Код ошибки %d",
    "Нет рабочих каналов сервера данных. Программа не будет загружена",
    "Ошибка при вызове справки программы",
    "Программа завершила свою работу",
    "При чтении данных с канала <<%s>> произошла ошибка",
    "При обработке данных произошла ошибка",
    "Нет сервера данных",
    ". Программа будет закрыта",
};
static_assert(kStandardTexts.size() == PROGRAM_WILL_BE_CLOSED);

}  // namespace

bool CLogviewctlCtrl::AddMessage(EventType type, std::uint32_t event_id, const QString& message) {
  const bool is_stored = platform::ReportEvent(
      {.type = type, .id = event_id, .text = platform::ProgramName() + kProgramSeparator + message});
  if (type == EventType::kError) platform::BroadcastMessage({platform::RegisterWindowMessage(kErrorMessageName)});
  return is_stored;
}

QString CLogviewctlCtrl::LocalString(int number) {
  return number >= 1 && number <= std::ssize(kStandardTexts) ? QString(kStandardTexts[number - 1]) : QString();
}

bool CLogviewctlCtrl::Read() const {
  if (result_folder_.isEmpty()) return false;
  return platform::ReplaceFile(result_folder_ + kExportFileName,
                               ExportJournal(platform::ReadEvents(kMostExportedRecords)));
}

QString SamplingFrequencyText(double rate_hz) {
  return platform::FormatNumber(CLogviewctlCtrl::LocalString(SAMPLING_FREQUENCY), rate_hz);
}

QString ErrorCodeText(int code) {
  return CLogviewctlCtrl::LocalString(ERROR_CODE).replace("%d", QString::number(code));
}

QString ChannelReadingErrorText(const QString& channel_name) {
  return CLogviewctlCtrl::LocalString(CHANNEL_READING_ERROR).replace("%s", channel_name);
}

}  // namespace qelora::logviewctl
