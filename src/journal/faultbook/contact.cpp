#include "journal/faultbook/contact.h"

#include "frame/settings_block.h"
#include "platform/files.h"
#include "platform/program.h"
#include "platform/text.h"
#include "server/logviewctl/logviewctl.h"
#include "server/pathctl/suite_files.h"

namespace qelora::faultbook {
namespace {

struct ContactBlock {
  frame::AnsiHeader header;
  char16_t fields[kContactLabels.size()][kMostContactCharacters + 1] = {};
};
static_assert(sizeof(ContactBlock) == 2704 && offsetof(ContactBlock, fields) == 304);

frame::SettingsBlock BlockRules() {
  return {platform::ProgramName().section('.', 0, -2),
          {.identity = frame::Identity::kAnsi, .file_check = frame::IdentityCheck::kIgnoreCase},
          sizeof(ContactBlock)};
}

QString ContactPath() {
  return pathctl::ConfigPath("messenger.cfg");
}

}  // namespace

Contact ReadContactFile() {
  const auto block = frame::FromBytes<ContactBlock>(BlockRules().Load(ContactPath()).value_or(QByteArray()));
  Contact contact;
  for (std::size_t field = 0; field < contact.size(); ++field) {
    contact[field] = platform::ReadField(block.fields[field]);
  }
  return contact;
}

void WriteContactFile(const Contact& contact) {
  ContactBlock block;
  for (std::size_t field = 0; field < contact.size(); ++field) {
    platform::WriteField(block.fields[field], contact[field]);
  }
  QByteArray bytes = frame::ToBytes(block);
  BlockRules().WriteIdentity(bytes);
  if (platform::ReplaceFile(ContactPath(), bytes)) return;
  using logviewctl::CLogviewctlCtrl;
  CLogviewctlCtrl::AddMessage(logviewctl::EventType::kWarning, logviewctl::kErrorEventId,
                              CLogviewctlCtrl::LocalString(logviewctl::CONFIG_FILE_NOT_AVAILABLE));
}

}  // namespace qelora::faultbook
