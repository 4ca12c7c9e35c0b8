/*
 * Puts adverts into pages, serves their files and follows the clicks on them. cmd_tpl_set_image
 * chooses an advert and sets the image_ variables, and put_into_page then draws it according to
 * its kind. The link in image_ref comes back as the command ad_ref, where take_click counts the
 * click before the visitor is sent on. A picture of our own counts as shown when cmd_ad_file
 * serves it, the other kinds when they are drawn.
 */
#include "admin/cmd_advert.h"

#include "account/cmd_login.h"
#include "admin/advert.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/content_type.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/tpl.h"
#include "web/tpl_tables.h"

namespace {

// 0 when nothing is counted for him.
int counted_uid() {
    // The callers take 0 as a sign to leave the user's own counts alone; the advert's counts go on
    // regardless.
    return ini_get_int(setting::show_ad_details) > 0 ? cmd_cur_local_uid() : 0;
}

// Only variables that end in _ref may stand as addresses: no request can set those.
void cmd_redirect(std::string_view url, std::string_view message) {
    tpl_set("url", url);
    tpl_set("url_ref", lib_textarea_encode(url));
    tpl_set("message", message);
    tpl_show("redirect.htm");
}

// Anybody may click, so no session has been looked for yet. Null, and answered, for an unknown advert.
const advert* take_click(chan& c, int id) {
    // The advert's own count comes before any look at the session, so clicks by visitors without
    // one count too.
    const advert* ad = ad_do_click(id);
    if (!ad) {
        cmd_okf(false, "%s (%d)\n", lang_get("Invalid advertisement link"), id);
        return nullptr;
    }
    // image_ref carries tok, so the session can be looked up now, and counted_uid below then knows
    // whose click it was. A manager command has no browser session to look for.
    if (!cur.is_admin_cmd && form_def("tok") && !form_def("auth_user")) cmd_isloggedin(c);
    if (const int uid = counted_uid()) uinfo_ad_clicked(uid);
    return ad;
}

void cmd_show_ad_href(chan& c) {
    if (const advert* ad = take_click(c, form_find_int("id"))) cmd_redirect(ad->link, "");
}

void cmd_ad_ref(chan& c) {
    const int id = form_find_int("ad_ref");
    imsg("ad_ref(%d)\n", id);
    // The desktop client gets a plain OK in place of the page that redirects.
    if (const advert* ad = take_click(c, id))
        cur.is_zelvik_client ? cmd_ok_lang(true, "OK") : cmd_redirect(ad->link, "");
}

void cmd_ad_show(chan&) {
    const int id = form_find_int("ad_show");
    imsg("show ad_ref(%d)\n", id);
    ad_do_show(id);
    cmd_okf(true, "Showed ad %d", id);
}

// The show of a picture is counted when the browser fetches it, if it does so from us.
void put_into_page(const advert* ad) {
    if (!ad) return;
    if (ad_is_elsewhere(*ad)) ad_do_show(ad->id);
    // show_ad.htm takes its values from the image_ variables, so cmd_tpl_set_image must have run
    // for this same advert.
    if (!ad_is_page(*ad)) return tpl_show_sub("show_ad.htm");
    tmsg("showing alternative ad reference(%s)\n", ad->image.c_str());
    ad_do_show(ad->id);
    tpl_show_sub(".." + ad_image(*ad));
}

void cmd_new_ad(chan&) {
    // The capture is evaluated here and not when the callback runs, so the advert is chosen and
    // its variables are set before new_ad.htm is drawn. The callback only puts in what was chosen.
    tpl_set_callback([ad = cmd_tpl_set_image()] { put_into_page(ad); });
    tpl_show("new_ad.htm");
}

// Chooses afresh each time the directive is met, so two of them on a page may show different
// adverts.
void cmd_show_ad(std::string_view) {
    put_into_page(cmd_tpl_set_image());
}

const tpl_directive_table directives{{"show_advert", cmd_show_ad}};

const command_table commands{
    {chain::no_user, 12, "ad_ref", match::either, cmd_ad_ref},
    {chain::no_user, 13, "ad_ref2", match::either, cmd_ad_ref},
    {chain::no_user, 15, "ad_show", match::either, cmd_ad_show},
    {chain::no_user, 22, "cmd_show_ad_href", match::either, cmd_show_ad_href},
    {chain::any_user, 14, "cmd_new_ad", match::either, cmd_new_ad},
};

const route_table routes{{"ads/", cmd_ad_file}};

}  // namespace

const advert* cmd_tpl_set_image() {
    const advert* ad = ad_choose_random(cur.is_zelvik_client);
    if (!ad) return nullptr;
    tpl_set("image_name", ad_image(*ad));
    tpl_set("image_name_ref", lib_textarea_encode(ad_image(*ad)));
    // Leads to the command ad_ref instead of straight to the advert's link, or the click would go
    // uncounted. Advert 7 gives the local address followed by "?ad_ref=7&tok=" and the token.
    tpl_setf("image_ref", "%s?ad_ref=%d&tok=%s", hosts_get_local().c_str(), ad->id, cur.user.token.c_str());
    tpl_set("image_message", ad->message);
    tpl_set_int("image_checksum", ad->checksum);
    tpl_set("image_url", ad->link);
    tpl_set_int("image_width", ad->width);
    tpl_set_int("image_height", ad->height);
    tpl_set_int("image_refresh", ini_get_time(setting::ad_change_time));
    tpl_set_int("image_id", ad->id);
    // The user's count goes up as soon as an advert is chosen, even if his browser never fetches
    // the picture.
    if (const int uid = counted_uid()) uinfo_inc_int_and_save(uid, user_int::ads_seen);
    return ad;
}

void cmd_ad_file(chan& c) {
    const std::string name(str_cut(c.head->path, '/').after);
    imsg("cmd_ad_file(%s)\n", name.c_str());
    // Only a name that an advert in the table has is served, so another file in ads/ stays out of
    // reach. The same lookup counts the show.
    if (ad_show_file_name(name)) return cmd_web_file(c, file_ad(name), lib_content_type(name));
    cur.reply.content = "text/plain";
    hprintf("Invalid advert file (%s)\n", name.c_str());
}
