// hosts_rebuild.h: a master makes the hosts table (hosts/hosts.h) from its slave table, and sends it to its slaves.
// Names are looked up by a child process, with which we share only four files in work/ (docs/formats.md).
#pragma once

void dns_init();
void dns_free();  // ends a lookup that is still running

// At the start, daily and after every change of the slaves. What needs no lookup is in the table when it returns.
void hosts_reload_from_slaves();
void hosts_check_reload();  // finishes a lookup that has ended

// Without a new lookup: a server that is given by name keeps the address it has.
void hosts_update_from_slaves_now();
