// A test program that dies of a signal says in which test. The sanitizers have reports of their own.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstring>

#ifndef __SANITIZE_ADDRESS__
namespace {

void name_the_test(int signal) {
  if (const ::testing::TestInfo* test = ::testing::UnitTest::GetInstance()->current_test_info())
    for (const char* part : {"crashed in ", test->test_suite_name(), ".", test->name(), "\n"})
      if (write(STDERR_FILENO, part, std::strlen(part)) < 0) break;
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

[[maybe_unused]] const bool installed = [] {
  for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) std::signal(signal, name_the_test);
  return true;
}();

}  // namespace
#endif
