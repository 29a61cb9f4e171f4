// The database of files and their tags.
#pragma once

extern "C" {
void db_init();
void zubdb_setdroponquit(long drop);
}
