"""Calls run downward: a folder of src/ uses those that stand before it in src/CMakeLists.txt. The few calls that go
the other way are listed here, each with its reason. A new one wants another place for the code first, then a row in a
table that the upper folder registers, and only then a line here."""
import collections
import pathlib
import re
import subprocess
import sys

# (file, the header above it, what it calls there, why)
PERMITTED = [
    ("web/cmd_wait.cpp", "federation/link.h", "slave_send_dataid", "many commands ask the master, and wait"),
    ("web/cmd_wait.cpp", "federation/slave.h", "get_master_chan", "the link that they ask over"),
    ("account/command_route.cpp", "client/cmd_client.h", "cmd_tpl_set_new_version",
     "a client that is too old is told of the new one"),
    ("messages/cmd_msg_compose.cpp", "discussion_pages/cmd_group_post.h", "cmd_show_article_draft",
     "an article's draft lies among the messages, and opens in the form of articles"),
    ("account/cmd_login.cpp", "mail_news/check_email.h", "check_email_apply_default",
     "only at the login is the password known with which a new user's mailbox is set up"),
    ("account/cmd_login.cpp", "messages/umsg_summary.h", "umsg_get_summary",
     "which login the desktop client has shown last is kept with the messages"),
    ("account/cmd_user.cpp", "client/cmd_client.h", "cmd_server_data", "the client's answer to a saved account"),
    ("account/cmd_user.cpp", "discussion_pages/cmd_group_sub.h", "cmd_update_sub_email",
     "the members' lists follow his name and address"),
    ("account/friends_edit.cpp", "messages/cmd_msg.h", "cmd_readmsg", "the next page"),
    ("account/invite.cpp", "client/winclient.h", "winclient_latest_short_name2", "an invitation names the download"),
    ("account/signup.cpp", "admin/cmd_admin_users.h", "cmd_admin_user_modify_do", "the next page"),
    ("discussions/item_moderation.cpp", "mail_news/pull_queue.h", "pull_article",
     "an accepted article goes to the upstream news server"),
    ("discussions/item_post.cpp", "mail_news/pull_queue.h", "pull_article", "and so does a new one"),
    ("discussion_pages/cmd_group_new.cpp", "mail_news/pull.h", "pull_start", "a new news group is fetched at once"),
    ("discussion_pages/cmd_group_post.cpp", "conversation/cmd_chat_push.h", "cmd_push_gid",
     "a line posted by form reaches the room's listeners"),
    ("discussion_pages/cmd_group_sub.cpp", "admin/cmd_advert.h", "cmd_tpl_set_image",
     "the desktop client's start page has an advert"),
    ("conversation/cmd_talk.cpp", "shell/main_frame.h", "cmd_main", "the next page"),
    ("admin/cmd_manager.cpp", "shell/shell.h", "kalto_check_daily", "the console drives the shell"),
    ("admin/ini_writer.cpp", "shell/shell.h", "kalto_ini_reload", "saved settings hold at once"),
    ("admin/install.cpp", "shell/shell.h", "kalto_check_testing", "a build for tests is not installed"),
    ("users/friends.cpp", "gateways/gateways.h", "gateways_contact_state", "only the gateways know a contact's presence"),
    ("users/loggedin.cpp", "discussions/sub.h", "sub_read", "a session holds its user's subscriptions"),
    ("users/loggedin_news.cpp", "messages/sendmsg.h", "sendmsg_push", "whether a desktop client listens"),
    ("users/rooms.cpp", "discussions/group.h", "group_get_upto group_set_users", "a room is a group, which counts its users"),
    ("users/user_check.cpp", "discussions/group_find.h", "group_nntp_title_exists", "a user may not have a group's name"),
    ("users/user_rules.cpp", "user_groups/ugroup_rights.h", "ugroup_is_member", "rights may depend on a user group"),
]

source, build = pathlib.Path(sys.argv[1], "src"), pathlib.Path(sys.argv[2], "src")
folders = re.search(r"foreach\(folder ([^)]*)\)", (source / "CMakeLists.txt").read_text())[1].split()
rank = {folder: place for place, folder in enumerate(folders)}
permitted = {(file, header) for file, header, _, _ in PERMITTED}
calls_permitted = {(file, name) for file, _, names, _ in PERMITTED for name in names.split()}
faults = []

# What each file includes
for file in sorted(source.glob("*/*.[ch]*")):
    name = f"{file.parent.name}/{file.name}"
    for header in re.findall(r'^#include "(\w+/.+)"', file.read_text(), re.M):
        above = rank.get(header.split("/")[0], -1) > rank[file.parent.name]
        if above and (name, header) not in permitted:
            faults.append(f"{name} includes {header}, which stands above it")

# What each object file wants, and only a folder above it defines
objects = [path for folder in folders for path in sorted((build / folder / f"CMakeFiles/{folder}.dir").glob("*.o"))
           if (source / folder / path.stem).exists()]  # a file that has moved leaves its old one behind
names = subprocess.run(["nm", "-A", "-P", *objects], capture_output=True, text=True, check=True).stdout
home, wanted = {}, collections.defaultdict(set)
for path, symbol, kind in re.findall(r"^(.+): (\S+) (\w)", names, re.M):
    file = "/".join((path.split("/")[-4], path.split("/")[-1][:-2]))
    if kind == "U":
        wanted[symbol].add(file)
    elif kind in "TDBR":
        home[symbol] = file
upward = sorted((file, symbol) for symbol, files in wanted.items() if symbol in home for file in files
                if rank[home[symbol].split("/")[0]] > rank[file.split("/")[0]])
plain = subprocess.run(["c++filt", "-p"], input="\n".join(symbol for _, symbol in upward), capture_output=True, text=True,
                       check=True).stdout.splitlines()
calls = {(file, re.sub(r"\[.*|\(.*", "", name)): home[symbol] for (file, symbol), name in zip(upward, plain)}
faults += [f"{file} calls {name} in {above}, which stands above it"
           for (file, name), above in calls.items() if (file, name) not in calls_permitted]
faults += [f"{file} no longer calls {name}: take it off the list" for file, name in sorted(calls_permitted - set(calls))]

if not objects:
    faults.append(f"no object files in {build}")
print("\n".join(faults) or f"{len(calls)} calls go upward, all of them listed")
sys.exit(bool(faults))
