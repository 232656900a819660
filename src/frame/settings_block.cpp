#include "frame/settings_block.h"

#include "platform/files.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"

namespace qelora::frame {
namespace {

/// Runs `use` on a copy of the block's header, whichever kind it is, and returns the header's bytes afterwards.
template <typename Use>
QByteArray WithHeader(Identity identity, const QByteArray& block, Use use) {
  const auto run = [&](auto header) {
    use(header);
    return ToBytes(header).left(block.size());
  };
  if (identity == Identity::kAnsi) return run(FromBytes<AnsiHeader>(block));
  if (identity == Identity::kUtf16) return run(FromBytes<Utf16Header>(block));
  return {};
}

template <typename Edit>
void EditHeader(Identity identity, QByteArray& block, Edit edit) {
  const QByteArray header = WithHeader(identity, block, edit);
  block.replace(0, header.size(), header);
}

}  // namespace

SettingsBlock::SettingsBlock(const QString& program, const SettingsFormat& format, qsizetype size)
    : identity_(program + ".exe"), format_(format), size_(size) {}

QString SettingsBlock::FilePath(int instance_number) const {
  if (!format_.file_pattern) return {};
  return pathctl::ConfigPath(QString::asprintf(format_.file_pattern, instance_number));
}

std::optional<QByteArray> SettingsBlock::Load(const QString& path) const {
  std::optional<QByteArray> block =
      format_.has_tail ? platform::ReadWholeFile(path) : platform::ReadWholeFile(path, size_);
  if (!block || !Accepts(*block, format_.file_check)) return std::nullopt;
  for (const auto& [offset, size] : format_.cleared_on_load) std::fill_n(block->data() + offset, size, 0);
  return block;
}

void SettingsBlock::WriteIdentity(QByteArray& block) const {
  EditHeader(format_.identity, block, [this](auto& header) { platform::WriteField(header.identity, identity_); });
}

void SettingsBlock::WritePanelWord(QByteArray& block, std::int32_t word) const {
  EditHeader(format_.identity, block, [word](auto& header) { header.word = word; });
}

std::optional<std::int32_t> SettingsBlock::ReadPanelWord(const QByteArray& block) const {
  std::optional<std::int32_t> word;
  if (!Accepts(block, IdentityCheck::kNone)) return word;
  WithHeader(format_.identity, block, [&](const auto& header) { word = header.word; });
  return word;
}

bool SettingsBlock::Accepts(const QByteArray& block, IdentityCheck check) const {
  if (format_.has_tail ? block.size() < size_ : block.size() != size_) return false;
  if (check == IdentityCheck::kNone) return true;
  QString theirs;
  WithHeader(format_.identity, block, [&](const auto& header) { theirs = platform::ReadField(header.identity); });
  return theirs.compare(identity_, check == IdentityCheck::kExact ? Qt::CaseSensitive : Qt::CaseInsensitive) == 0;
}

}  // namespace qelora::frame
