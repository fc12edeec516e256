// Builds the client or the host into a given folder: quickly, and with readable names in stack traces. With
// QUORVANE_AS_SHIPPED, which benchmarks set, it builds the same code that users get.
import { join } from 'node:path'
import { build } from 'vite'
import { buildHost } from '../../bin/build.mjs'
import { fail, root } from '../../bin/tools.mjs'

const [part, outDir] = process.argv.slice(2)

/**
 * Shortens the code, but keeps its names, so that stack traces are readable. Without this, loading the code
 * would be a tenth of the work of opening a window or starting a host.
 */
const SHORT = { minify: { compress: true, mangle: false, codegen: { removeWhitespace: true } } }

function buildForTests(config) {
  const { rollupOptions = {} } = config.build ?? {}
  return build({
    ...config,
    logLevel: 'error',
    build: {
      ...config.build,
      outDir,
      ...(!process.env.QUORVANE_AS_SHIPPED && {
        minify: false,
        rollupOptions: { ...rollupOptions, output: { ...rollupOptions.output, ...SHORT } },
      }),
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
