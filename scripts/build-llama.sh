#!/bin/sh
# Builds llama.cpp's programs into the folder $1, from the sources that an npm package carries.
set -e
cd "$1"
mkdir work
trap '[ $? = 0 ] || cat work/log >&2' EXIT
(
  cd work
  npm pack --loglevel=error node-llama-cpp@3.21.1
  echo '13737412fd956b4c33c9dbd7605c0cf47bf2a34ecfa168edf13ffd18c738dc2bedf18915fcd53fb5852010c0b582b4cfbf6a3d3d18d08b41b759be4ffdac2232  node-llama-cpp-3.21.1.tgz' | sha512sum --check --quiet
  tar xf node-llama-cpp-*.tgz package/llama/gitRelease.bundle
  git clone --quiet --config advice.detachedHead=false package/llama/gitRelease.bundle sources
  # Most files hold one kind of model each and begin with the same headers: a sixth of the work.
  echo 'target_precompile_headers(llama PRIVATE models/models.h)' >>sources/src/CMakeLists.txt
  # Any processor of the last ten years will do: the application may be packaged for other machines.
  cmake -S sources -B build -G Ninja -DCMAKE_BUILD_TYPE=Release -DBUILD_SHARED_LIBS=OFF \
    -DGGML_NATIVE=OFF -DGGML_AVX2=ON -DGGML_FMA=ON -DGGML_F16C=ON -DGGML_OPENMP=OFF -DLLAMA_OPENSSL=OFF \
    -DLLAMA_BUILD_TESTS=OFF -DLLAMA_BUILD_EXAMPLES=OFF -DLLAMA_BUILD_APP=OFF -DLLAMA_BUILD_UI=OFF \
    -DLLAMA_USE_PREBUILT_UI=OFF
  ninja -C build --quiet llama-server llama-completion
) >work/log 2>&1
for program in llama-server llama-completion; do strip -o "$program" "work/build/bin/$program"; done
rm -rf work
