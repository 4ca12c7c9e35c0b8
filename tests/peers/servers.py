"""INN, Postfix, Exim and Dovecot, each started for one test (peers.py) in a folder of its own, which is returned."""

INN_SETUP = r"""
mkdir -p db run log tmp spool/articles spool/overview spool/incoming spool/outgoing
printf '%s\n' "domain: news.test" "pathhost: news.test" "server: 127.0.0.1" "bindaddress: 127.0.0.1" \
    'mta: "/bin/true %s"' "hismethod: hisv6" "ovmethod: tradindexed" "artcutoff: 0" "nnrpdloadlimit: 0" \
    "pathnews: $PWD" "pathetc: $PWD" "pathbin: /usr/lib/news/bin" >inn.conf
printf 'method tradspool {\nnewsgroups: *\nclass: 0\n}\n' >storage.conf
echo 'ME:!*::' >newsfeeds; : >incoming.conf; : >db/history
printf '%s 0000000000 0000000001 y\n' control control.cancel junk local.test >db/active
echo "ann:$(openssl passwd -6 secret)" >users
printf 'auth a {\nauth: "ckpasswd -f %s/users"\n}\naccess a {\nusers: *\nnewsgroups: *\n}\n' "$PWD" >readers.conf
chown -R news:news .
INNCONF=$PWD/inn.conf makedbz -i -o -s 100000
"""

# A mail that is tried again while its last delivery still closes it is never tried again: hence the seconds between.
POSTFIX_SETUP = r"""
mkdir etc data mail q
(cd q; mkdir pid public private incoming active deferred defer bounce trace hold corrupt maildrop flush)
printf '%s\n' compatibility_level=3.6 queue_directory=$PWD/q data_directory=$PWD/data mail_owner=daemon \
    setgid_group=mail myhostname=mx.test mydestination= alias_maps= inet_protocols=ipv4 smtp_dns_support_level=disabled \
    smtpd_peername_lookup=no mynetworks=127.0.0.0/8 maillog_file=$PWD/log maillog_file_prefixes=$PWD \
    'transport_maps=inline:{test.example=smtp:[127.0.0.1]:2525}' relay_domains=test.example \
    virtual_minimum_uid=1 virtual_mailbox_domains=far.test virtual_mailbox_base=$PWD/mail \
    virtual_mailbox_maps=static:ann/ virtual_uid_maps=static:8 virtual_gid_maps=static:8 \
    smtp_destination_concurrency_limit=5 queue_run_delay=1s minimal_backoff_time=4s >etc/main.cf
printf '%s\n' "127.0.0.1:25 inet n - n - - smtpd" "qmgr unix n - n 300 1 qmgr" "postlog unix-dgram n - n - 1 postlogd" \
    "cleanup unix n - n - 0 cleanup" "virtual unix - n n - - virtual" >etc/master.cf
for s in rewrite:trivial-rewrite bounce defer:bounce trace:bounce smtp error retry:error scache anvil proxymap; do
    echo "${s%:*} unix - - n - 0 ${s#*:}"
done >>etc/master.cf
chown -R daemon data q; chown root q q/pid; chown mail:mail mail
touch -d '1 min ago' etc/*  # or it waits until they are two seconds old
"""

EXIM_SETUP = r"""
mkdir mail; chown mail:mail . mail
(cat /etc/passwd; echo "Debian-exim:x:9999:9999::/:/bin/false") >passwd; mount --bind passwd /etc/passwd
(cat /etc/group; echo "Debian-exim:x:9999:") >group; mount --bind group /etc/group
cat >exim.conf <<END
spool_directory = $PWD/spool
log_file_path = $PWD/%slog
primary_hostname = mx.test
exim_user = mail
exim_group = mail
never_users =
daemon_smtp_ports = 2526
local_interfaces = 127.0.0.1
tls_advertise_hosts =
acl_smtp_rcpt = rcpt
acl_smtp_data = all
begin acl
rcpt:
accept authenticated = *
deny message = relay not permitted
all:
accept
begin routers
all:
driver = accept
transport = local
begin transports
local:
driver = appendfile
directory = $PWD/mail
maildir_format
user = mail
group = mail
begin authenticators
plain:
driver = plaintext
public_name = PLAIN
server_prompts = :
server_condition = \${if and{{eq{\$auth2}{ann}}{eq{\$auth3}{secret}}}}
END
"""

DOVECOT_SETUP = r"""
mkdir -p mail/ann/new; chown -R mail:mail mail; echo 'ann:{PLAIN}secret' >users
printf '%s\n' "protocols = pop3" "listen = 127.0.0.1" "ssl = no" "base_dir = $PWD/run" "state_dir = $PWD/state" \
    "log_path = $PWD/log" "default_login_user = nobody" "default_internal_user = daemon" \
    "default_internal_group = daemon" "first_valid_uid = 1" "mail_location = maildir:$PWD/mail/%u" \
    "passdb {" "driver = passwd-file" "args = $PWD/users" "}" \
    "userdb {" "driver = static" "args = uid=mail gid=mail" "}" >dovecot.conf
"""


def start(test, name, setup, command, port):
    home = test.folder(name)
    test.shell(setup, home)
    test.peer(command, home, port)
    return home


def start_inn(test):
    """On port 119, with the group local.test, for ann with the password "secret"."""
    return start(test, "inn", INN_SETUP, "INNCONF=$PWD/inn.conf exec innd -d", 119)


def start_postfix(test):
    """On port 25. Mail for test.example goes on to port 2525; that for far.test is kept in mail/ann/new."""
    return start(test, "postfix", POSTFIX_SETUP, "exec master -c $PWD/etc", 25)


def start_exim(test):
    """On port 2526, where it takes mail only from ann with the password "secret". It is kept in mail/new."""
    return start(test, "exim", EXIM_SETUP, "exec exim4 -C $PWD/exim.conf -bdf", 2526)


def start_dovecot(test):
    """On port 110, for ann with the password "secret". A file in mail/ann/new is a mail."""
    return start(test, "dovecot", DOVECOT_SETUP, "exec dovecot -F -c $PWD/dovecot.conf", 110)
