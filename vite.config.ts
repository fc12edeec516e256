import { readFileSync } from 'node:fs'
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

/** `npm run dev` serves the page here and hands everything the host answers to a running host. */
const hostAddress = process.env.QUORVANE_HOST ?? 'http://127.0.0.1:4780'
const toHost = {
  target: hostAddress,
  changeOrigin: true,
  // The host refuses foreign origins; in development this server is the page's origin.
  headers: { origin: hostAddress },
}

export default defineConfig({
  root: 'renderer',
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
    // The kit brings its own texts in 34 languages, all of them in the first load.
    optimizeLocales.vite({ locales: [...SUPPORTED_LOCALES] }),
    react(),
    tailwindcss(),
    quickSelectors(),
    offlineClient(),
  ],
  worker: { format: 'es', plugins: () => [commonLanguages()] },
  define: { __APP_VERSION__: JSON.stringify(version) },
  // Found at the start: the server would reload the page for each package it meets later. Component tests run from the
  // folder above, which holds more than what runs in a browser.
  optimizeDeps: {
    entries: [
      'index.html',
      '**/*.{ts,tsx}',
      '!**/*.test.{ts,tsx}',
      '!*.config.ts',
      '!{bench,bin,desktop,e2e,host,main}/**',
    ],
    // The scan reaches the host through helpers of tests, and would fail at this package, which has no form for browsers.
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
