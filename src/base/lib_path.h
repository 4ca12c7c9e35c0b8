// lib_path.h: every path in the data directory. Nobody else puts the setting `path` in front of a name.
// The templates' are in web/tpl_path.h.
// The builders create nothing and do not look at the name: one that comes from outside must pass outside_path_ok.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

std::string path_join(std::initializer_list<std::string_view> components);  // with a "/" between them

void file_set_root(std::string_view path);  // the data directory, with every load of the settings; "" is "."
const std::string& file_data_dir();
void lib_init();  // creates it and work/

std::string file_root(std::string_view name);    // <data>/name
std::string file_work(std::string_view name);    // <data>/work/name
std::string file_client(std::string_view name);  // <data>/client/name
std::string file_lang(std::string_view name);    // <data>/lang/name
std::string file_partn(int n);                   // work/part_<n>.tmp: a part of an upload
std::string file_smtp(int n);                    // work/m_<n>.tmp: a mail being received
std::string file_nntp(int n);                    // work/n_<n>.tmp: an article being posted

// Ids below these lie in the flat layout, the others in the deep one. Fixed for good at their first use, in
// users/hash_change.txt and items/hash_change.txt.
int32_t user_change_hash_at();
int32_t group_change_hash_at();
// Who knows the highest ids in use, which at that first use decide (core/vars.cpp).
void file_set_last_ids(int32_t (*last_uid)(), int32_t (*last_gid)());

std::string file_user_dir(int32_t uid);  // users/u12/1234 or users/uhigh/u1/u23/u45/u67/123456789; no final "/"
std::string file_user_file(int32_t uid, std::string_view name);
std::string file_loggedin(int32_t uid);  // u_login.dat
std::string file_sub(int32_t uid);       // sub.dat
std::string file_sub_new(int32_t uid);   // sub.new
std::string file_user(int32_t uid);      // u_info.dat

std::string file_items_dir(int32_t gid);  // items/57 or items/high/g12/g1234/123456; no final "/"
std::string file_group(int32_t gid, std::string_view name);
std::string file_item_idx(int32_t gid, int bucket);  // i_<bucket>.idx
std::string file_item_itm(int32_t gid, int bucket);  // i_<bucket>.itm
std::string file_ifile_idx(int32_t gid);             // ifile.idx
std::string file_ifile_idx_new(int32_t gid);         // ifile.idx_new
std::string file_ifile_n(int32_t gid, int32_t fid);  // f_<fid>.dat: an attached file
std::string file_members(int32_t gid);               // members.dat
std::string file_members_new(int32_t gid);           // members.new

// Second names, for callers to whom they say more.
inline constexpr auto& file_root2 = file_root;
inline constexpr auto& file_work2 = file_work;
inline constexpr auto& file_user_dir_file = file_user_file;
inline constexpr auto& file_items = file_group;
inline constexpr auto& file_item_dir = file_items_dir;
inline constexpr auto& file_ifile_dir = file_items_dir;
