// Builds the client or the host into a given folder: quickly, and with names that stack traces can show.
// Benchmarks set QUORVANE_AS_SHIPPED, and get the code that users get.
import { join } from 'node:path'
import { build } from 'vite'
import { buildHost } from '../../bin/build.mjs'
import { fail, root } from '../../bin/tools.mjs'

const [part, outDir] = process.argv.slice(2)

function buildForTests(config) {
  return build({
    ...config,
    logLevel: 'error',
    build: {
      ...config.build,
      outDir,
      ...(!process.env.QUORVANE_AS_SHIPPED && { minify: false }),
      reportCompressedSize: false,
    },
  })
}

function buildWithTestProgram(config) {
  const input = config.build?.rollupOptions?.input
  if (input?.practiceAgent) input.hostProgram = join(root, 'e2e/harness/hostProgram.ts')
  return buildForTests(config)
}

try {
  if (part === 'client') await buildForTests({ configFile: join(root, 'vite.config.ts') })
  else await buildHost(buildWithTestProgram)
} catch (error) {
  fail(error.message)
}
