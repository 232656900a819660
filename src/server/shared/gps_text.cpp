#include "server/shared/gps_text.h"

namespace qelora::server {
namespace {

constexpr int kLength = sizeof(GpsTextS::characters);

int Checked(int index) {
  return index >= 0 && index < kLength ? index : 0;
}

}  // namespace

void AppendGpsText(GpsTextS& ring, std::string_view text) {
  int index = Checked(ring.write_index);
  for (const char character : text.substr(0, kLength)) {
    ring.characters[index] = character;
    index = (index + 1) % kLength;
  }
  ring.write_index = index;
}

std::string TakeGpsText(GpsTextS& ring, int most) {
  std::string text;
  int index = Checked(ring.read_index);
  for (const int end = Checked(ring.write_index); index != end && std::ssize(text) < most;) {
    text += ring.characters[index];
    index = (index + 1) % kLength;
  }
  ring.read_index = index;
  return text;
}

}  // namespace qelora::server
