// The names of the scoring engine's options.
#pragma once

#include <string_view>

namespace scoring {

// clang-format off
// Those that an administrator may set.
constexpr std::string_view kPublicOptions[] = {
    "approved_domain_list", "approved_ip_list", "blocked_domain_list", "blocked_ip_list", "confdir", "content_type",
    "convert_unicode", "custom_rules_list", "dbg_verbose_level", "dbg_logfile", "dnsbl_list", "dnsbl_max_domains",
    "dnsbl_multihit", "dnsbl_threshold", "dnsbl_timeout", "dnscache_dns_port", "dnscache_dns_server",
    "dnscache_enable_filecache", "dnscache_max_entries", "dnscache_min_cache_delay", "dnscache_nxdomain_ttl",
    "dnscache_prefer_erbl", "dnscache_query_table_size", "enable_all_spf", "enable_direct_dns", "enable_dnsbl_check",
    "enable_dnscache", "enable_domain_cache", "enable_filecleanup_on_retrieve", "enable_filemerge_on_reload",
    "enable_fingerprint_cache", "enable_legitrepute_cache", "enable_newslettercheck_cache", "enable_pinkcap",
    "enable_psdk", "enable_rbl_check", "enable_rules", "enable_stat_file", "enable_url_cache", "enable_urlbl_check",
    "enable_word_training", "extended_rules", "extended_rules2", "ham_threshold", "lbl_list", "lbl_skip_list",
    "livefeed", "proxy_authtype", "proxy_host", "rbl_list", "rbl_max_ips", "rbl_multihit", "rbl_threshold",
    "rbl_timeout", "sdk_engine_repository", "snhost", "sntimeout", "spam_threshold", "spamcompiler_version", "tmpdir",
    "verbose"};

// Those that only programs set.
constexpr std::string_view kProgramOptions[] = {
    "enable_auto_update_data_thread", "enable_country_training", "enable_greylisting", "enable_realtime_spf",
    "enable_spamcompiler", "enable_spamcompiler_cache", "enable_spamcompiler_v5", "enable_spf",
    "enable_training_updates", "netcheck", "netcheck_threshold", "proxy_userpwd", "ruleupdate"};
// clang-format on

}  // namespace scoring
