// The simulated machines of the tests (see `place.ts`) are folders of the same disk. Each Node.js program of such
// a machine, such as its host and its agents, loads this file before its own code. It then finds nothing in the
// folder of another machine, and can't start a program in there.
const childProcess = require('node:child_process')
const fs = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')
const os = require('node:os')

/**
 * `folder` is the folder of this machine, and the paths of all machines begin with `folders`. Without a `hostname`,
 * the machine has the real one.
 */
module.exports = function separateDisks({ folder, folders, hostname }) {
  const escaped = (text) => text.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)
  const ofOthers = new RegExp(`${escaped(folders)}(?!${escaped(folder.slice(folders.length))})`, 'g')
  // Replace such paths by some that don't exist. Then each function fails in its usual way.
  function translate(value) {
    if (typeof value === 'string') return value.replaceAll(ofOthers, `${folder}/other-machines/`)
    if (Array.isArray(value)) return value.map(translate)
    if (value?.cwd === undefined && value?.args === undefined) return value
    // The arguments of `ssh` contain paths of the machine that it connects to.
    const isSsh = /\bssh$/.test(value.file)
    return { ...value, cwd: translate(value.cwd), args: isSsh ? value.args : translate(value.args) }
  }

  function wrap(module, name, pathCount = Infinity) {
    const apply = (original, self, args) =>
      Reflect.apply(
        original,
        self,
        args.map((value, index) => (index < pathCount ? translate(value) : value)),
      )
    module[name] = new Proxy(module[name], { apply })
  }

  for (const name of ['realpath', 'realpathSync']) wrap(fs[name], 'native', 1)
  for (const module of [fs, fs.promises]) {
    for (const [name, member] of Object.entries(module)) {
      const hasTwoPaths = /^(copyFile|cp|link|rename|symlink)/.test(name)
      if (typeof member === 'function') wrap(module, name, hasTwoPaths ? 2 : 1)
    }
  }
  // All asynchronous functions use the first of these.
  wrap(childProcess.ChildProcess.prototype, 'spawn')
  for (const name of ['spawnSync', 'execFileSync', 'execSync']) wrap(childProcess, name)
  if (hostname) os.hostname = () => hostname
  syncBuiltinESMExports()
}
