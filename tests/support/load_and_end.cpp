// load_and_end LIBRARY: loads a library that computes meanwhile, and ends while one of its own threads computes.
#include <chrono>
#include <dlfcn.h>
#include <thread>

int main(int, char** arguments) {
  void* library = dlopen(arguments[1], RTLD_NOW);
  std::thread(reinterpret_cast<void (*)()>(dlsym(library, "transform_for_ever"))).detach();
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
}
