// tpl_docs.h: "parlevosvr -tpldocs", which writes two references for those who write templates.
// All files are read and written in the current directory, which must be an installation.
#pragma once

// tpldocs.htm: each file of tpl/ with what its "# -- " lines say. Without full_page only the rows and the counts, for
// use inside another page. False, and logged, when it could not be written.
bool tpl_make_docs(bool full_page);

// docs/tplvars.htm: the variables of vars.txt and user_fields.eg, the preferences and the settings, between
// docs/tplvars1.htm and docs/tplvars2.htm. False, and logged, without vars.txt or when it could not be written.
bool tpl_make_var_docs();
