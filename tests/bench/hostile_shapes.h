// Texts that say a small thing over and over, and places in a mail where they may stand: what a reader that trusts the
// size and the shape of its input has not thought of.
#pragma once

#include <array>
#include <functional>
#include <span>
#include <string>

namespace suite_testing {

enum Grammar : unsigned {
  kFields = 1,  // with addresses, parameters and encoded words
  kParts = 2,
  kLinks = 4,
  kPages = 8,  // with styles
  kRtf = 16,
  kTnef = 32,
  kCharsets = 64,
  kWords = 128,  // that filters look for
  kCommands = 256,
  kSpf = 512,
  kAnyGrammar = ~0u,
};

struct Place {
  const char* name;
  std::string before, after;  // a mail behind From and To, with line breaks as mail has them
  unsigned grammars;          // that are read there
  bool is_for_robot = false;
};
std::span<const Place> Places();

struct Piece {
  std::string text;
  unsigned grammars;  // in which it means something
};
std::span<const Piece> Pieces();

std::string Fill(std::string_view piece, size_t size);

// A way to make a text of any size out of pieces.
struct Shape {
  std::string name;
  std::function<std::string(size_t size)> text;
};
Shape ShapeOf(const Piece& piece);
std::array<Shape, 2> ShapesOf(const Piece& first, const Piece& second);  // in turn, and one behind the other

// As it can be read, for a report.
std::string Shown(std::string_view piece);

struct Cost {
  double milliseconds;    // of the processor
  std::string harm = {};  // anything else
};
// What is wrong with reading a text that is made in any size: over a second for each MB, growth that is faster than the
// size, or another harm. Empty for none.
std::string HarmOf(const std::function<Cost(size_t size)>& cost);

}  // namespace suite_testing
