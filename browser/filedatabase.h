// The database of files and their tags.
#pragma once

extern "C" {
void db_init();
void zubdb_setdroponquit(long drop);
// Put what they find into the result under "results": dictionaries with "_name" and "_kind". -1 when
// there is nothing to search.
long zubdb_search(struct _dictionary* result, struct _dictionary* query);
long zubdb_search_or(struct _dictionary* result, struct _dictionary** queries, long count);
}
