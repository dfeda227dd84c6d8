// Conversions between compressed rows and other storages. include/qor_spblas_tools.h tells what the numbers of the
// caller's job mean.
#pragma once
#include "one_based_rows.h"

namespace qor::spblas {

// Rows, or columns: entries p of row r stand at positions[r] - base and on; r counts from 0, indices from the base.
template<class T, class Int> struct compressed {
  T* values;
  Int *indices, *positions;
  // Both positions and indices count from it, so each stored number loses it before it addresses
  // anything.
  int64_t base;

  // visit(r, index from 0, place) for every entry, in order.
  template<class Visit> void each(int64_t rows, const Visit& visit) const {
    for (int64_t r = 0; r < rows; ++r)
      for (int64_t p = positions[r] - base, end = positions[r + 1] - base; p < end; ++p) visit(r, indices[p] - base, p);
  }
  // Sorts entries into rows, in the order in which they come: each(visit) calls visit(r, rest...) for all of them,
  // put(place, rest...) stores one.
  template<class Each, class Put> void form(int64_t rows, const Each& each, const Put& put) const {
    // A negative number of rows counts as none, which still leaves positions[0] to be set.
    rows = std::max<int64_t>(rows, 0);
    // positions serves as counter, cursor and result in turn. With two entries in row 0 and one in
    // row 1 the counts are {0, 2, 1}, the sums {0, 2, 3}, and after the entries are placed {2, 3,
    // 3}: each start has moved to the next row's, so a shift by one restores {0, 2, 3}. `each`
    // runs twice and has to yield the same entries both times.
    std::fill_n(positions, rows + 1, 0);
    each([next = positions + 1](int64_t r, auto...) { ++next[r]; });
    for (int64_t r = 0; r < rows; ++r) positions[r + 1] += positions[r];
    each([next = positions, put](int64_t r, auto... rest) { put(int64_t(next[r]++), rest...); });
    // From the last row down, since each step reads the element before it, which must not have
    // been shifted yet.
    for (int64_t r = rows; r > 0; --r) positions[r] = positions[r - 1] + base;
    positions[0] = base;
  }
};

// Transposes the storage of a square matrix, in the direction that job[0] gives. The source is
// walked row by row, so the indices within each target row come out ascending whatever their order
// was in the source. The target's arrays mustn't overlap the source's, which is read again after
// the target's positions have begun to change.
template<class T, class Int>
void csrcsc(const Int* job, int64_t n, T* csr_val, Int* csr_col, Int* csr_ptr, T* csc_val, Int* csc_row, Int* csc_ptr,
    Int& info) {
  const compressed<T, Int> rows{csr_val, csr_col, csr_ptr, job[1]}, columns{csc_val, csc_row, csc_ptr, job[2]};
  const auto from = job[0] == 0 ? rows : columns, to = job[0] == 0 ? columns : rows;
  const bool with_values = job[5] != 0;
  info = 0;
  // The index of an entry becomes the row it is sorted into, and its row travels along as the new
  // index.
  to.form(
      n, [=](const auto& visit) { from.each(n, [=](int64_t r, int64_t index, int64_t p) { visit(index, r, p); }); },
      [=](int64_t at, int64_t r, int64_t p) {
        to.indices[at] = r + to.base;
        if (with_values) to.values[at] = from.values[p];
      });
}

// Between compressed rows and a list of entries with a row and a column each. job[5] chooses how
// much of the result is written, with a different meaning in each direction.
template<class T, class Int>
void csrcoo(const Int* job, int64_t n, T* csr_val, Int* csr_col, Int* csr_ptr, Int& nnz, T* coo_val, Int* coo_row,
    Int* coo_col, Int& info) {
  const compressed<T, Int> rows{csr_val, csr_col, csr_ptr, job[1]};
  const int64_t base = job[2], wanted = job[5];
  if (job[0] == 0) {
    const int64_t count = int64_t(csr_ptr[n]) - csr_ptr[0];
    // Both checks come before the first write, so a failing call leaves the list and nnz as they
    // were. Too little room is reported ahead of a bad choice.
    info = count > job[4] ? 1 : wanted < 1 || wanted > 3 ? 2 : 0;
    if (info) return;
    rows.each(n, [&](int64_t r, int64_t column, int64_t p) {
      // Rows are written for 1, columns too for 2, values as well for 3.
      coo_row[p] = r + base;
      if (wanted >= 2) coo_col[p] = column + base;
      if (wanted == 3) coo_val[p] = csr_val[p];
    });
    nnz = count;
    return;
  }
  info = 0;
  const auto put = [&](int64_t at, int64_t k) {
    csr_val[at] = coo_val[k], csr_col[at] = coo_col[k] - base + rows.base;
  };
  // csr_ptr stays untouched here and entries keep their places, so the list must already stand in
  // the order of the rows.
  if (wanted == 2) {
    for (int64_t k = 0; k < nnz; ++k) put(k, k);
    return;
  }
  const auto each = [&](const auto& visit) {
    for (int64_t k = 0; k < nnz; ++k) visit(coo_row[k] - base, k);
  };
  // With 1 the row positions alone are made: entries are counted and placed, but nothing is stored
  // for them.
  if (wanted == 1) rows.form(n, each, [](int64_t, int64_t) {});
  else rows.form(n, each, put);
  // form keeps the list's order within a row, so ascending columns take a sort of their own. With
  // 1 there are no new columns to sort.
  if (job[0] == 2 && wanted != 1) sortrow(1, n, csr_ptr, csr_col, csr_val);
}

// Between a dense matrix, stored by rows or by columns, and compressed rows. `part` picks the
// lower triangle (0), the upper one (1) or the whole matrix (2), diagonals included; with other
// values the range of each row is empty.
template<class T, class Int>
void dnscsr(
    const Int* job, int64_t m, int64_t n, T* dense, int64_t ld, T* csr_val, Int* csr_col, Int* csr_ptr, Int& info) {
  const int64_t base = job[2] != 0, part = job[3], row_step = job[1] == 0 ? ld : 1, column_step = job[1] == 0 ? 1 : ld;
  const auto element = [=](int64_t r, int64_t c) -> T& { return dense[r * row_step + c * column_step]; };
  const auto begin = [&](int64_t r) { return part == 1 ? r : 0; };
  const auto end = [&](int64_t r) { return part == 0 ? std::min(r + 1, n) : part == 1 || part == 2 ? n : 0; };
  info = 0;
  if (job[0] == 0) {
    csr_ptr[0] = job[2];
    if (part < 0 || part > 2) return;
    // Without values and columns to store, nothing can overflow, so the limit is dropped.
    const int64_t room = job[5] == 0 || job[4] < 0 ? no_limit : job[4];
    int64_t count = 0;
    for (int64_t r = 0; r < m; ++r) {
#pragma GCC unroll 2
      for (int64_t c = begin(r), last = end(r); c < last; ++c) {
        const T v = element(r, c);
        if (is_zero(v)) continue;
        // Tested when a further nonzero turns up, so exactly `room` entries still succeed. On
        // failure info names the row, counted from 1, and the positions from that row's end on
        // aren't written.
        if (count >= room) {
          info = r + 1;
          return;
        }
        if (job[5] != 0) csr_val[count] = v, csr_col[count] = c + base;
        ++count;
      }
      csr_ptr[r + 1] = count + base;
    }
  } else if (job[0] == 1) {
    // In an upper triangle with more rows than columns a line may begin behind its end: row 4 of
    // three columns gives 4 and 3. The maximum makes that range empty.
    const auto clear = [](T* line, int64_t from, int64_t end) {
      std::fill(line + from, line + std::max(from, end), T{});
    };
    // Just the chosen part is cleared, so the other elements keep what the caller had there. By
    // columns the triangles swap their limits: the lower one runs from c to m, the upper one from
    // 0 through c.
    if (job[1] == 0)
      for (int64_t r = 0; r < m; ++r) clear(dense + r * ld, begin(r), end(r));
    else if (part >= 0 && part <= 2)
      for (int64_t c = 0; c < n; ++c) clear(dense + c * ld, part == 0 ? c : 0, part == 1 ? std::min(c + 1, m) : m);
    for (int64_t r = 0; r < m; ++r)
      for (int64_t p = csr_ptr[r] - base; p < csr_ptr[r + 1] - base; ++p) {
        const int64_t c = csr_col[p] - base;
        // Entries before the bad one have been stored by then.
        if (c < 0 || c >= n) {
          info = r + 1;
          return;
        }
        element(r, c) = csr_val[p];
      }
  }
}

// Between compressed rows and square blocks. Blocks counted from 0 are stored by rows, those
// counted from 1 by columns. m counts rows of blocks when blocks are the source, and single rows
// when they are the result.
template<class T, class Int>
void csrbsr(const Int* job, int64_t m, int64_t size, int64_t stride, T* csr_val, Int* csr_col, Int* csr_ptr, T* bsr_val,
    Int* bsr_col, Int* bsr_ptr, Int& info) {
  const int64_t csr_base = job[1], bsr_base = job[2], row_step = bsr_base == 0 ? size : 1,
                column_step = bsr_base == 0 ? 1 : size;
  const auto element = [=](int64_t block, int64_t r, int64_t c) -> T& {
    return bsr_val[block * stride + r * row_step + c * column_step];
  };
  info = 0;
  if (job[0] != 0) {
    int64_t count = 0;
    csr_ptr[0] = csr_base;
    for (int64_t row = 0; row < m; ++row)
      for (int64_t r = 0; r < size; ++r) {
        for (int64_t block = bsr_ptr[row] - bsr_base, end = bsr_ptr[row + 1] - bsr_base; block < end; ++block)
          for (int64_t c = 0; c < size; ++c) {
            if (job[3] == 1 && is_zero(element(block, r, c))) continue;
            if (job[5] != 0) csr_val[count] = element(block, r, c);
            csr_col[count++] = (bsr_col[block] - bsr_base) * size + c + csr_base;
          }
        csr_ptr[row * size + r + 1] = count + csr_base;
      }
    return;
  }
  // Comes first because the number of block rows is found by dividing by size.
  if (size < 1) {
    info = 1;
    return;
  }
  // -1 just counts the blocks, 0 makes positions and block columns, and positive values fill in
  // the elements too.
  const bool counting = job[5] == -1, filling = job[5] > 0;
  // Rounds up: 5 rows in blocks of 2 make 4 / 2 + 1 = 3. The table below has one element per block
  // row but is indexed by block column, so the matrix has to be square.
  const int64_t rows_of_blocks = (m - 1) / size + 1;
  // By column of blocks: the block there that came last, counted from 1.
  const auto last = take_cleared_work<Int>(rows_of_blocks);
  info = !last ? -1 : stride < size * size ? 2 : 0;
  if (info) return;
  bsr_ptr[0] = bsr_base;
  int64_t count = 0;
  for (int64_t row = 0; row < rows_of_blocks; ++row) {
    const int64_t before = count;
    for (int64_t r = row * size; r < std::min((row + 1) * size, m); ++r)
      for (int64_t p = csr_ptr[r] - csr_base; p < csr_ptr[r + 1] - csr_base; ++p) {
        const int64_t c = csr_col[p] - csr_base;
        Int& block = last[c / size];
        // A number up to `before` belongs to an earlier block row, or is the 0 of a column not met
        // yet; either way a new block begins. With before = 3 a stored 2 opens block 4, and the
        // next entry there finds 4 and reuses it. So the table needs no clearing between rows, and
        // blocks stand in the order in which they are first met.
        if (block <= before) {
          block = ++count;
          if (!counting) bsr_col[count - 1] = c / size + bsr_base;
          if (filling) std::fill_n(&element(count - 1, 0, 0), size * size, T{});
        }
        if (filling) element(block - 1, r % size, c % size) = csr_val[p];
      }
    if (!counting) bsr_ptr[row + 1] = count + bsr_base;
  }
  if (counting) bsr_ptr[0] = count;
}

// Between compressed rows and diagonals. Element r of a stored diagonal belongs to row r, so those
// that begin or end outside the matrix have unused elements.
template<class T, class Int>
void csrdia(const Int* job, int64_t n, T* csr_val, Int* csr_col, Int* csr_ptr, T* dia_val, int64_t dia_ld,
    Int* dia_dist, Int& dia_count, T* rem_val, Int* rem_col, Int* rem_ptr, Int& info) {
  const int64_t base = job[1], rem_base = job[2];
  if (job[0] != 0) {
    int64_t count = 0;
    csr_ptr[0] = base;
    for (int64_t r = 0; r < n; ++r) {
      for (int64_t k = 0; k < dia_count; ++k) {
        const int64_t c = r + dia_dist[k];
        if (c < 0 || c >= n || (job[5] == 0 && is_zero(dia_val[r + k * dia_ld]))) continue;
        csr_val[count] = dia_val[r + k * dia_ld], csr_col[count++] = c + base;
      }
      csr_ptr[r + 1] = count + base;
    }
    return;
  }
  // Two decimal digits: tens choose the diagonals from the matrix instead of taking the caller's,
  // ones collect the entries that lie on none of them.
  const bool choosing = job[5] / 10 != 0, collecting = job[5] % 10 != 0;
  const auto table = take_cleared_work<Int>(2 * n - 1);
  if (!table) {
    info = -1;
    return;
  }
  // Points at the main diagonal, so distances from 1 - n to n - 1 index it directly: for n = 3 it
  // is element 2 of 5.
  Int* const by_distance = table.get() + (n - 1);
  if (choosing) {
    compressed<T, Int>{csr_val, csr_col, csr_ptr, base}.each(
        n, [&](int64_t r, int64_t c, int64_t) { ++by_distance[c - r]; });
    dia_count = 0;
    for (int64_t d = 1 - n; d < n; ++d)
      if (by_distance[d] > 0) dia_dist[dia_count++] = d;
    // Fullest diagonals first, equal ones by distance. The counts are read by the comparison, so
    // the table can't be cleared for its second use until this is done.
    std::sort(dia_dist, dia_dist + dia_count,
        [&](Int a, Int b) { return by_distance[a] != by_distance[b] ? by_distance[a] > by_distance[b] : a < b; });
    std::fill_n(table.get(), 2 * n - 1, 0);
  }
  for (int64_t k = dia_count - 1; k >= 0; --k) {
    std::fill_n(dia_val + k * dia_ld, dia_ld, T{});
    // Stored as k + 1, which leaves 0 to mean that a distance has no diagonal.
    if (dia_dist[k] > -n && dia_dist[k] < n) by_distance[dia_dist[k]] = k + 1;  // the first of equal ones stays
  }
  int64_t rest = 0, p = csr_ptr[0] - base;
  if (collecting) rem_ptr[0] = rem_base;
  for (int64_t r = 0; r < n; ++r) {
    for (const int64_t end = csr_ptr[r + 1] - base; p < end; ++p) {
      const int64_t c = csr_col[p] - base;
      if (const int64_t k = by_distance[c - r]; k > 0) dia_val[r + (k - 1) * dia_ld] = csr_val[p];
      else if (collecting) rem_val[rest] = csr_val[p], rem_col[rest++] = c + rem_base;
    }
    if (collecting) rem_ptr[r + 1] = rest + rem_base;
  }
}

// Between compressed rows and a triangle stored as profiles: rows of a lower triangle, columns of
// an upper one. Each profile runs without gaps from its outermost entry to the diagonal, which is
// its last element.
template<class T, class Int>
void csrsky(const Int* job, int64_t m, T* csr_val, Int* csr_col, Int* csr_ptr, T* sky_val, Int* sky_ptr, Int& info) {
  const compressed<T, Int> rows{csr_val, csr_col, csr_ptr, job[1]};
  const int64_t base = job[2];
  const bool lower = job[3] == 0;
  m = std::max<int64_t>(m, 0);
  if (job[0] != 0) {
    const auto each = [&](const auto& visit) {
      for (int64_t k = 0; k < m; ++k)
        for (int64_t p = sky_ptr[k] - base, end = sky_ptr[k + 1] - base; p < end; ++p)
          if (const int64_t other = k + 1 - (end - p); !is_zero(sky_val[p]))
            visit(lower ? k : other, lower ? other : k, p);
    };
    rows.form(
        m, each, [&](int64_t at, int64_t c, int64_t p) { csr_val[at] = sky_val[p], csr_col[at] = c + rows.base; });
    return;
  }
  // visit(profile, distance from the diagonal, place) for the entries of the triangle.
  const auto each = [&](const auto& visit) {
    rows.each(m, [&](int64_t r, int64_t c, int64_t p) {
      if (lower ? c <= r : c >= r) visit(lower ? r : c, lower ? r - c : c - r, p);
    });
  };
  // A profile has at least its diagonal, even if the matrix holds no entry there.
  std::fill_n(sky_ptr, m + 1, 1);
  if (lower)
    for (int64_t r = 0; r < m; ++r) {
      // Starting at the diagonal keeps entries above it from shortening the profile. In row 4 with
      // smallest column 1 the length is 1 + 3 = 4.
      Int first = r + rows.base;  // in a register: a profile's length would go through memory with every entry
      for (int64_t p = csr_ptr[r] - rows.base, end = csr_ptr[r + 1] - rows.base; p < end; ++p)
        first = std::min(first, csr_col[p]);
      sky_ptr[r + 1] += r + rows.base - first;
    }
  else
    each([&](int64_t k, int64_t distance, int64_t) {
      sky_ptr[k + 1] = std::max<int64_t>(sky_ptr[k + 1], distance + 1);
    });
  sky_ptr[0] = base;
  // Lengths become positions, the base being carried along from the first element.
  for (int64_t k = 0; k < m; ++k) sky_ptr[k + 1] += sky_ptr[k];
  if (job[5] != 0) return;
  const int64_t count = sky_ptr[m] - base;
  info = count > job[4];
  if (info) {
    if (lower)  // callers expect these counted from 1
      for (int64_t k = 0; k <= m; ++k) sky_ptr[k] += 1 - base;
    return;
  }
  // Places inside a profile for which the matrix has no entry must read as zero.
  std::fill_n(sky_val, count, T{});
  // Counted back from the profile's end: if that is 7, an entry at distance 0 goes to 6 and one at
  // distance 2 to 4.
  each([&](int64_t k, int64_t distance, int64_t p) { sky_val[sky_ptr[k + 1] - base - 1 - distance] = csr_val[p]; });
}

}  // namespace qor::spblas
