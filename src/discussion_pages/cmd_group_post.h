// cmd_group_post.h: writing articles. The form and the commands that post, edit and keep a draft are reached through
// the chains; here is what other pages show of the form.
#pragma once

struct article_view;
struct idx_item;
struct umsg;

// The variables of g_reply.htm, below that article or the thread that it begins.
void cmd_tpl_set_short_reply(const article_view& view, const idx_item& item, bool in_thread);
void cmd_show_article_draft(const umsg& draft);
