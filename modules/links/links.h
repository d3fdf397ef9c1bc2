// Where the links of a text lead.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace links {

// The links, each whole and once, ordered by units; one with an account also without it, as block lists know it.
// "&amp;" and escapes are undone in all but very long ones.
std::vector<std::u16string> ExtractUrls(std::u16string_view text);

// Adds the hosts of the links, as block lists are asked for them: an IPv4 address is reversed. In HTML, links without a
// scheme are those in its words: markup is full of names with dots ("table.small").
enum class TextKind { kPlain, kHtml };
void ExtractUrlHosts(std::u16string_view text, TextKind kind, std::set<std::u16string>* hosts);

// Adds the domain that somebody has registered, and in front of it the host's names with up to three more labels.
void AddDomainCandidates(std::u16string_view host, std::vector<std::u16string_view>* candidates);

}  // namespace links
