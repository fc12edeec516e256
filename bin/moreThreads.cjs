// Raises the number of Node's threads for files and host names, which is four by default. A network disk that
// doesn't respond blocks a thread with each request, and soon no project would work. This has to be a
// CommonJS file, because ES modules run after Node has started the threads.
const { stat } = require('node:fs')

if (!process.env.UV_THREADPOOL_SIZE) {
  process.env.UV_THREADPOOL_SIZE = '64'
  // The first file request starts all threads. After that, remove the variable again, so that programs that
  // the host starts use their own number.
  stat('/', () => undefined)
  delete process.env.UV_THREADPOOL_SIZE
}
