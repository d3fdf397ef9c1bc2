// The formatter. Log lines pass through it, so the usual conversions allocate nothing: text goes straight from the
// arguments to the result, and only an ANSI code page other than UTF-8 takes a detour.
#include "platform/text/format.h"

#include <charconv>
#include <cmath>

#include "platform/text/characters.h"
#include "platform/text/convert.h"

namespace text {
namespace {

constexpr size_t kWidest = 0xFFFF;  // of a field, so that no argument for "*" can fill the memory
constexpr int kMostDecimals = 512;

// What stands between "%" and the end of a conversion.
struct Spec {
  bool left = false;
  bool plus = false;
  bool blank = false;
  bool alternate = false;
  bool zeros = false;
  size_t width = 0;
  int precision = -1;  // none given
  int bits = 32;
  char text_size = 0;  // 'h' or 'l' for a character of 8 or 16 bits
  char type = 0;
};

// Takes the result: into a buffer that cuts it, or through the buffer into a text that grows.
template <class Char>
class Output {
 public:
  Output(Char* buffer, size_t room, std::basic_string<Char>* text = nullptr)
      : buffer_(buffer), room_(room), text_(text) {}

  void Put(Char c) {
    if (used_ == room_ && !MakeRoom()) return;
    buffer_[used_++] = c;
  }
  void Put(const Char* data, size_t size) {
    if (size > room_ - used_ && MakeRoom() && size > room_) {
      text_->append(data, size);
      return;
    }
    size = std::min(size, room_ - used_);
    std::copy_n(data, size, buffer_ + used_);
    used_ += size;
  }
  void Fill(size_t count, Char c) {
    while (count-- > 0) Put(c);
  }

  // With a text, moves what is in the buffer there.
  bool MakeRoom() {
    cut_ = !text_;
    if (cut_) return false;
    text_->append(buffer_, used_);
    used_ = 0;
    return true;
  }
  size_t used() const { return used_; }
  bool cut() const { return cut_; }

 private:
  Char* buffer_;
  size_t room_;
  std::basic_string<Char>* text_;
  size_t used_ = 0;
  bool cut_ = false;
};

char* PutCharacter(char32_t code, char* out) {
  return PutUtf8(code, out);
}
char16_t* PutCharacter(char32_t code, char16_t* out) {
  return PutUtf16(code, out);
}

// Text of the other width in small pieces of whole characters, no more than `limit` units altogether. For an ANSI code
// page of UTF-8.
template <class Out, class In, class Emit>
void Convert(std::basic_string_view<In> text, size_t limit, Emit emit) {
  const In* at = text.data();
  const In* const end = at + text.size();
  while (at != end) {
    Out piece[32];
    const size_t room = std::min({std::size(piece), limit, static_cast<size_t>(end - at)});
    size_t size = 0;
    for (; size < room && (at[size] & ~0x7F) == 0; ++size) piece[size] = static_cast<Out>(at[size]);
    at += size;
    if (size == 0) size = PutCharacter(Take(at, end), piece) - piece;
    if (size > limit) return;
    limit -= size;
    emit(piece, size);
  }
}

std::string_view Cut(std::string_view text, size_t size) {
  if (text.size() <= size) return text;
  text = text.substr(0, size);
  return text.substr(0, size - TornBytes(AnsiCodePage(), text));
}
std::u16string_view Cut(std::u16string_view text, size_t size) {
  return text.substr(0, size);
}

template <class Char>
class Formatter {
 public:
  Formatter(Output<Char>& out, Args args, Missing missing = Missing::kNothing)
      : out_(out), args_(args), missing_(missing) {}

  void Run(std::basic_string_view<Char> format) {
    while (true) {
      const size_t percent = format.find(Char('%'));
      out_.Put(format.data(), std::min(percent, format.size()));
      if (percent == format.npos) return;
      format.remove_prefix(percent + 1);
      const Char* at = format.data();
      const Char* const end = at + format.size();
      if (at != end && *at == '%') {
        out_.Put('%');
        format.remove_prefix(1);
        continue;
      }
      const Spec spec = ReadSpec(at, end);
      if (spec.type == 0) {  // no conversion: the text stands for itself
        out_.Put('%');
        continue;
      }
      const size_t size = at - format.data();
      if (const Arg* arg = NextArg()) {
        PutArg(spec, *arg);
      } else if (missing_ == Missing::kAsWritten) {
        out_.Put('%');
        out_.Put(format.data(), size);
      }
      format.remove_prefix(size);
    }
  }

 private:
  using Text = std::basic_string_view<Char>;
  static constexpr bool kWide = sizeof(Char) == 2;

  const Arg* NextArg() { return next_ < args_.size() ? &args_[next_++] : nullptr; }

  Spec ReadSpec(const Char*& at, const Char* end) {
    Spec spec;
    for (; at != end; ++at) {
      if (*at == '-') {
        spec.left = true;
      } else if (*at == '+') {
        spec.plus = true;
      } else if (*at == ' ') {
        spec.blank = true;
      } else if (*at == '#') {
        spec.alternate = true;
      } else if (*at == '0') {
        spec.zeros = true;
      } else {
        break;
      }
    }
    const int width = ReadNumber(at, end);
    spec.left |= width < 0;
    spec.width = std::min<size_t>(std::abs(static_cast<LONGLONG>(width)), kWidest);
    if (at != end && *at == '.') spec.precision = std::max(ReadNumber(++at, end), -1);
    ReadSize(at, end, &spec);
    constexpr std::string_view kTypes = "diuxXoscSCpfFeEgG";
    if (at != end && *at < 0x80 && kTypes.find(static_cast<char>(*at)) != kTypes.npos) {
      spec.type = static_cast<char>(*at++);
    }
    return spec;
  }

  // Digits or "*"; nothing reads as 0.
  int ReadNumber(const Char*& at, const Char* end) {
    if (at != end && *at == '*') {
      ++at;
      const Arg* arg = NextArg();
      return arg && arg->kind() == Arg::Kind::kNumber ? static_cast<int>(arg->number()) : 0;
    }
    int number = 0;
    for (; at != end && *at >= '0' && *at <= '9'; ++at) number = std::min(number * 10 + (*at - '0'), 99'999'999);
    return number;
  }

  static void ReadSize(const Char*& at, const Char* end, Spec* spec) {
    const auto take = [&](std::string_view size) {
      if (static_cast<size_t>(end - at) < size.size() || !std::equal(size.begin(), size.end(), at)) return false;
      at += size.size();
      return true;
    };
    if (take("I64") || take("ll")) {
      spec->bits = 64;
    } else if (take("l") || take("w")) {
      spec->text_size = 'l';
    } else if (take("h")) {
      spec->text_size = 'h';
      spec->bits = 16;
    }
  }

  void PutArg(const Spec& spec, const Arg& arg) {
    const bool number = arg.kind() == Arg::Kind::kNumber;
    const bool pointer = arg.kind() == Arg::Kind::kPointer;
    const ULONGLONG value = number ? arg.number() : pointer ? reinterpret_cast<ULONGLONG>(arg.pointer()) : 0;
    switch (spec.type) {
      case 's':
      case 'S':
        if (pointer && arg.is_null()) return PutText(spec, std::string_view("(null)"));
        break;
      case 'c':
      case 'C':
        if (number) return PutCharacter(spec, arg);
        break;
      case 'p':
        if (number || pointer) return PutAddress(spec, value);
        break;
      case 'f':
      case 'F':
      case 'e':
      case 'E':
      case 'g':
      case 'G':
        if (arg.kind() == Arg::Kind::kReal) return PutReal(spec, arg.real());
        break;
      default:
        if (number || pointer) return PutNumber(spec, value);
    }
    PutByOwnType(spec, arg, value);
  }

  // Text, and whatever doesn't suit its conversion.
  void PutByOwnType(Spec spec, const Arg& arg, ULONGLONG value) {
    if (spec.type != 's' && spec.type != 'S') spec.precision = -1;
    if (arg.kind() == Arg::Kind::kNarrow) {
      return PutText(spec, arg.is_null() ? std::string_view("(null)") : arg.narrow());
    }
    if (arg.kind() == Arg::Kind::kWide)
      return PutText(spec, arg.is_null() ? std::u16string_view(u"(null)") : arg.wide());
    spec.precision = -1;
    spec.bits = 64;
    spec.type = arg.kind() == Arg::Kind::kReal ? 'g' : 'd';
    if (arg.kind() == Arg::Kind::kReal) return PutReal(spec, arg.real());
    arg.kind() == Arg::Kind::kNumber ? PutNumber(spec, value) : PutAddress(spec, value);
  }

  void PutText(const Spec& spec, Text text) {
    text = Cut(text, static_cast<size_t>(spec.precision));
    PutPadded(spec, text.size(), [&] { out_.Put(text.data(), text.size()); });
  }
  void PutText(const Spec& spec, std::basic_string_view<std::conditional_t<kWide, char, char16_t>> other) {
    if (AnsiCodePage() != kUtf8) {
      if constexpr (kWide) {
        return PutText(spec, Text(FromAnsi(other)));
      } else {
        return PutText(spec, Text(ToAnsi(other)));
      }
    }
    const size_t limit = static_cast<size_t>(spec.precision);
    size_t size = 0;
    if (spec.width > 0) Convert<Char>(other, limit, [&](const Char*, size_t more) { size += more; });
    PutPadded(spec, size,
              [&] { Convert<Char>(other, limit, [&](const Char* piece, size_t units) { out_.Put(piece, units); }); });
  }

  // A value of char's or char16_t's size is what it is; of others the conversion tells the width.
  void PutCharacter(Spec spec, const Arg& arg) {
    spec.precision = -1;
    bool wide = spec.text_size ? spec.text_size == 'l' : kWide == (spec.type == 'c');
    if (arg.number_size() <= 2) wide = arg.number_size() == 2;
    const char narrow_character = static_cast<char>(arg.number());
    const char16_t wide_character = static_cast<char16_t>(arg.number());
    if (wide) {
      PutText(spec, std::u16string_view(&wide_character, 1));
    } else {
      PutText(spec, std::string_view(&narrow_character, 1));
    }
  }

  void PutNumber(Spec spec, ULONGLONG value) {
    const int unused = 64 - spec.bits;
    const bool is_signed = spec.type == 'd' || spec.type == 'i';
    const LONGLONG signed_value = static_cast<LONGLONG>(value << unused) >> unused;
    value = value << unused >> unused;
    char prefix[2];
    size_t prefix_size = 0;
    if (is_signed) {
      if (signed_value < 0) value = 0 - static_cast<ULONGLONG>(signed_value);
      if (signed_value < 0 || spec.plus || spec.blank) {
        prefix[prefix_size++] = signed_value < 0 ? '-' : spec.plus ? '+' : ' ';
      }
    }

    char digits[24];
    const bool hexadecimal = spec.type == 'x' || spec.type == 'X';
    const int base = hexadecimal ? 16 : spec.type == 'o' ? 8 : 10;
    size_t size =
        value == 0 && spec.precision == 0 ? 0 : std::to_chars(digits, std::end(digits), value, base).ptr - digits;
    if (spec.type == 'X') MakeUpper(digits, size);
    if (spec.alternate && hexadecimal && value != 0) {
      prefix[prefix_size++] = '0';
      prefix[prefix_size++] = spec.type;
    }
    size_t zeros = spec.precision > static_cast<int>(size) ? std::min<size_t>(spec.precision, kWidest) - size : 0;
    if (spec.alternate && spec.type == 'o' && zeros == 0 && (size == 0 || digits[0] != '0')) zeros = 1;
    if (spec.precision >= 0) spec.zeros = false;
    PutDigits(spec, std::string_view(prefix, prefix_size), zeros, std::string_view(digits, size));
  }

  void PutAddress(Spec spec, ULONGLONG address) {
    spec.type = 'X';
    spec.bits = 64;
    spec.precision = 16;
    spec.alternate = false;
    PutNumber(spec, address);
  }

  void PutReal(Spec spec, double value) {
    char digits[1024];
    const char type = static_cast<char>(spec.type | 0x20);
    const auto form = type == 'f'   ? std::chars_format::fixed
                      : type == 'e' ? std::chars_format::scientific
                                    : std::chars_format::general;
    const int precision = spec.precision < 0 ? 6 : std::min(spec.precision, kMostDecimals);
    const size_t size = std::to_chars(digits, std::end(digits), std::fabs(value), form, precision).ptr - digits;
    if (spec.type != type) MakeUpper(digits, size);
    if (!std::isfinite(value)) spec.zeros = false;
    const std::string_view sign = std::signbit(value) ? "-" : spec.plus ? "+" : spec.blank ? " " : "";
    PutDigits(spec, sign, 0, std::string_view(digits, size));
  }

  static void MakeUpper(char* digits, size_t size) {
    for (size_t i = 0; i < size; ++i) {
      if (digits[i] >= 'a' && digits[i] <= 'z') digits[i] -= 'a' - 'A';
    }
  }

  // Zeros that fill the field stand between the prefix and the digits.
  void PutDigits(Spec spec, std::string_view prefix, size_t zeros, std::string_view digits) {
    const size_t size = prefix.size() + zeros + digits.size();
    if (spec.zeros && !spec.left && spec.width > size) {
      zeros += spec.width - size;
      spec.width = 0;
    }
    PutPadded(spec, size, [&] {
      for (const char c : prefix) out_.Put(c);
      out_.Fill(zeros, '0');
      for (const char c : digits) out_.Put(c);
    });
  }

  template <class Body>
  void PutPadded(const Spec& spec, size_t size, Body body) {
    const size_t padding = spec.width > size ? spec.width - size : 0;
    if (!spec.left) out_.Fill(padding, spec.zeros ? '0' : ' ');
    body();
    if (spec.left) out_.Fill(padding, ' ');
  }

  Output<Char>& out_;
  const Args args_;
  const Missing missing_;
  size_t next_ = 0;
};

template <class Char>
std::basic_string<Char> ToText(std::basic_string_view<Char> format, Args args, Missing missing) {
  std::basic_string<Char> result;
  Char buffer[512];
  Output<Char> out(buffer, std::size(buffer), &result);
  Formatter<Char>(out, args, missing).Run(format);
  out.MakeRoom();
  return result;
}

}  // namespace

std::string FormatArgs(std::string_view format, Args args, Missing missing) {
  return ToText(format, args, missing);
}

std::u16string FormatArgs(std::u16string_view format, Args args, Missing missing) {
  return ToText(format, args, missing);
}

size_t FormatArgsTo(char* buffer, size_t room, std::string_view format, Args args) {
  if (room == 0) return 0;
  Output<char> out(buffer, room - 1);
  Formatter<char>(out, args).Run(format);
  size_t size = out.used();
  if (out.cut()) size -= TornBytes(AnsiCodePage(), std::string_view(buffer, size));
  buffer[size] = '\0';
  return size;
}

size_t FormatArgsTo(char16_t* buffer, size_t room, std::u16string_view format, Args args) {
  if (room == 0) return 0;
  Output<char16_t> out(buffer, room - 1);
  Formatter<char16_t>(out, args).Run(format);
  buffer[out.used()] = u'\0';
  return out.used();
}

}  // namespace text
