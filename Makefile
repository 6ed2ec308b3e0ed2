# The two commands of a newcomer: `make run` and `make test`. Each installs what is missing first.
# `make test PRESET=sanitize` runs the tests under the sanitizers.
PRESET ?= release

.PHONY: run test bench install build

run: build
	boot/run-in-machine build/$(PRESET)
	programs/service-manager/run-in-namespaces build/$(PRESET)

# With sudo nothing has to be skipped. The folder of the build stays with whoever built it.
test: build
	@if [ "$$(id -u)" -eq 0 ]; then ctest --preset $(PRESET); \
	elif command -v sudo > /dev/null && sudo true; then \
	    sudo sh -c 'trap "chown -R --reference=Makefile build" EXIT; trap : INT; ctest --preset $(PRESET)'; \
	else echo "== Without sudo, tests that take root are skipped"; ctest --preset $(PRESET); fi

bench: build
	bench/compare build/$(PRESET)/bench
	bench/service-managers build/$(PRESET)

# Lays out what an image gets below DESTDIR.
install:
	@test -n "$(DESTDIR)" || { echo "Where is the image's root? make install DESTDIR=FOLDER"; exit 1; }
	@$(MAKE) build
	destdir=$$(realpath -m "$(DESTDIR)") && DESTDIR=$$destdir cmake --install build/$(PRESET)

build:
	setup/install-packages
	cmake --preset $(PRESET) --log-level=WARNING
	cmake --build --preset $(PRESET)
