import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import optimizeLocales from '@react-aria/optimize-locales-plugin'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { commonLanguages } from './bin/commonLanguages.ts'
import { diffHeights } from './bin/diffHeights.ts'
import { listObserver } from './bin/listObserver.ts'
import { offlineClient } from './bin/offlineClient.ts'
import { pagePreloads } from './bin/pagePreloads.ts'
import { pageScripts } from './bin/pageScripts.ts'
import { pageStyles } from './bin/pageStyles.ts'
import { quickSelectors } from './bin/quickSelectors.ts'
import { startChunks } from './bin/startChunks.ts'
import { compileTexts } from './bin/texts/compileTexts.ts'
import { fileIcons } from './bin/fileIcons.ts'
import { messageCatalogs } from './bin/texts/messageCatalogs.ts'
import { SUPPORTED_LOCALES } from './renderer/contracts/settings/locales.ts'

const { version } = JSON.parse(readFileSync(new URL('./package.json', import.meta.url), 'utf8')) as {
  version: string
}

/** The address of a running host, to which `npm run dev` forwards the page's requests. */
const hostAddress = process.env.QUORVANE_HOST ?? 'http://127.0.0.1:4780'
const toHost = {
  target: hostAddress,
  changeOrigin: true,
  // The host refuses requests from other origins. In development, the page comes from this server, so replace
  // its origin by the host's.
  headers: { origin: hostAddress },
}

export default defineConfig({
  root: fileURLToPath(new URL('renderer', import.meta.url)),
  publicDir: 'public',
  plugins: [
    compileTexts(),
    messageCatalogs(),
    fileIcons(),
    listObserver(),
    diffHeights(),
    commonLanguages(),
    pageScripts(),
    pagePreloads(),
    pageStyles(),
    // The UI kit contains its texts in 34 languages, and would load all of them at the start.
    optimizeLocales.vite({ locales: [...SUPPORTED_LOCALES] }),
    react(),
    tailwindcss(),
    quickSelectors(),
    offlineClient(),
  ],
  worker: { format: 'es', plugins: () => [commonLanguages()] },
  define: { __APP_VERSION__: JSON.stringify(version) },
  // Find all packages at the start, because the server reloads the page for each one that it finds later. The
  // excluded folders contain code that isn't for browsers. They matter for component tests, which run from
  // the folder above.
  optimizeDeps: {
    entries: [
      'index.html',
      '**/*.{ts,tsx}',
      '!**/*.test.{ts,tsx}',
      '!*.config.ts',
      '!{bench,bin,desktop,e2e,host,main}/**',
    ],
    // Vite's search for packages reaches the host's code through test helpers. It would fail at this package,
    // because the host imports its version for Node.js.
    exclude: ['vscode-jsonrpc'],
  },
  build: {
    outDir: '../dist/client',
    emptyOutDir: true,
    target: 'es2023',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: { output: { codeSplitting: { groups: startChunks() } } },
  },
  server: {
    proxy: {
      '/api': toHost,
      '/oauth': toHost,
      '/mcp-apps': toHost,
      '/.well-known': toHost,
      '/forward': toHost,
      '/ws': { ...toHost, ws: true },
    },
  },
})
