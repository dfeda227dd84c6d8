/*
 * Instantiates the codelet tables of both kinds, orders and powers_of_two, for double.
 */
#include "codelet_tables.h"

template struct qor::codelet_tables<double>;
