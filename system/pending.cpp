// Neutral answers of the system services that are still to come. Whoever builds one deletes its
// row.

extern "C" {
__attribute__((weak)) void multigraph_init() {
}
__attribute__((weak)) void backgroundtask_terminate() {
}
}
