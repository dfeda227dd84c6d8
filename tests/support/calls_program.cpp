// A library that calls the program while it is being loaded.
extern "C" void called_while_loading();

namespace {
const int called = (called_while_loading(), 0);
}
