// Node has four threads for files and names of hosts, and a network disk that no longer answers holds one for each question:
// soon all projects would stand still. Only a file of this kind runs before Node has started them.
const { stat } = require('node:fs')

if (!process.env.UV_THREADPOOL_SIZE) {
  process.env.UV_THREADPOOL_SIZE = '64'
  // The first question starts them all. What we start ourselves shall have as many as it likes.
  stat('/', () => undefined)
  delete process.env.UV_THREADPOOL_SIZE
}
