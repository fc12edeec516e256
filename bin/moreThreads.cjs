// Raises the number of Node's threads for files and host names, which is four by default. A network disk that
// doesn't respond blocks a thread with each request, and soon no project would work. This has to be a
// CommonJS file, because ES modules run after Node has started the threads.
const { stat } = require('node:fs')

if (!process.env.UV_THREADPOOL_SIZE) {
  process.env.UV_THREADPOOL_SIZE = '64'
  // Make Node start its threads now, which the first file request does. Then remove the environment variable,
  // so that it doesn't apply to the programs that the host starts.
  stat('/', () => undefined)
  delete process.env.UV_THREADPOOL_SIZE
}
