// Builds the client or the host into a given folder: quickly, and with readable names in stack traces. With
// QUORVANE_AS_SHIPPED, which benchmarks set, it builds the same code that users get.
import { join } from 'node:path'
import { build } from 'vite'
import { buildHost } from '../../bin/build.mjs'
import { fail, root } from '../../bin/tools.mjs'

const [part, outDir] = process.argv.slice(2)

/**
 * Minified except for names, so that stack traces are readable. Loading unminified code
 * would be a tenth of a window's cost.
 */
const client = {
  configFile: join(root, 'vite.config.ts'),
  ...(!process.env.QUORVANE_AS_SHIPPED && {
    build: {
      rolldownOptions: {
        output: { minify: { compress: true, mangle: false, codegen: { removeWhitespace: true } } },
      },
    },
  }),
}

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
  if (part === 'client') await buildForTests(client)
  else await buildHost(buildWithTestProgram)
} catch (error) {
  fail(error.message)
}
