// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "admin/delete_tree.h"
#include "pending/conversation.h"
#include "pending/discussions.h"
#include "pending/federation.h"
#include "pending/messages.h"
#include "pending/users.h"
