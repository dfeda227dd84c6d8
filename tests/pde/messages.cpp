// Reports: which texts of the catalog a code asks for, with which values, and where the block goes.
#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>

#include "core/test_control.h"
#include "pde/messages.h"
#include "support/values.h"

namespace qor {
namespace {

namespace files = std::filesystem;

// Runs a call in an empty folder; what it prints and what it appends to a log file.
struct outcome {
  std::string messages, console, log;
};
// Changes the working folder of the whole process while `call` runs, so nothing else may rely on
// relative paths meanwhile. `log_file` is relative and so lies in the new folder, whose name holds
// the process id to keep parallel runs apart.
template<class Call> outcome of(const char* log_file, const Call& call, bool writable = true) {
  const files::path before = files::current_path(),
                    folder = files::temp_directory_path() / ("qor_messages_" + std::to_string(getpid()));
  files::create_directories(folder);
  files::current_path(folder);
  if (!writable) files::create_directory(log_file);  // a folder can't be opened for writing
  // Drops messages from earlier calls, so the outcome holds those of `call` alone.
  core::qor_test_messages();
  ::testing::internal::CaptureStdout();
  call();
  // Braces evaluate from left to right, and `log` starts out empty.
  outcome o{core::qor_test_messages(), ::testing::internal::GetCapturedStdout()};
  // If the call made no log, the stream isn't open and the text stays empty. An empty `log`
  // therefore means that nothing was written there.
  if (std::ifstream log(log_file); writable) o.log.assign(std::istreambuf_iterator<char>(log), {});
  // Goes back first, so the process doesn't stand in the folder that is removed next.
  files::current_path(before);
  files::remove_all(folder);
  return o;
}

constexpr const char* solver_log = "QOR_Poisson_Library_Log.txt";
constexpr const char* transform_log = "QOR_Trig_Transforms_Log.txt";

// Entry k of ipar holds 100 + k, entry k of the reals 0.5 + k.
struct message_case {
  int64_t code;
  // The expected texts in order, without the first number that all reports share. Values follow a
  // colon: "13:112" is text 13 with entry 12 of ipar.
  const char* lines;
  // Chooses the flag that directs the report: ipar[2] for warnings, ipar[1] for the others.
  bool warning = false;
};
// The last two rows are codes without a text of their own. Both ask for the same lines, but 33
// goes by the flag for errors and the negative code by the one for warnings.
const message_case solver_messages[] = {{0, "11 13:112 14 15 16 17"}, {1, "11 18:113 19 20 21 22"},
    {2, "11 38:112 39 40 41"}, {3, "11 54:0.5 55 56 57 58"}, {4, "11 59:1.5 60 61 62 63"}, {5, "11 79:105 80 81 82"},
    {6, "11 87:106 88 89 90"}, {7, "11 91:107 92 93 94"}, {8, "11 95:108 96 97 98"}, {9, "11 99:109 100 101 102"},
    {10, "11 115:105,106,107,108,109 116 117"}, {11, "11 33:114 34 35 36 37"}, {12, "11 121 122 123"},
    {13, "11 127:105 128"}, {14, "11 151 152:145"}, {15, "11 162:1.5 163 164"}, {16, "11 165 166"},
    {17, "11 50:113 51 52 53"}, {18, "11 74:2.5 75 76 77 78"}, {19, "11 83:105 84 85 86"},
    {20, "11 107:110 108 109 110"}, {21, "11 111:111 112 113 114"}, {22, "11 118:105,106,107,108,109,110,111 119 120"},
    {23, "11 129 130:145"}, {24, "11 133 134:145"}, {25, "11 145 146:145"}, {26, "11 156 157"}, {27, "11 158 159"},
    {28, "11 160 161"}, {29, "11 131 132:165"}, {30, "11 135 136:165"}, {31, "11 148 149:145,165 150"},
    {32, "11 153 154:145,165 155"}, {900, "12 167 168", true}, {903, "12 169 170", true},
    {904, "12 171:3.5 172 173", true}, {10000, "11 23:112 24 25 26 27"}, {10001, "11 28:113 29 30 31 32"},
    {10002, "11 46:112 47 48 49"}, {10003, "11 64:0.5 65 66 67 68"}, {10004, "11 69:1.5 70 71 72 73"},
    {10009, "11 103:1 104 105 106"}, {10012, "11 124 125 126"}, {10014, "11 174 175:145"},
    {10015, "11 185:1.5 186 187"}, {10016, "11 188 189"}, {10020, "11 1196:110,111 1197 1198 1199 1200 1201"},
    {10023, "11 137 138:145"}, {10024, "11 141 142:145"}, {10026, "11 179 180"}, {10027, "11 181 182"},
    {10028, "11 183 184"}, {10029, "11 139 140:165"}, {10030, "11 143 144:165"}, {10032, "11 176 177:145,165 178"},
    {10067, "11 1184:106,107 1185 1186 1187 1188 1189"}, {10089, "11 1190:108,109 1191 1192 1193 1194 1195"},
    {10202, "11 42:112 43 44 45"}, {10900, "12 190 191", true}, {10903, "12 192 193", true},
    {10904, "12 194:3.5 195 196", true}, {33, "12 197 198 199 200"}, {-10000, "12 197 198 199 200", true}};

// Every number of a set moved to that of another, values kept.
std::string moved(const std::string& lines, int64_t (*move)(int64_t)) {
  // Reads word by word. The conversion to a number stops at the colon, and the rest is appended
  // unchanged: moved by 193, "13:112" becomes "206:112".
  std::istringstream in(lines);
  std::string all;
  for (std::string word; in >> word;) {
    // A word without a colon gives npos, which is cut to its length so that substr() returns an
    // empty rest.
    const std::size_t colon = std::min(word.find(':'), word.size());
    all += (all.empty() ? "" : " ") + std::to_string(move(std::stoll(word))) + word.substr(colon);
  }
  return all;
}

// Runs each code twice, once towards the console and once towards the log. `move` turns the
// numbers of the table into those of the set that `print` uses.
template<class R, class Print> void expect_solver_messages(const Print& print, int64_t (*move)(int64_t)) {
  for (const message_case& m : solver_messages)
    for (const bool console : {true, false}) {
      int64_t ipar[pde_ipar::entries];
      for (int64_t k = 0; k < pde_ipar::entries; ++k) ipar[k] = 100 + k;
      const R reals[] = {0.5, 1.5, 2.5, 3.5};
      // A positive flag means the console, a negative one the log. The other flag always gets the
      // opposite sign, so a report that followed the wrong one would land in the wrong place.
      ipar[1] = m.warning == console ? -1 : 1, ipar[2] = m.warning == console ? 1 : -1;
      const outcome o = of(solver_log, [&] { print(&m.code, ipar, reals, " ", 1); });
      std::string want = "10 " + std::string(m.lines);
      // This text shows ipar[2], which has just been overwritten with 1 or -1, so the value in the
      // table is replaced.
      if (m.code == 10009) want.replace(want.find(":1"), 2, ":" + std::to_string(ipar[2]));
      EXPECT_EQ(o.messages, moved(want, move)) << m.code;
      EXPECT_EQ(o.log.empty(), console) << m.code;
      EXPECT_EQ(o.console.empty(), !console) << m.code;
      // Sixteen characters are the title line with its leading space and line break.
      EXPECT_EQ((console ? o.console : o.log).substr(0, 16), " Poisson solver\n") << m.code;
    }
}

TEST(SolverMessages, AskForTheirLinesAndGoWhereTheirFlagSays) {
  const auto same = [](int64_t n) { return n; };
  // The second set isn't shifted evenly: 10 becomes 203, but 1184 becomes 1202.
  const auto other = [](int64_t n) { return n + (n < 1184 ? 193 : 18); };
  expect_solver_messages<double>(qor_pdepl_ry4_d_pl_print_diagnostics_c, same);
  expect_solver_messages<double>(qor_pdepl_ry4_d_pl_print_diagnostics_f, other);
  expect_solver_messages<float>(qor_pdepl_ry4_s_pl_print_diagnostics_c, same);
  expect_solver_messages<float>(qor_pdepl_ry4_s_pl_print_diagnostics_f, other);
}

// Entry k of ipar again holds 100 + k, 0.5 is the tolerance and "text" the string that is passed.
// "default" stands for a value that depends on the precision.
const message_case transform_messages[] = {{0, "397 449:106 450"}, {1, "397 451:100 452"},
    {3, "397 453:105 454 455 456"}, {4, "397 457 458 459"}, {5, "397 460 461:106 462 463"}, {6, "397 464 465:100 466"},
    {300, "398 467:0.5 468 469 470 471:default", true}, {302, "398 472:text 473:0.5 474", true},
    {303, "398 475:text 476:0.5 477", true}, {307, "398 478:text 479:0.5 480", true},
    {308, "398 481:109 482 483:1", true}, {309, "398 484:text 485:0.5 486", true}, {1001, "397 487:text"},
    {2, "398 407"}, {-5, "398 407", true}};

template<class R> void expect_transform_messages(bool style, int64_t (*move)(int64_t)) {
  for (const message_case& m : transform_messages)
    for (const bool console : {true, false}) {
      int64_t ipar[pde_tt_ipar::entries];
      for (int64_t k = 0; k < pde_tt_ipar::entries; ++k) ipar[k] = 100 + k;
      ipar[pde_tt_ipar::style] = style;
      // As for the solver, the flag that must not count points to the other place.
      ipar[1] = m.warning == console ? -1 : 1, ipar[2] = m.warning == console ? 1 : -1;
      const R tolerance = 0.5;
      const outcome o = of(transform_log, [&] { pde::print_tt_diagnostics(m.code, ipar, &tolerance, "text"); });
      // The numbers are moved first. "default" stands behind a colon and comes through unchanged,
      // to be replaced below.
      std::string want = moved("396 " + std::string(m.lines), move);
      if (const std::size_t at = want.find("default"); at != want.npos)
        want.replace(at, 7, sizeof(R) == 4 ? "0.001" : "1e-10");
      EXPECT_EQ(o.messages, want) << m.code;
      EXPECT_EQ(o.log.empty(), console) << m.code;
      EXPECT_EQ(o.console.empty(), !console) << m.code;
      EXPECT_TRUE((console ? o.console : o.log).starts_with("\nTrigonometric transform\n")) << m.code;
    }
}

TEST(TransformMessages, AskForTheirLinesAndGoWhereTheirFlagSays) {
  expect_transform_messages<double>(true, [](int64_t n) { return n; });
  // Numbers below 449, such as the headings, are shared. From 449 on each pair of precision and
  // style has its own set: text 449 is 449 or 410 in double and 527 or 488 in single.
  expect_transform_messages<double>(false, [](int64_t n) { return n < 449 ? n : n - 39; });
  expect_transform_messages<float>(true, [](int64_t n) { return n < 449 ? n : n + 78; });
  expect_transform_messages<float>(false, [](int64_t n) { return n < 449 ? n : n + 39; });
}

TEST(Messages, SayOnTheConsoleThatALogFileCannotBeOpened) {
  // Both flags ask for the log, which can't be opened because a folder has its name.
  int64_t ipar[pde_ipar::entries] = {0, -1, -1};
  const double reals[4] = {};
  const int64_t code = 12;
  EXPECT_TRUE(of(
      solver_log, [&] { qor_pdepl_ry4_d_pl_print_diagnostics_c(&code, ipar, reals, "", 0); }, false)
          .messages.ends_with("123 0 201 202"));
  // The same ending in the other set, with the numbers from 123 to 202 moved by 193 and the 0
  // kept.
  EXPECT_TRUE(of(
      solver_log, [&] { qor_pdepl_ry4_d_pl_print_diagnostics_f(&code, ipar, reals, "", 0); }, false)
          .messages.ends_with("316 0 394 395"));
  const outcome o = of(transform_log, [&] { pde::print_tt_diagnostics(4, ipar, reals, ""); }, false);
  // Here the name of the log file is a value of text 408, and the console has to show it.
  EXPECT_TRUE(o.messages.ends_with(std::string("0 408:") + transform_log + " 409")) << o.messages;
  EXPECT_NE(o.console.find(transform_log), std::string::npos);
}

}  // namespace
}  // namespace qor
