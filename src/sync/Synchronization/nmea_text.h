#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// From a receiver's bytes to the fields of its NMEA 0183 sentences.
namespace qelora::synchronization {

/// Finds the sentences in a stream: from "$" to CR LF, with the right checksum.
class SentenceFramer {
 public:
  /// The sentence that this byte ends, without its line end and cut to 256 characters.
  std::optional<std::string> Take(char byte);

 private:
  std::string sentence_;  ///< Empty between sentences.
};

/// The fields of a text, as far as it follows a pattern. There "%" and a letter stand for a field that runs up to the
/// pattern's next character, "%C" for one character or none, and "%2d" for exactly two. The text must outlive this.
class Fields {
 public:
  Fields(std::string_view pattern, std::string_view text);

  int Count() const { return static_cast<int>(fields_.size()); }

  /// A field that is missing, empty or no number reads as nothing or 0.
  std::string_view Text(int index) const { return index < Count() ? fields_[index] : std::string_view(); }
  char Letter(int index) const { return Text(index).empty() ? '\0' : Text(index).front(); }
  double Number(int index) const;
  /// Held to a range in which the parser's arithmetic cannot overflow.
  int Integer(int index) const;

 private:
  std::vector<std::string_view> fields_;
};

}  // namespace qelora::synchronization
