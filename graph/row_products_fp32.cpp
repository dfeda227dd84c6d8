/*
 * Expands DEFINE over the list of row products for fp32.
 */
#include "row_products.h"

namespace qor {
GRAPH_ROW_PRODUCTS_FP32(DEFINE)
}
