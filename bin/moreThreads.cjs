// Node has four threads for files and host names. A network disk that doesn't respond blocks one of them with
// each request, and soon no project would work. So this raises their number. It has to be a CommonJS file,
// because others run after Node has started the threads.
const { stat } = require('node:fs')

if (!process.env.UV_THREADPOOL_SIZE) {
  process.env.UV_THREADPOOL_SIZE = '64'
  // The first request starts all threads. After that, remove the variable again, so that programs
  // started by us choose their own number.
  stat('/', () => undefined)
  delete process.env.UV_THREADPOOL_SIZE
}
