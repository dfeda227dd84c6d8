/*
 * Instantiates the codelet tables of both kinds, orders and powers_of_two, for float.
 */
#include "codelet_tables.h"

template struct qor::primitives::codelet_tables<float>;
