// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "discussion_pages/cmd_group_post.h"
#include "gateways/icqm.h"
#include "gateways/icqm_messages.h"
#include "gateways/jabber_messages.h"
#include "outbox/email.h"
#include "outbox/mime_writer.h"
#include "outbox/smtp_words.h"
