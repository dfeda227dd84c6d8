// The frame: where sibling libraries come from, and the first call of an import.
#include <chrono>
#include <csignal>
#include <dlfcn.h>
#include <filesystem>
#include <functional>
#include <link.h>
#include <thread>
#include <unistd.h>

#include "frame/load_hook.h"
#include "qor_core.h"
#include "qor_core_blas.h"
#include "qor_frame.h"
#include "support/values.h"

namespace qor {
namespace {

namespace fs = std::filesystem;

const fs::path build = fs::read_symlink("/proc/self/exe").parent_path();

// A folder of its own that holds copies of libraries under the names a test gives them.
class installation {
public:
  installation() {
    std::string name = (fs::temp_directory_path() / "qor_frame_XXXXXX").string();
    root = fs::canonical(mkdtemp(name.data()));
  }
  ~installation() { fs::remove_all(root); }

  fs::path place(const fs::path& at, const char* library = "frame_probe.so") const {
    fs::create_directories((root / at).parent_path());
    fs::copy_file(build / library, root / at);
    return root / at;
  }

  fs::path root;
};

// A library with a frame of its own in `folder`, asked for others.
class sibling_search {
public:
  sibling_search(const installation& in, const fs::path& folder, bool by_relative_name = false) : root(in.root) {
    const fs::path file = in.place(folder / "probe.so");
    void* probe = dlopen((by_relative_name ? fs::relative(file) : file).c_str(), RTLD_NOW);
    request = reinterpret_cast<decltype(request)>(dlsym(probe, "request_library"));
  }
  void* handle(const std::string& name, int32_t notification = 1) const { return request(notification, name.c_str()); }
  std::string operator()(const std::string& name) const {          // where it was found, or nothing
    void* found = handle(name);
    link_map* map;
    return found && dlinfo(found, RTLD_DI_LINKMAP, &map) == 0
               ? fs::canonical(map->l_name).lexically_relative(root).string()
               : "";
  }

private:
  fs::path root;
  void* (*request)(int32_t, const char*);
};

TEST(Frame, ReportsItsProcessorClass) { EXPECT_EQ(dll_cpu_version(), 3); }

TEST(Frame, FindsSiblingsBesideItselfAndRunTimesInTheirFolders) {
  const installation in;
  for (const char* file : {"bin/qor_core.1.so", "bin/Qor_core.1.so", "bin/rvo12.dll", "bin/RVO12.dll", "bin/other.so",
           "rvo/vc14/rvo12.dll.2", "compiler/libzomp5md.dll", "bin/libzomp5md.dll", "compiler/qor_compiler.so"})
    in.place(file);
  const sibling_search find(in, "bin");
  const struct {
    const char *name, *at;
  } cases[] = {{"qor_core.1.so", "bin/qor_core.1.so"}, {"qor_compiler.so", ""}, {"qor", ""}, {"", ""},
      {"Qor_core.1.so", ""}, {"other.so", ""}, {"RVO12.dll", ""},              // these are left to the system
      {"rvo12.dll", "bin/rvo12.dll"}, {"rvo12.dll.2", "rvo/vc14/rvo12.dll.2"}, {"rvo12.dll.3", ""},
      {"libzomp5md.dll", "compiler/libzomp5md.dll"}};
  for (const auto& c : cases) EXPECT_EQ(find(c.name), c.at) << c.name;

  for (const int32_t other : {0, 2, 5}) EXPECT_EQ(find.handle("qor_core.1.so", other), nullptr);
  const platform::delayed_load nameless{nullptr, ""};
  EXPECT_EQ(dll_load_notify_hook(1, &nameless), nullptr);

  // A run time that is loaded already is not loaded again, whatever has become of its file.
  void* loaded = find.handle("libzomp5md.dll");
  fs::remove(in.root / "compiler/libzomp5md.dll");
  EXPECT_EQ(find.handle("libzomp5md.dll"), loaded);
}

void expect_dot_product(void* core) {
  ASSERT_NE(core, nullptr);
  const int64_t n = 2, step = 1;
  const double x[] = {1, 2};
  EXPECT_EQ(reinterpret_cast<decltype(&qor_blas_ddot)>(dlsym(core, "qor_blas_ddot"))(&n, x, &step, x, &step), 5);
}

TEST(Frame, LibrariesFindEachOtherWhenTheProgramHasGoneElsewhere) {
  const installation in;
  in.place("bin/qor_a"), in.place("bin/qor_core.1.so", "qor_core.1.so"), in.place("bin/qor_ry4.1.so", "qor_ry4.1.so");
  const fs::path before = fs::current_path();
  fs::current_path(in.root);
  const sibling_search find(in, "bin", true);
  void* const core = dlopen("bin/qor_core.1.so", RTLD_NOW);
  fs::current_path(before);
  EXPECT_EQ(find("qor_a"), "bin/qor_a");
  expect_dot_product(core);
}

// Either is loaded by the relative name of a link. Before it needs the other, the link and the working folder are gone.
TEST(Frame, LinksLeadFromOneLibraryToTheOther) {
  const std::string program = build / "load_alone", libraries[] = {"qor_core.1.so", "qor_ry4.1.so"},
                    long_name = std::string(200, 'a') + "/" + std::string(200, 'b');
  for (const std::string& first : libraries)
    for (const std::string& folder : {std::string("bin"), long_name, std::string()}) {  // none: each has its own
#ifdef __SANITIZE_ADDRESS__  // whose dlopen takes its own folder for the caller's
      if (folder.empty()) continue;
#endif
      const installation in;
      for (const std::string& library : libraries) {
        const fs::path at = fs::path(folder.empty() ? "of_" + library : folder) / library;
        in.place(at, library.c_str());
        if (library == first || folder.empty()) fs::create_symlink(at, in.root / library);
      }
      const auto run = [&] {
        fs::current_path(in.root);
        execl(program.c_str(), program.c_str(), ("./" + first).c_str(), nullptr);
      };
      EXPECT_EXIT(run(), ::testing::ExitedWithCode(0), "") << first << " in " << folder;
    }
}

// One thread waits in its first call until the library is loaded, whose static object makes another's.
std::function<void()> while_loading;
extern "C" QOR_EXPORT void called_while_loading() { while_loading(); }
TEST(Frame, StaticObjectsFindSiblingsWhileAnotherThreadLooksForThem) {
  const installation in;
  in.place("bin/qor_a");
  const auto run = [&] {
    alarm(20);
    const sibling_search find(in, "bin");
    std::thread other;
    std::string found;
    while_loading = [&] {
      other = std::thread([&] { find("qor_a"); });
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      found = find("qor_a");
    };
    dlopen((build / "calls_program.so").c_str(), RTLD_NOW);
    other.join();
    std::exit(found != "bin/qor_a");
  };
  EXPECT_EXIT(run(), ::testing::ExitedWithCode(0), "");
}

// Threads could look up nothing while a library is being loaded, and would wait; nor may they be gone too early.
TEST(Frame, StaticObjectsComputeOnThreadsAndProgramsEndMeanwhile) {
  const std::string program = build / "load_and_end", library = build / "computes_all_along.so";
  const auto run = [&] { alarm(60), execl(program.c_str(), program.c_str(), library.c_str(), nullptr); };
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(run(), ::testing::ExitedWithCode(0), "");
}

#ifndef __SANITIZE_ADDRESS__  // which adds its own
TEST(Frame, NothingRunsWhenTheKernelsAreLoaded) {
  link_map* map;
  ASSERT_EQ(dlinfo(dlopen((build / "qor_ry4.1.so").c_str(), RTLD_NOW), RTLD_DI_LINKMAP, &map), 0);
  for (const ElfW(Dyn)* d = map->l_ld; d->d_tag; ++d)
    if (d->d_tag == DT_INIT_ARRAYSZ || d->d_tag == DT_FINI_ARRAYSZ) {
      EXPECT_EQ(d->d_un.d_val, sizeof(void*));  // one that every library has
    }
}
#endif

TEST(Frame, FindsSiblingsInFoldersOfAnyScript) {
  const installation in;
  for (const char* folder : {"jos\u00e9", "\u5e93", "\U0001d11e"}) {  // two, three and four bytes a character
    in.place(fs::path(folder) / "qor_a");
    EXPECT_EQ(sibling_search(in, folder)("qor_a"), folder + std::string("/qor_a"));
  }
}

TEST(Frame, TriesNoPathThatDoesNotFit) {
  const installation in;
  const auto folder_of_length = [&](std::size_t length) {  // of its full name, with the last slash
    return std::string(length - in.root.string().size() - 2, 'f');
  };
  const std::string folder = folder_of_length(200), fits = "qor_" + std::string(55, 'x'), longer = fits + "x";
  in.place(folder + "/" + fits), in.place(folder + "/" + longer);
  const sibling_search find(in, folder);
  EXPECT_EQ(find(fits), folder + "/" + fits);
  EXPECT_EQ(find(longer), "");

  for (const std::size_t length : {251, 252}) {  // "probe.so" itself fits in the first only
    const std::string deep = folder_of_length(length);
    in.place(deep + "/qor_a");
    EXPECT_EQ(sibling_search(in, deep)("qor_a"), length == 251 ? deep + "/qor_a" : "");
  }
  in.place("rvo/vc14/rvo12.dll");
  for (const std::size_t length : {245, 250}) {  // the name of the run times' folder fits in the first only
    const std::string deep = folder_of_length(length);
    in.place(deep + "/rvo12.dll");
    EXPECT_EQ(sibling_search(in, deep)("rvo12.dll"), deep + "/rvo12.dll");
  }
}

TEST(Frame, LoadsAloneAndNamesTheCoreWhenItIsMissed) {
  const installation in;
  const std::string library = in.place("alone/qor_ry4.1.so", "qor_ry4.1.so"), program = build / "load_alone";
  EXPECT_EXIT(execl(program.c_str(), program.c_str(), library.c_str(), nullptr), ::testing::KilledBySignal(SIGABRT),
      "loaded, class 3\n.*qor_core.1.so could not be loaded from .*/alone/ or .*; qor_blas_lp64_saxpy needs it");
}

TEST(Frame, ImportsKeepEveryArgument) {
  void* block = qor_serv_allocate(1000, 4096);
  ASSERT_NE(block, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 4096, 0u);
  qor_serv_deallocate(block);
  EXPECT_TRUE(qor_serv_lsame("n", "N", 1, 1));
}

// From here to the core, and from there to the kernels of the library beside it.
template<class Int, class Axpy, class Dot, class Dotu>
void check_core_blas(const Axpy& axpy, const Dot& dot, const Dotu& dotu) {
  const Int n = 3, forwards = 1, backwards = -1;
  const double alpha = 2, x[3] = {1, 2, 3};
  double y[3] = {0, 0, 1};
  axpy(&n, &alpha, x, &forwards, y, &backwards);
  EXPECT_TRUE(y[0] == 6 && y[1] == 4 && y[2] == 3);
  EXPECT_EQ(dot(&n, x, &forwards, y, &forwards), 23);
  const cfloat u[3] = {{0, 1}, {1, 0}, {0, 2}};
  cfloat sum;
  dotu(&sum, &n, u, &forwards, u, &backwards);
  EXPECT_EQ(sum, (cfloat{-3, 0}));
}
TEST(Frame, TheCoresBlasComesBackToTheKernels) {
  check_core_blas<int64_t>(qor_blas_daxpy, qor_blas_ddot, qor_blas_cdotu);
  check_core_blas<int32_t>(qor_blas_lp64_daxpy, qor_blas_lp64_ddot, qor_blas_lp64_cdotu);
}

}  // namespace
}  // namespace qor
