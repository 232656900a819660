#include "devices/devhub/card/card_link.h"

#include <algorithm>

#include "platform/bytes.h"

namespace qelora::devhub::card {
namespace {

constexpr std::chrono::seconds kCardPatience{1};
constexpr int kSectorsInFrame = 4;
constexpr qsizetype kFrameDataBytes = kSectorsInFrame * kSectorBytes;

}  // namespace

bool CardLink::CardOpen(int drive) {
  links_.at(drive).reset();
  const std::unique_ptr<drivers::BoardBus> bus = open_bus_();
  if (!bus) return false;
  std::vector<drivers::BoardInfo> boards = bus->List();
  std::erase_if(boards, [](const drivers::BoardInfo& board) { return board.kind != drivers::BoardKind::kSpi; });
  auto board = drive < std::ssize(boards) ? bus->OpenSpi(boards[drive]) : nullptr;
  if (!board) return false;
  links_[drive].emplace(std::move(board), clock_);
  sequence_ = 0;
  return true;
}

bool CardLink::CardReadSectors(int drive, std::span<char> buffer, std::uint32_t first_sector) {
  for (; !buffer.empty(); first_sector += kSectorsInFrame) {
    const std::span piece = buffer.first(std::min<std::size_t>(buffer.size(), kFrameDataBytes));
    const auto answer = Exchange(drive, formats::BoardCommand::kReadSectors, platform::BytesOf(piece), first_sector);
    if (!answer || answer->length != piece.size()) return false;
    std::ranges::copy(answer->Data(), piece.begin());
    buffer = buffer.subspan(piece.size());
  }
  return true;
}

bool CardLink::CardWriteSectors(int drive, QByteArrayView data, std::uint32_t first_sector) {
  for (; !data.empty(); first_sector += kSectorsInFrame) {
    const QByteArrayView piece = data.first(std::min(data.size(), kFrameDataBytes));
    if (!Exchange(drive, formats::BoardCommand::kWriteSectors, piece, first_sector)) return false;
    data = data.sliced(piece.size());
  }
  return true;
}

std::optional<formats::BoardFrame> CardLink::Exchange(int drive, formats::BoardCommand command, QByteArrayView data,
                                                      std::uint32_t first_sector) {
  std::optional<drivers::SpiLink>& link = links_.at(drive);
  formats::BoardFrame frame{.counter = sequence_++, .command = command, .parameters = {first_sector}};
  frame.SetData(data);
  if (!link || link->Exchange(frame, kCardPatience) != drivers::BoardStatus::kOk) return std::nullopt;
  return frame;
}

}  // namespace qelora::devhub::card
