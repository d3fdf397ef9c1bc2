#!/usr/bin/env bash
# What rspamd makes of the corpus, new and taught every second mail of each set: rspamd_corpus.sh CORPUS_FOLDER
# It runs in a network namespace of its own, without the modules that ask the network. Marked is "add header" or worse.
set -euo pipefail
[ -n "${IN_NAMESPACE-}" ] || IN_NAMESPACE=yes exec unshare --net --map-root-user "$0" "$@"
corpus=$1
own=$(mktemp -d)
trap 'kill $server; wait $server; rm -rf "$own"' EXIT
ip link set lo up

mkdir "$own/override.d" "$own/local.d"
cd "$own/override.d"
for module in rbl fuzzy_check spf dkim dmarc arc asn mx_check phishing reputation greylist rspamd_update multimap \
  whitelist mid hfilter; do
  echo 'enabled = false;' >$module.conf
done
echo 'enabled = false;' >worker-proxy.inc
echo 'level = "error";' >logging.inc
echo 'file = [];' >mime_types.conf
echo 'dns { nameserver = ["127.0.0.1:9"]; timeout = 0.01s; retransmits = 1; } disable_monitoring = true;' >options.inc
# The mails' age is not their fault.
echo 'symbols { "DATE_IN_PAST" { weight = 0; } }' >../local.d/groups.conf
cat >../statistic.conf <<END
classifier "bayes" {
  tokenizer { name = "osb"; }
  cache { path = "$own/learnt.sqlite"; }
  backend = "sqlite3"; min_tokens = 11; min_learns = 200;
  statfile { symbol = "BAYES_HAM"; path = "$own/ham.sqlite"; spam = false; }
  statfile { symbol = "BAYES_SPAM"; path = "$own/spam.sqlite"; spam = true; }
}
END
mkdir ../conf && cp -rs /etc/rspamd/. ../conf && mv ../statistic.conf ../conf/statistic.conf
rspamd -f --insecure -c "$own/conf/rspamd.conf" --var=CONFDIR="$own/conf" \
  --var={LOCAL_CONFDIR,DBDIR,RUNDIR,LOGDIR}="$own" >"$own/output" 2>&1 &
server=$!
for _ in {1..120}; do rspamc uptime &>/dev/null && break || sleep 1; done

# Of each set those whose number leaves this rest; with none, all.
mails() {
  for set in "$corpus"/$1; do
    LC_ALL=C ls "$set"/*.txt | awk -v rest="${2-}" 'rest == "" || (NR - 1) % 2 == rest'
  done
}
marked() {
  mails "$@" | xargs -d '\n' rspamc -n 4 -t 60 |
    awk '/^Action: / { all++; marked += /add header|rewrite subject|reject/ }
         END { printf "%d of %d (%.2f %%)", marked, all, 100 * marked / all }'
}

echo "rspamd, new, marks $(marked '*ham-?') good mails and $(marked 'spam-?') spam"
mails '*ham-?' 0 | xargs -d '\n' rspamc -n 1 -t 60 learn_ham >/dev/null || true
mails 'spam-?' 0 | xargs -d '\n' rspamc -n 1 -t 60 learn_spam >/dev/null || true
echo "rspamd, taught ($(rspamc stat | sed -n 's/^Statfile: \([A-Z_]*\).*learned: \([0-9]*\).*/\1 \2/p' | xargs)), marks" \
  "$(marked '*ham-?' 1) good mails and $(marked 'spam-?' 1) spam"
