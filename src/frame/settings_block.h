#pragma once

#include <QByteArray>
#include <QString>
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <type_traits>

#include "platform/bytes.h"

namespace qelora::frame {

/// The program's name with ".exe", with which a settings block begins.
enum class Identity {
  kNone,
  kAnsi,   ///< 300 bytes: `AnsiHeader`
  kUtf16,  ///< 300 UTF-16 units: `Utf16Header`
};

/// How a block begins. The shell fills in the identity, and in the older family also the word.
template <typename Char>
struct BlockHeader {
  Char identity[300] = {};
  /// The older family's panel word; frame programs keep their instance number here.
  std::int32_t word = 0;
};
using AnsiHeader = BlockHeader<char>;
using Utf16Header = BlockHeader<char16_t>;
static_assert(sizeof(AnsiHeader) == 304 && sizeof(Utf16Header) == 604);

/// How the identity of a block from outside is compared with the program's.
enum class IdentityCheck { kNone, kExact, kIgnoreCase };

struct ByteRange {
  std::size_t offset;
  std::size_t size;
};

struct ChannelInfo;

/// Why settings are being applied.
enum class SettingsSource {
  kDefaults,  ///< The program starts without a stored block.
  kFile,      ///< It starts with its settings file.
  kPanel,     ///< The panel sent a whole block.
  kProgram,   ///< The user or the unit host changed something.
  kServer,    ///< The settings are the same, but the channels may not be.
};

/// Where a block chooses channels: their indexes, and their identities. See `ChosenChannels`.
struct ChannelFields {
  static constexpr std::size_t kNotInBlock = -1;

  std::size_t indexes;            ///< `Instrument::ChosenIndex` stands in for one that is not there.
  std::size_t ids = kNotInBlock;  ///< Else they go into a file beside it.
  int count = 1;
  std::size_t stride = sizeof(std::int32_t);  ///< From one of them to the next.
  /// Which channels a user gets who has chosen none. A choice holds whatever becomes of the channel.
  bool (*is_wanted)(const ChannelInfo&) = nullptr;
};

struct SettingsFormat {
  /// The file's name in the configuration folder, with one integer conversion for the instance number, such as
  /// "fqg%02d.cfg". Null for a program without a settings file.
  const char* file_pattern = nullptr;
  Identity identity = Identity::kUtf16;
  IdentityCheck file_check = IdentityCheck::kNone;
  IdentityCheck panel_check = IdentityCheck::kNone;
  /// The dwData of the block sent to the panel. That of a received block is not looked at.
  int copy_data_code = 3;
  /// Fields that are zero in a block from the file, such as those that would open a child window.
  std::span<const ByteRange> cleared_on_load = {};
  /// What the program reads. The shell keeps these fields on the chosen channels, so the validator needs no word on
  /// them.
  std::span<const ChannelFields> channels = {};
  /// Whether a block may be longer than its fixed part.
  bool has_tail = false;
};

/// The rules of one program's settings block, on its bytes.
class SettingsBlock {
 public:
  /// `program` is the name without ".exe".
  SettingsBlock(const QString& program, const SettingsFormat& format, qsizetype size);

  bool AcceptsFromPanel(const QByteArray& block) const { return Accepts(block, format_.panel_check); }

  /// Empty when the format has no file.
  QString FilePath(int instance_number) const;
  /// Empty when the file is missing, of another size or another program's.
  std::optional<QByteArray> Load(const QString& path) const;

  void WriteIdentity(QByteArray& block) const;
  void WritePanelWord(QByteArray& block, std::int32_t word) const;
  /// Empty when the block has the wrong size.
  std::optional<std::int32_t> ReadPanelWord(const QByteArray& block) const;

 private:
  bool Accepts(const QByteArray& block, IdentityCheck check) const;

  QString identity_;
  SettingsFormat format_;
  qsizetype size_;
};

/// A settings struct as its stored bytes, with any padding zero.
template <typename Settings>
QByteArray ToBytes(Settings settings) {
#if __has_builtin(__builtin_clear_padding)  // clang, which only reads this code for its tools, lacks it.
  __builtin_clear_padding(&settings);
#endif
  return platform::BytesOf(settings).toByteArray();
}

using platform::FromBytes;

/// For validators: brings a number or an enumeration into its range. NaN becomes `lowest`.
template <typename Field>
constexpr void Limit(Field& field, std::type_identity_t<Field> lowest, std::type_identity_t<Field> highest) {
  field = field >= lowest ? std::min(field, highest) : lowest;
}

}  // namespace qelora::frame
