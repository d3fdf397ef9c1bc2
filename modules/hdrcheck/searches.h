// Searches in the text of a mail. Their matches are those of the regular expressions that stand beside them, where a
// dot is any character and letters match in any case; but the time they take grows with the length of the text only,
// whatever a sender has put there. The results are views into the text.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

namespace hdrcheck {

using Links = std::vector<std::string_view>;

// (www\..*?)(?:\n|\s|["'>])|(?:https?:)(.*?)(?:\n|\s|["'>])
Links FindAddresses(std::string_view body);

// href(?:\n|\s)*=(?:\n+|\s+)*["']?https?:/+(.*?)(?:\n|\s|["'>])
Links FindWebLinks(std::string_view body);

// href(?:\n|\s)*=(?:\n|\s)*(?![:#/]|\w+:)(.*?)(?:\n|\s|["'>])
Links FindLinksWithoutScheme(std::string_view body);

struct RemoteImage {
  std::string_view address;
  bool is_background;
};

// <\s*(?:img|image).*?src *=(?:3D)*[ "']*(.*?http.*?(?:\.png|\.gif|\.jpg|\.jpeg)\s*)["'><]
// or, whichever begins first, as a background:
// <(?:body|table|td|th)[^><]*?background\s*[:=][ '"]*(.*?http.*?(?:\.png|\.gif|\.jpg|\.jpeg)).*?["'><]
std::optional<RemoteImage> FindRemoteImage(std::string_view html);

// <body.*?>(.*)</body>
std::optional<std::string_view> FindBody(std::string_view html);

}  // namespace hdrcheck
