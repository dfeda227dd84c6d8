/*
 * Expands DEFINE over the list of row products for i32.
 */
#include "row_products.h"

namespace qor {
GRAPH_ROW_PRODUCTS_I32(DEFINE)
}
