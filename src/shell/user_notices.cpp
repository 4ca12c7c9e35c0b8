// user_notices.cpp: who is told what of a user, and in which order. The order is the meaning: a list goes from top to
// bottom, and the next line may rely on those above it. When each notice comes is told in users/user_notices.h.
#include "users/user_notices.h"

#include "base/lib_misc.h"
#include "conversation/cmd_chat_push.h"
#include "conversation/talk.h"
#include "conversation/transcripts.h"
#include "core/kalto.h"
#include "discussions/sub.h"
#include "federation/link_users.h"
#include "federation/user_registration.h"
#include "gateways/gateways.h"
#include "mail_news/check_email.h"
#include "mail_news/nntp_server.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_change.h"
#include "messages/umsg_summary.h"
#include "shell/shell.h"
#include "user_groups/ugroup_sync.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/rooms.h"
#include "users/uinfo.h"

namespace {

// ---- His session

void came(int uid) {
    user_loggedin_now_give_broadcasts(uid);
    user_update_last_online_real(uid);
    umsg_summary_logged_in(uid);
    if (kalto_may_delete_old()) umsg_del_old_now(uid, false);
    gateways_user_login(uid);
}

void came_back(int uid) {
    user_tell_qmenu_reload(uid);  // his menu may lead to talks that ended with the server
    user_loggedin_now_give_broadcasts(uid);
    gateways_user_login(uid);
}

void left(int uid) {
    gateways_user_logout(uid);
}

// ---- His presence

void state_changed(int uid, int old_state, int new_state) {
    check_email_state_change(uid, old_state, new_state);
    gateways_user_state_set(uid, new_state);
}

void state_told(int hid, int uid, int state, int seconds_ago, std::string_view message) {
    talk_tell_state(hid, uid, state);
    if (kalto_ismaster()) online_tellthem(hid, uid, state, seconds_ago, message);
    if (kalto_isslave() && hid == host_id()) slave_usertomaster(hid, uid, state, seconds_ago, message);
}

// ---- His account

void created(int uid) {
    user_created_now_give_broadcasts(uid);
    autosub_do(uid);
}

void deleting(int hid, int uid) {
    nntp_lock_out(hid, uid);
    turns_begin(talk_end_all_of(hid, uid));  // a browser has no connection whose end would do these two
    online_leave_everywhere(hid, uid);
    ugroup_leave_all(uid)(turn());
}

turn_work deleted(int uid) {
    umsg_forget(uid);
    return sub_leave_all(uid);
}

void guest_replaced(int uid) {
    // These three now, or the next guest would read the talks, and get the transcripts.
    talk_end_all_of(host_id(), uid)(turn());
    online_leave_everywhere(host_id(), uid);
    online_write_transcripts(host_id(), uid);
    turns_begin(ugroup_leave_unseen(uid));
    sub_del_all(uid);
    umsg_forget(uid);
}

[[maybe_unused]] const bool lists_are_set = [] {
    user_notices = {
        .came = came,
        .came_back = came_back,
        .left = left,
        .talk_connection_lost = talk_lost_connection,
        .is_in_talk = talk_is_going_on,

        .state_changed = state_changed,
        .state_told = state_told,
        .watched = slave_tellusabout,

        .created = created,
        .changed = user_register,
        .renamed = master_tell_name,
        .friends_changed = gateways_user_friends_changed,
        .prefs_changed = gateways_user_prefs_changed,
        .locked_out = nntp_lock_out,
        .deleting = deleting,
        .deleted = deleted,
        .guest_replaced = guest_replaced,

        .room_presence = send_update_present,
        .left_room = online_save_history,
    };
    return true;
}();

}  // namespace
