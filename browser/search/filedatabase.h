// The database of files and their tags.
#pragma once

extern "C" {
void db_init();
void zubdb_setdroponquit(long drop);
// Put what they find into the result under "results": dictionaries with "_name" and "_kind". -1
// when there is nothing to search.
long zubdb_search(struct _dictionary* result, struct _dictionary* query);
long zubdb_search_or(struct _dictionary* result, struct _dictionary** queries, long count);
void* zubdb_getlistener();                   // notifies "update"; null without a database
long zubdb_removefile(const char* pathname); // -1 when it isn't there
// The form of a path name that stays right when the user's or the program's folder moves. The
// result has room for PATH_NAME_SIZE bytes.
long zubdb_pathname_conform(const char* pathname, char* conformed);
}
