// A worker that loads bundled modules in order, and measures each of them. Each worker has a fresh JavaScript
// engine, like a new window.
import { createRequire } from 'node:module'
import { performance } from 'node:perf_hooks'
import vm from 'node:vm'
import { parentPort, workerData } from 'node:worker_threads'

const { modules, codeCache } = workerData
const requirePackage = createRequire(import.meta.url)
const loaded = new Map()
const times = {}
const compiled = {}

function load(request) {
  const name = request.replace('./', '')
  if (!(name in modules)) return requirePackage(request)
  if (!loaded.has(name)) {
    const module = { exports: {} }
    loaded.set(name, module)
    const start = performance.now()
    const script = new vm.Script(`(function (require, exports, module) {${modules[name]}\n})`, {
      filename: name,
      cachedData: codeCache[name],
    })
    script.runInThisContext()(load, module.exports, module)
    times[name] = performance.now() - start
    compiled[name] = script.createCachedData()
  }
  return loaded.get(name).exports
}

for (const request of workerData.requests) load(request)
parentPort.postMessage({ times, codeCache: compiled })
