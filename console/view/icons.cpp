/*
 * Finds the drawing for an icon's name and paints it in one colour of the palette. Icon first
 * replaces a variant's name and tone, then wraps the file in an engine that draws it when Qt asks
 * for a size. The colour is looked up at each request, so an existing icon follows a change of
 * palette. IconName leads from the number of an image to such a name.
 */
#include "console/view/icons.h"

#include <QBuffer>
#include <QIconEngine>
#include <QImageReader>
#include <QPainter>
#include <QPixmapCache>

#include "console/view/texts.h"

namespace view {
namespace {

constexpr std::pair<int, std::string_view> kImages[] = {
    {1065, "quillon"},
    {1072, "monitoring"},
    {1076, "reporting"},
    {1079, "auto-reply"},
    {1080, "bayesian"},
    {1081, "blacklist"},
    {1083, "dns-blocklist"},
    {1085, "mail-management"},
    {1088, "whitelist"},
    {1089, "header-check"},
    {1090, "keywords"},
    {1091, "mailing-list"},
    {1092, "archive"},
    {1093, "general"},
    {1094, "update"},
    {1096, "patches"},
    {1097, "disclaimer"},
    {1101, "archive-search"},
    {1107, "monitoring-off"},
    {1108, "web-page"},
    {1109, "disclaimer-off"},
    {1113, "spf"},
    {1114, "recipients"},
    {1121, "url-blocklist"},
    {1128, "new-senders"},
    {1168, "anti-spam"},
    {1173, "scoring"},
    {1186, "digest"},
    {1222, "filter-order"},
    {1225, "settings"},
    {1226, "web-folder"},
    {1241, "home"},
    {1267, "quarantine-settings"},
    {1272, "greylisting"},
    {1273, "quarantine"},
    {4012, "phishing"},
    {20001, "filters"},
    {20002, "feedback"},
    {20003, "about"},
    {20004, "book"},
};

// Names that share a picture, or always have one colour.
struct Variant {
  std::string_view name;
  std::string_view file;
  // Empty where the caller's tone counts.
  std::optional<Tone> tone = {};
};
constexpr Variant kVariants[] = {
    {"about", "information"},
    {"properties", "settings"},
    {"information", "information", Tone::kAccent},
    {"question", "question", Tone::kAccent},
    {"success", "whitelist", Tone::kSuccess},
    {"warning", "warning", Tone::kWarning},
    {"error", "error", Tone::kError},
    {"disclaimer-off", "disclaimer-off", Tone::kMuted},
    {"monitoring-off", "monitoring-off", Tone::kMuted},
};

class TintedPicture final : public QIconEngine {
 public:
  TintedPicture(std::string file, Tone tone) : file_(std::move(file)), tone_(tone) {}

  QIconEngine* clone() const override { return new TintedPicture(file_, tone_); }

  void paint(QPainter* painter, const QRect& place, QIcon::Mode mode, QIcon::State state) override {
    // Asks for device pixels: a place 16 wide on a screen of ratio 2 gets a picture 32 wide, which
    // stays sharp.
    painter->drawPixmap(place, pixmap(place.size() * painter->device()->devicePixelRatioF(), mode, state));
  }

  QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
    QColor colour = ColourOf(mode == QIcon::Disabled ? Tone::kText : tone_);
    if (mode == QIcon::Disabled) colour.setAlphaF(0.35F);
    // The colour is part of the key with its alpha, so a disabled icon or another palette never
    // gets a picture cached for a different colour.
    const QString key = ToQt(file_) + colour.name(QColor::HexArgb) + QString::number(size.width());
    QPixmap picture;
    if (QPixmapCache::find(key, &picture)) return picture;

    const std::string_view source = Library().File(file_);
    QBuffer bytes;
    bytes.setData(source.data(), int(source.size()));
    QImageReader reader(&bytes, "svg");
    // Set before reading, so that the drawing is rendered at this size rather than enlarged
    // afterwards.
    reader.setScaledSize(size);
    QImage image = reader.read();
    if (image.isNull()) return picture;
    QPainter painter(&image);
    // Keeps the coverage of each pixel and replaces its colour, so the colours within the file
    // don't matter, only its shapes.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(image.rect(), colour);
    painter.end();
    picture = QPixmap::fromImage(image);
    QPixmapCache::insert(key, picture);
    return picture;
  }

  QList<QSize> availableSizes(QIcon::Mode, QIcon::State) override { return {{32, 32}, {128, 128}}; }

  QSize actualSize(const QSize& size, QIcon::Mode, QIcon::State) override {
    // The largest square that fits: 24 by 16 gives 16 by 16.
    return QSize(1, 1).scaled(size, Qt::KeepAspectRatio);
  }

 private:
  const std::string file_;
  const Tone tone_;
};

}  // namespace

QIcon Icon(std::string_view name, Tone tone) {
  if (const auto variant = std::ranges::find(kVariants, name, &Variant::name); variant != std::end(kVariants)) {
    name = variant->file;
    // A variant's own tone beats the caller's. "warning" is always in kWarning, while "about"
    // draws information.svg in the tone that was asked for.
    tone = variant->tone.value_or(tone);
  }
  const std::string file = std::string(name) + ".svg";
  return Library().HasFile(file) ? QIcon(new TintedPicture(file, tone)) : QIcon();
}

// Empty both for a name that isn't a variant and for a variant without a tone, such as "about".
std::optional<Tone> OwnTone(std::string_view name) {
  const auto variant = std::ranges::find(kVariants, name, &Variant::name);
  return variant == std::end(kVariants) ? std::nullopt : variant->tone;
}

// 1273 gives "quarantine". The view points to a constant, so it stays valid.
std::string_view IconName(int image) {
  for (const auto& [number, name] : kImages) {
    if (number == image) return name;
  }
  return {};
}

}  // namespace view
