// site_vars.h: the page variables that change only with the settings: of the installation, and of each language and
// template set.
#pragma once

#include "web/page_vars.h"

void cmd_set_fixed_vars();  // at every load of the settings

// For the current language and template set: with lang_tpl_set at every load of the languages, with tpl_set when a
// user has just changed his.
void set_language_vars(const tpl_setter& set);
